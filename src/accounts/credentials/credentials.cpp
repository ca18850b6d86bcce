#include "accounts/credentials/credentials.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "accounts/credentials/credential_kinds.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/reason.h"

namespace accounts {
namespace {

std::string TextOf(const json::Object& parameters, std::string_view key) {
    const json::Value* value = parameters.if_contains(key);
    if (!value) return {};
    if (value->is_string()) return std::string(value->get_string());
    return value->is_number() ? json::Text(*value) : std::string();
}

// Kinds of which a project has each outside account only once.
struct OnlyOnce {
    std::string_view kind;
    std::string_view name;  // in the refusal
    std::string (*account)(const std::function<std::string(std::string_view)>& of);
    bool isSecret = false;  // the account is named by its token or key
};
constexpr OnlyOnce kOnlyOnce[] = {
    {"weixin-work", "weixin-work", [](const auto& of) { return "/" + of("corp_id") + "/" + of("agent_id"); }},
    {"weixin-official-account", "weixin-official-account",
     [](const auto& of) { return "/wx_official_account/" + of("appid"); }},
    {"wechat-work-bot", "weixin-work-bot", [](const auto& of) { return of("webhook_url"); }, true},
    {"telegram", "telegram", [](const auto& of) { return of("access_token"); }, true},
    {"mysql-config", "database",
     [](const auto& of) {
         return fmt::format("{}:pwd@tcp({}:{})/{}", of("user"), of("host"), of("port"), of("database"));
     }},
};

const OnlyOnce* FindOnlyOnce(std::string_view kind) {
    const OnlyOnce* const found = std::ranges::find(kOnlyOnce, kind, &OnlyOnce::kind);
    return found == std::end(kOnlyOnce) ? nullptr : found;
}

bool HasSecretAccount(std::string_view kind) {
    const OnlyOnce* const once = FindOnlyOnce(kind);
    return once && once->isSecret;
}

// What a node says of a credential that doesn't exist. The older kinds leave out its id.
std::string MissingText(std::string_view kind, std::int64_t id, std::string_view app) {
    const std::string lacking = id > 0 ? "" : fmt::format("the project has no default {} credential: ", kind);
    if (kind == "smtp" || kind == "ssh" || kind == "voice-secret")
        return fmt::format("{}invalid credential id in + app[{}]", lacking, app);
    return fmt::format("{}invalid credential id:{} in app name:{} ", lacking, id, app);
}

// Of a secret the table keeps a digest, by which it is found all the same.
std::string StoredAccount(std::string_view kind, const std::string& account) {
    return HasSecretAccount(kind) ? base::HmacSha256Hex(account, kind) : account;
}

}  // namespace

std::optional<Credential> Credentials::GetCreditByIdAndUser(const std::string& project, std::int64_t id) {
    return databases_.Main().Read([&](storage::Connection& connection) { return Find(connection, project, id); });
}

std::vector<Credential> Credentials::GetCreditsByOthers(const std::string& account, const std::string& kind) {
    auto list = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<Credential>(
            "where template=? and others=? and project in (select uuid from project) order by id", kind,
            StoredAccount(kind, account));
    });
    for (Credential& credential : list) Open(credential);
    return list;
}

std::optional<Credential> Credentials::GetCreditByIdOrDefaultCred(const std::string& project, const std::string& kind,
                                                                  std::int64_t id) {
    auto credential = FindByIdOrDefault(project, kind, id);
    if (credential) Open(*credential);
    return credential;
}

std::string Credentials::StoredParameters(const std::string& project, const std::string& kind, std::int64_t id) {
    const auto credential = FindByIdOrDefault(project, kind, id);
    return credential ? credential->parameters : "";
}

Page<Credential> Credentials::GetCreditList(const std::string& project, std::int64_t limit, std::int64_t offset,
                                            const std::string& keyword, const std::vector<std::string>& kinds) {
    std::string matching =
        "where project=? and (lower(name) like lower(?) escape '!' or lower(`desc`) like lower(?) "
        "escape '!')";
    if (keyword.empty() && !kinds.empty()) {
        std::vector<std::string> known = kinds;
        std::erase_if(known, [](const std::string& kind) { return CredentialTitle(kind).empty(); });
        matching += fmt::format(" and template in ('{}')", fmt::join(known, "','"));
    }
    const std::string pattern = storage::Containing(keyword);
    auto page = databases_.Main().Read([&](storage::Connection& connection) {
        return Page<Credential>{
            .total = connection.Count<Credential>(matching, project, pattern, pattern),
            .list = connection.Select<Credential>(matching + " order by create_at desc, id desc limit ? offset ?",
                                                  project, pattern, pattern, PageLimit(limit), PageOffset(offset))};
    });
    for (Credential& credential : page.list) Open(credential);
    return page;
}

std::vector<Credential> Credentials::GetCreditsByTemplate(const std::string& project, const std::string& kind) {
    auto list = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<Credential>("where project=? and template=? order by update_at desc, id desc", project,
                                             kind);
    });
    for (Credential& credential : list) Open(credential);
    return list;
}

std::vector<Credential> Credentials::GetCreditsOfAllProjects(const std::string& kind) {
    auto list = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<Credential>("where template=? and project in (select uuid from project) order by id",
                                             kind);
    });
    for (Credential& credential : list) Open(credential);
    return list;
}

std::vector<Credential> Credentials::GetEmbeddingCreditList(const std::string& project,
                                                            const std::vector<std::string>& providers) {
    auto list = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<Credential>(
            "where project=? and template='llm-apikey' order by create_at desc, id desc", project);
    });
    std::erase_if(list, [&](const Credential& each) { return std::ranges::count(providers, each.others) == 0; });
    for (Credential& credential : list) Open(credential);
    return list;
}

json::Object Credentials::Need(const std::string& project, const std::string& kind, std::int64_t id,
                               std::string_view app) {
    const auto credential = GetCreditByIdOrDefaultCred(project, kind, id);
    if (!credential)
        base::ThrowInternal(MissingText(kind, id, app),
                            base::Because("no_credential").At("cred").OnPages("mend.incomplete"));
    if (credential->template_ != kind)
        base::ThrowInternal(fmt::format("{} credential is required, not {} credential", kind, credential->template_));
    if (credential->parameters.empty())
        base::ThrowInternal(fmt::format("the credential \"{}\" can't be read", credential->name));
    return CheckedParameters(kind, json::Parse(credential->parameters), flag_.isCloudQuenriftHost);
}

std::int64_t Credentials::AddCred(Credential credential) {
    Prepare(credential);
    std::int64_t id = 0;
    Apply(credential.project, [&](storage::Connection& connection, auto&, auto& after) {
        RefuseDuplicate(connection, credential);
        if (credential.default_)
            connection.Update<Credential>("`default`=? where project=? and template=?", false, credential.project,
                                          credential.template_);
        Credential row = credential;
        row.parameters = base::AesEncrypt(flag_.credentialKey, credential.parameters);
        id = connection.Insert(row);
        after = Find(connection, credential.project, id);
    });
    return id;
}

bool Credentials::UpdateCreditTrans(Credential credential, const std::function<void(const Credential&)>& check) {
    Prepare(credential);
    return Apply(credential.project, [&](storage::Connection& connection, auto& before, auto& after) {
        before = Find(connection, credential.project, credential.id);
        if (!before) return;
        if (check) check(*before);
        RefuseDuplicate(connection, credential);
        if (credential.default_)
            connection.Update<Credential>("`default`=? where project=? and template=?", false, credential.project,
                                          credential.template_);
        Credential stored = credential;
        stored.parameters = base::AesEncrypt(flag_.credentialKey, credential.parameters);
        connection.Save(stored, "where id=?", stored.id);
        after = Find(connection, credential.project, credential.id);
    });
}

bool Credentials::DelCredit(const std::string& project, std::int64_t id) {
    return Apply(project, [&](storage::Connection& connection, auto& before, auto&) {
        before = Find(connection, project, id);
        if (!before) return;
        std::vector<std::string> bots;
        for (CredentialBinding* binding : bindings_)
            for (std::string& name : binding->BotsOf(connection, *before)) bots.push_back(std::move(name));
        if (!bots.empty())
            base::ThrowInternal(
                fmt::format("current credential is used by chatbots:[{}]", fmt::join(bots, " ")),
                base::OnPages("credentials.in_use").With("names", fmt::format("{}", fmt::join(bots, " "))));
        connection.Delete<Credential>("where id=?", id);
    });
}

bool Credentials::ModifyDefaultCred(const std::string& project, std::int64_t id, std::optional<bool> wanted) {
    return Apply(project, [&](storage::Connection& connection, auto& before, auto& after) {
        before = Find(connection, project, id);
        if (!before) return;
        const bool is_default = wanted.value_or(!before->default_);
        if (is_default)
            connection.Update<Credential>("`default`=? where project=? and template=?", false, project,
                                          before->template_);
        connection.Update<Credential>("`default`=? where id=?", is_default, id);
        after = Find(connection, project, id);
    });
}

bool Credentials::ForgetProject(const std::string& project, const std::stop_token& stop) {
    const auto ids = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>("select id from credential where project=?", project);
    });
    for (const std::int64_t id : ids)
        if (!stop.stop_requested()) DelCredit(project, id);
    return true;
}

// Applies a change in one transaction with everything that depends on the credential. `change` fills in the state
// before and after; if it sets neither, nothing happened.
bool Credentials::Apply(const std::string& project, const Change& change) {
    // One change at a time: an outside account belongs to one credential of a project.
    state::LockHandle held = locks_.LockOrThrow("ChangeCredential#" + project);
    std::optional<Credential> before;
    std::optional<Credential> after;
    const auto pointer = [](const auto& credential) { return credential ? &*credential : nullptr; };
    databases_.Main().Write([&](storage::Connection& connection) {
        before.reset();
        after.reset();
        change(connection, before, after);
        if (!before && !after) return;
        for (CredentialBinding* binding : bindings_) binding->Write(connection, pointer(before), pointer(after));
    });
    held.reset();
    if (!before && !after) return false;
    for (CredentialBinding* binding : bindings_) binding->Follow(pointer(before), pointer(after));
    return true;
}

// Checks the parameters and finds the outside account that they stand for.
void Credentials::Prepare(Credential& credential) const {
    const json::Value value = json::Parse(credential.parameters);
    CheckedParameters(credential.template_, value, flag_.isCloudQuenriftHost);
    const json::Object& parameters = value.get_object();
    const json::Value* product = parameters.if_contains("product");
    if (product && !product->is_string() && !product->is_null()) base::ThrowInternal("product should be a text");
    const auto of = [&](std::string_view key) { return TextOf(parameters, key); };
    const OnlyOnce* const once = FindOnlyOnce(credential.template_);
    credential.others = StoredAccount(credential.template_, once ? once->account(of) : of("product"));
}

void Credentials::RefuseDuplicate(storage::Connection& connection, const Credential& credential) const {
    const OnlyOnce* const once = FindOnlyOnce(credential.template_);
    if (!once) return;
    const auto name = connection.Value<std::string>(
        "select name from credential where project=? and template=? and others=? and id<>?", credential.project,
        credential.template_, credential.others, credential.id);
    if (name)
        base::ThrowInternal(fmt::format("duplicated {} credential({})", once->name, *name),
                            base::OnPages("credentials.twice").With("name", *name));
}

void Credentials::Open(Credential& credential) const {
    if (HasSecretAccount(credential.template_)) credential.others.clear();
    try {
        credential.parameters = base::AesDecrypt(flag_.credentialKey, credential.parameters);
        json::Parse(credential.parameters);  // a wrong key may go unnoticed until here
    } catch (const base::Error&) {
        base::log::Error("The parameters of credential {} can't be decrypted", credential.id);
        credential.parameters.clear();
    }
}

// With its parameters still encrypted.
std::optional<Credential> Credentials::FindByIdOrDefault(const std::string& project, const std::string& kind,
                                                         std::int64_t id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return id > 0
                   ? connection.Find<Credential>("where id=? and project=?", id, project)
                   : connection.Find<Credential>("where project=? and template=? and `default`=?", project, kind, true);
    });
}

std::optional<Credential> Credentials::Find(storage::Connection& connection, const std::string& project,
                                            std::int64_t id) const {
    auto credential = connection.Find<Credential>("where id=? and project=?", id, project);
    if (credential) Open(*credential);
    return credential;
}

}  // namespace accounts
