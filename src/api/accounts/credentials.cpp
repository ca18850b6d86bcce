/*
 * Serves the credentials of the caller's project: making, changing, reading, listing and deleting
 * them and choosing the default. A request becomes a Credential by CredentialForm::From; stored
 * ones go out through Entry for lists or through Whole for the form that edits them. FormOf leads
 * from a stored credential back to the shape of a request, which reading and saving both use for
 * the version. Where the store finds nothing, the routes answer with one and the same error, by
 * RefuseUnknown.
 */
#include "api/accounts/credentials.h"

#include "accounts/credentials/credential_kinds.h"
#include "accounts/credentials/credentials.h"
#include "ai/models/providers.h"
#include "api/frame/routes.h"

namespace api {

namespace {

using accounts::Credential;

struct CredentialForm {
    std::int64_t id = 0;
    std::string name;
    std::string desc;
    // Underscored, as template and default are C++ keywords; FormOf fills both members from the
    // keys "template" and "default" of Whole.
    std::string template_;
    bool default_ = false;
    json::Value parameters;

    // Project and user come from the caller, not from the request, so a body can't name a foreign
    // project. The id is the client's and is not checked here.
    Credential From(const Caller& caller) const {
        return {.id = id,
                .name = name,
                .desc = desc,
                .project = caller.project,
                .user = caller.user,
                .template_ = template_,
                .default_ = default_,
                .parameters = json::Text(parameters)};
    }
};
BOOST_DESCRIBE_STRUCT(CredentialForm, (), (id, name, desc, template_, default_, parameters))

struct CredentialId {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(CredentialId, (), (id))

struct WantedDefault {
    std::int64_t id = 0;
    std::optional<bool> default_;  // without it, the switch turns
};
BOOST_DESCRIBE_STRUCT(WantedDefault, (), (id, default_))

struct CredentialIds {
    std::vector<std::int64_t> ids;
};
BOOST_DESCRIBE_STRUCT(CredentialIds, (), (ids))

struct CredentialFilter {
    std::int64_t limit = 0;
    std::int64_t offset = 0;
    std::string keyword;
    std::vector<std::string> templates;
};
BOOST_DESCRIBE_STRUCT(CredentialFilter, (), (limit, offset, keyword, templates))

[[noreturn]] void RefuseUnknown() { throw base::Error(base::codes::kNotExist); }

// An entry of a list.
json::Value Entry(const Credential& credential) {
    return {{"id", credential.id},
            {"name", credential.name},
            {"desc", credential.desc},
            {"template", credential.template_},
            {"others", credential.others},
            {"templateName", accounts::CredentialTitle(credential.template_)},
            {"default", credential.default_},
            {"createAt", json::ToValue(credential.createAt)},
            {"updateAt", json::ToValue(credential.updateAt)}};
}

Result Entries(const Caller& caller, std::int64_t total, const std::vector<Credential>& credentials) {
    json::Array list;
    for (const Credential& credential : credentials) list.push_back(Entry(credential));
    // The total can be larger than the list, which may be one page of many.
    return Ok(json::Object{{"total", total}, {"list", std::move(list)}, {"user", caller.user}});
}

// All of one credential, for the form that changes it.
json::Object Whole(const Credential& credential) {
    json::Value parameters;
    // An empty text is not JSON and can't be parsed, so the value then stays as it was made.
    if (!credential.parameters.empty()) parameters = json::Parse(credential.parameters);
    return {{"id", credential.id},
            {"name", credential.name},
            {"desc", credential.desc},
            {"user", ""},
            {"template", credential.template_},
            {"default", credential.default_},
            {"createAt", base::SecondsText(credential.createAt)},
            {"updateAt", base::SecondsText(credential.updateAt)},
            {"parameters", std::move(parameters)}};
}

// What a save of it replaces.
CredentialForm FormOf(const Credential& credential) { return json::To<CredentialForm>(Whole(credential)); }

}  // namespace

void CredentialApi::Register(Routes& routes) {
    routes.Post("/credential/create", Right::Write, [this](const Caller& caller, const CredentialForm& request) {
        Credential credential = request.From(caller);
        // The form may carry an id, for example 12 when it was filled from credential 12; a new
        // credential must not go on with it.
        credential.id = 0;
        return WithErrorMessage([&] { return Ok(credentials_.AddCred(std::move(credential))); });
    });

    // The platform of a bot is asked afterwards, so no other save may have to wait for this one.
    routes.Post("/credential/modify", Right::Write,
                [this](const Caller& caller, const CredentialForm& request, const VersionedSave& save) {
                    // Runs against the stored credential, brought into the shape of the request so
                    // that like is compared with like. The get route builds its version from
                    // FormOf too, so both places have to change together.
                    const auto check = [&](const Credential& stored) { save.Check(request, FormOf(stored)); };
                    if (!WithErrorMessage([&] { return credentials_.UpdateCreditTrans(request.From(caller), check); }))
                        RefuseUnknown();
                    return Ok(save.Answer(request));
                });

    // The answer holds the secrets, which readers of a project don't get.
    routes.Post("/credential/get", Right::Write, [this](const Caller& caller, const CredentialId& request) {
        const auto credential = credentials_.GetCreditByIdAndUser(caller.project, request.id);
        if (!credential) RefuseUnknown();
        return Ok(WithVersion(Whole(*credential), FormOf(*credential)));
    });

    routes.Post("/credential/list", Right::Read, [this](const Caller& caller, const CredentialFilter& request) {
        const auto page = credentials_.GetCreditList(caller.project, request.limit, request.offset, request.keyword,
                                                     request.templates);
        return Entries(caller, page.total, page.list);
    });

    routes.Post("/credential/embedding_list", Right::Read, [this](const Caller& caller) {
        const auto list = credentials_.GetEmbeddingCreditList(caller.project, ai::EmbeddingProviders());
        // This list isn't paged, so its length is the total.
        return Entries(caller, static_cast<std::int64_t>(list.size()), list);
    });

    // Stops at the first credential that can't be deleted.
    routes.Post("/credential/delete", Right::Write, [this](const Caller& caller, const CredentialIds& request) {
        // Without this, an empty list would be answered as a success with 0 deleted.
        if (request.ids.empty()) RefuseUnknown();
        try {
            // With the ids 4, 5 and 6, where 5 is unknown, 4 is deleted, 5 raises the error and 6
            // isn't tried; nothing here brings 4 back.
            for (const std::int64_t id : request.ids)
                if (!credentials_.DelCredit(caller.project, id)) RefuseUnknown();
        } catch (const base::Error& error) {
            // Whatever the reason, the code becomes kNotExist, while text and cause stay those of
            // the failure. The refusal of an unknown id passes through here too.
            throw base::Error(base::codes::kNotExist, error.what(), error.Cause());
        }
        // Reached only when every id went through, hence the fixed 0.
        return Ok(json::Object{{"successNum", request.ids.size()}, {"failedNum", 0}});
    });

    routes.Post("/credential/modify_default", Right::Write, [this](const Caller& caller, const WantedDefault& request) {
        if (!credentials_.ModifyDefaultCred(caller.project, request.id, request.default_)) RefuseUnknown();
        return Ok();
    });
}

}  // namespace api
