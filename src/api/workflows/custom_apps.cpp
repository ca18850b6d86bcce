#include "api/workflows/custom_apps.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <ranges>

#include "accounts/projects/projects.h"
#include "api/frame/routes.h"
#include "api/frame/trials.h"
#include "base/crypto/crypto.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "engine/parameters/parameters.h"
#include "scripts/custom_code.h"
#include "scripts/runner.h"
#include "storage/database.h"
#include "workflows/custom_apps/code_settings.h"
#include "workflows/custom_apps/custom_apps.h"
#include "workflows/document/node_types.h"

namespace api {
namespace {

using base::codes::kInvalidParams;
using workflows::CustomApp;

// What people write. It is also what they exchange.
struct AppDef {
    std::string uid;
    std::string name;
    std::string description;
    std::string icon;
    std::string category;
    std::string version;
    std::string author;
    std::string code;
    std::string lang;
    std::string parametersSchema;
    std::string parametersDefault;
    std::string outputSchema;
    std::string docUrl;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(AppDef, (),
                      (uid, name, description, icon, category, version, author, code, lang, parametersSchema,
                       parametersDefault, outputSchema, docUrl))

struct ChangedApp : AppDef {
    std::int64_t id = 0;
    int isPublic = 0;
    std::string replacedVersion;  // the `currentVersion` that the caller has read; `version` is the author's own count
};
BOOST_DESCRIBE_STRUCT(ChangedApp, (AppDef), (id, isPublic, replacedVersion))

struct ListedApp : CustomApp {
    bool mayChange = false;  // for the caller
};
BOOST_DESCRIBE_STRUCT(ListedApp, (CustomApp), (mayChange))

struct AppTemplate {
    std::string uid;
    std::string name;
    std::string description;
    std::string icon;
    std::string category;
    std::string lang;
    std::string parametersSchema;
    std::string parametersDefault;
    std::string docUrl;
    std::string maker;
    bool isForeign = false;
    bool isWithdrawn = false;  // no new node can be of this kind
    bool isOff = false;        // nor does one that is there work

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(AppTemplate, (),
                      (uid, name, description, icon, category, lang, parametersSchema, parametersDefault, docUrl, maker,
                       isForeign, isWithdrawn, isOff))

// The kinds of a document's nodes, separated by commas.
struct UsedApps {
    std::string used;
};
BOOST_DESCRIBE_STRUCT(UsedApps, (), (used))

struct AppList {
    std::string category;
    int status = -1;
    std::string keyword;
    std::int64_t page = 0;
    std::int64_t pageSize = 0;
};
BOOST_DESCRIBE_STRUCT(AppList, (), (category, status, keyword, page, pageSize))

struct AppId {
    std::int64_t id = 0;
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(AppId, (), (id, uid))

struct AppSwitch {
    std::int64_t id = 0;
    int status = -1;
};
BOOST_DESCRIBE_STRUCT(AppSwitch, (), (id, status))

struct AppIds {
    std::vector<std::int64_t> ids;
};
BOOST_DESCRIBE_STRUCT(AppIds, (), (ids))

struct AppBundle {
    std::vector<AppDef> apps;
};
BOOST_DESCRIBE_STRUCT(AppBundle, (), (apps))

struct ImportRequest : AppBundle {
    bool replace = false;  // what the project has under the same uid
};
BOOST_DESCRIBE_STRUCT(ImportRequest, (AppBundle), (replace))

struct RefusedApp {
    std::string uid;
    std::string why;
    bool isReplaceable = false;  // the project has one under this uid, which `replace` would have replaced

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(RefusedApp, (), (uid, why, isReplaceable))

struct Imported {
    int imported = 0;
    int skipped = 0;
    std::string errors;  // what `refused` says
    std::vector<RefusedApp> refused;
};
BOOST_DESCRIBE_STRUCT(Imported, (), (imported, skipped, errors, refused))

struct AppTrial {
    std::string code;
    std::string lang;
    json::Object parameters;
    std::string parametersSchema;
    bool withLog = false;  // a failure is answered with the log, too

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(AppTrial, (), (code, lang, parameters, parametersSchema, withLog))

struct CustomAppDebugResult {
    json::Value output;
    std::vector<scripts::CustomAppLogEntry> logs;
    std::int64_t duration = 0;
    std::string error;

    static constexpr std::string_view kJsonOptional[] = {"error"};
};
BOOST_DESCRIBE_STRUCT(CustomAppDebugResult, (), (output, logs, duration, error))

// The members that both have, by their names.
template <class To, class From>
To Copy(const From& from) {
    return json::To<To>(json::ToValue(from));
}

bool IsUid(std::string_view uid) {
    constexpr std::size_t kMaxUid = 64;
    return uid.size() <= kMaxUid && std::ranges::all_of(uid, [](char c) {
               return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
                      c == '_';
           });
}

std::string NewUid(const Caller& caller, std::string_view name) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto nanoseconds = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();
    return "custom-" + base::MD5(fmt::format("{}-{}-{}", caller.project, name, nanoseconds)).substr(0, 12);
}

// With what its author has left out.
CustomApp NewApp(const Caller& caller, const AppDef& written) {
    auto app = Copy<CustomApp>(written);
    app.project = caller.project;
    app.user = caller.user;
    if (app.uid.empty()) app.uid = NewUid(caller, app.name);
    if (app.category.empty()) app.category = "custom";
    if (app.version.empty()) app.version = "1.0.0";
    if (app.lang.empty()) app.lang = "js_vm";
    return app;
}

void CheckSchema(const Caller& caller, const std::string& schema) {
    if (schema.empty()) return;
    try {
        json::Parse(schema);
    } catch (const base::Error& error) {
        throw caller.Refusal(kInvalidParams, "custom_app_schema_invalid", error.what());
    }
}

// One that nobody may see is answered as missing.
CustomApp Found(const Caller& caller, std::optional<CustomApp> app) {
    if (!app || !app->IsVisibleIn(caller.project))
        base::ThrowInvalid(caller.Text("custom_app_missing"), base::OnPages("error.not_exist"));
    return *std::move(app);
}

void RequireId(const Caller& caller, std::int64_t id) {
    if (id <= 0) throw caller.Refusal(kInvalidParams, "invalid_request_param", "id is required");
}

void Change(CustomApp& app, const ChangedApp& request) {
    const auto replace = [](std::string& target, const std::string& value) {
        if (!value.empty()) target = value;
    };
    replace(app.name, request.name);
    // A blank one clears it.
    if (!request.description.empty()) app.description = base::Trim(request.description);
    replace(app.icon, request.icon);
    replace(app.category, request.category);
    replace(app.version, request.version);
    replace(app.code, request.code);
    replace(app.lang, request.lang);
    replace(app.parametersSchema, request.parametersSchema);
    replace(app.parametersDefault, request.parametersDefault);
    replace(app.docUrl, request.docUrl);
    app.outputSchema = request.outputSchema;
    app.isPublic = request.isPublic;
}

json::Value TryOut(scripts::Runner& runner, const scripts::CustomCode& code, bool with_log,
                   const std::stop_token& gone) {
    const auto start = std::chrono::steady_clock::now();
    scripts::CustomResult result;
    try {
        result = runner.RunCustom(code, gone);
    } catch (const base::Error& error) {
        result.error = error.what();
    }
    if (!result.error.empty() && !with_log) base::ThrowInvalid(result.error);
    const auto taken = std::chrono::steady_clock::now() - start;
    return json::ToValue(CustomAppDebugResult{std::move(result.output), std::move(result.logs),
                                              std::chrono::duration_cast<std::chrono::milliseconds>(taken).count(),
                                              std::move(result.error)});
}

}  // namespace

void CustomAppApi::Register(Routes& routes) {
    RegisterChanges(routes);
    RegisterExchange(routes);
    RegisterTrials(routes);

    routes.Post("/custom_app/list", Right::Read, [this](const Caller& caller, const AppList& request) {
        constexpr std::int64_t kDefaultPage = 50;
        const std::int64_t size = request.pageSize < 1 ? kDefaultPage : request.pageSize;
        const std::int64_t page = std::clamp<std::int64_t>(request.page, 1, 1'000'000'000);
        const auto found = apps_.GetCustomAppList(
            caller.project, {.category = request.category, .status = request.status, .keyword = request.keyword}, size,
            (page - 1) * std::min<std::int64_t>(size, 1'000'000'000));
        std::vector<ListedApp> list;
        for (const CustomApp& app : found.list) list.push_back({app, MayChange(caller, app)});
        return List(found.total, list);
    });

    routes.Post("/custom_app/detail", Right::Read, [this](const Caller& caller, const AppId& request) {
        if (request.id <= 0 && request.uid.empty())
            throw caller.Refusal(kInvalidParams, "invalid_request_param", "id or uid is required");
        const CustomApp app = Found(caller, request.id > 0 ? apps_.GetCustomAppById(request.id)
                                                           : apps_.GetCustomAppByUid(caller.project, request.uid));
        return Ok(WithVersion(ListedApp{app, MayChange(caller, app)}, Copy<ChangedApp>(app)));
    });

    routes.Get("/custom_app/templates", Right::Read, [this](const Caller& caller, const UsedApps& request) {
        std::vector<AppTemplate> list;
        const auto add = [&](const CustomApp& app) -> AppTemplate& {
            AppTemplate& entry = list.emplace_back(Copy<AppTemplate>(app));
            entry.maker = app.Maker();
            entry.isForeign = app.IsForeignIn(caller.project);
            return entry;
        };
        for (const CustomApp& app : apps_.GetCustomAppTemplates(caller.project)) add(app);
        for (const auto part : std::views::split(request.used, ',')) {
            const std::string uid(part.begin(), part.end());
            if (std::ranges::find(list, uid, &AppTemplate::uid) != list.end()) continue;
            const auto app = apps_.GetKnownCustomApp(caller.project, uid);
            if (!app) continue;
            AppTemplate& known = add(*app);
            known.isWithdrawn = true;
            known.isOff = app->status != 1;
        }
        return Ok(list);
    });
}

// The author, or the owner of the project once the author can't work there any more.
bool CustomAppApi::MayChange(const Caller& caller, const CustomApp& app) {
    return app.project == caller.project && projects_.WorksAs(app.project, app.user) == caller.user;
}

void CustomAppApi::RequireAuthor(const Caller& caller, const CustomApp& app) {
    if (!MayChange(caller, app)) throw caller.Refusal(kInvalidParams, "custom_app_not_yours");
}

void CustomAppApi::RegisterChanges(Routes& routes) {
    routes.Post("/custom_app/create", Right::Write, [this](const Caller& caller, const ChangedApp& request) {
        if (request.name.empty()) throw caller.Refusal(kInvalidParams, "custom_app_name_missing");
        if (request.code.empty()) throw caller.Refusal(kInvalidParams, "custom_app_code_missing");
        if (!IsUid(request.uid)) throw caller.Refusal(kInvalidParams, "custom_app_uid_invalid");
        CheckSchema(caller, request.parametersSchema);
        CustomApp app = NewApp(caller, request);
        app.isPublic = request.isPublic;
        // One with a built-in kind's key would never be used.
        if (types_.Find(app.uid)) throw caller.Refusal(kInvalidParams, "custom_app_uid_taken");
        try {
            return Ok(json::Object{{"id", apps_.AddCustomApp(app)}, {"uid", app.uid}});
        } catch (const storage::DuplicateKey&) {
            throw caller.Refusal(kInvalidParams, "custom_app_uid_taken");
        }
    });

    routes.Post("/custom_app/update", Right::Write,
                [this](const Caller& caller, const ChangedApp& request, const VersionedSave& save) {
                    RequireId(caller, request.id);
                    const auto turn = save.Turn(fmt::format("custom app/{}", request.id));
                    CustomApp app = Found(caller, apps_.GetCustomAppById(request.id));
                    RequireAuthor(caller, app);
                    CheckSchema(caller, request.parametersSchema);
                    const auto stored = Copy<ChangedApp>(app);
                    Change(app, request);
                    save.CheckVersion(request.replacedVersion, Copy<ChangedApp>(app), stored);
                    try {
                        apps_.UpdateCustomApp(app);
                    } catch (const storage::DuplicateKey&) {
                        throw caller.Refusal(kInvalidParams, "custom_app_uid_shared");
                    }
                    const CustomApp saved = Found(caller, apps_.GetCustomAppById(request.id));
                    save.RememberAuthor(VersionOf(Copy<ChangedApp>(saved)));
                    return Ok(WithVersion(ListedApp{saved, true}, Copy<ChangedApp>(saved)));
                });

    routes.Post("/custom_app/delete", Right::Write, [this](const Caller& caller, const AppId& request) {
        RequireId(caller, request.id);
        if (const auto app = apps_.GetCustomAppById(request.id); app && app->IsVisibleIn(caller.project)) {
            RequireAuthor(caller, *app);
            apps_.DeleteCustomApp(app->id);
        }
        return Ok();
    });

    routes.Post("/custom_app/used", Right::Read, [this](const Caller& caller, const AppId& request) {
        RequireId(caller, request.id);
        return Ok(json::Object{{"used", apps_.IsUsed(Found(caller, apps_.GetCustomAppById(request.id)))}});
    });

    routes.Post("/custom_app/toggle", Right::Write, [this](const Caller& caller, const AppSwitch& request) {
        RequireId(caller, request.id);
        if (request.status != 0 && request.status != 1)
            throw caller.Refusal(kInvalidParams, "invalid_request_param", "invalid status");
        RequireAuthor(caller, Found(caller, apps_.GetCustomAppById(request.id)));
        apps_.SetStatus(request.id, request.status);
        return Ok();
    });
}

void CustomAppApi::RegisterExchange(Routes& routes) {
    routes.Post("/custom_app/export", Right::Read, [this](const Caller& caller, const AppIds& request) {
        AppBundle bundle;
        for (const std::int64_t id : request.ids)
            if (const auto app = apps_.GetCustomAppById(id); app && app->IsVisibleIn(caller.project))
                bundle.apps.push_back(Copy<AppDef>(*app));
        return Ok(bundle);
    });

    // Returns why it wasn't stored, if so.
    const auto store = [this](const Caller& caller, const AppDef& written, bool replace) -> std::optional<RefusedApp> {
        const auto refuse = [&](std::string_view why, bool is_replaceable = false) {
            return RefusedApp{written.uid, caller.Text(why), is_replaceable};
        };
        if (!IsUid(written.uid)) return refuse("custom_app_uid_invalid");
        if (types_.Find(written.uid)) return refuse("custom_app_uid_taken");
        CustomApp app = NewApp(caller, written);
        try {
            apps_.AddCustomApp(app);
        } catch (const storage::DuplicateKey&) {
            const auto present = apps_.GetCustomAppByUid(caller.project, app.uid);
            const bool is_replaceable = present && MayChange(caller, *present);
            if (!is_replaceable || !replace) return refuse("custom_app_uid_taken", is_replaceable);
            app.id = present->id;
            app.isPublic = present->isPublic;
            apps_.UpdateCustomApp(app);
        } catch (const base::Error& error) {
            return RefusedApp{written.uid, error.what()};
        }
        return std::nullopt;
    };

    routes.Post("/custom_app/import", Right::Write, [store](const Caller& caller, const ImportRequest& request) {
        if (request.apps.empty()) throw caller.Refusal(kInvalidParams, "invalid_request_param", "apps is empty");
        Imported result;
        for (const AppDef& written : request.apps) {
            const bool is_whole = !written.name.empty() && !written.code.empty();
            const auto refused = is_whole ? store(caller, written, request.replace) : std::nullopt;
            if (refused) result.refused.push_back(*refused);
            ++(is_whole && !refused ? result.imported : result.skipped);
        }
        for (const auto& [uid, why, is_replaceable] : result.refused)
            result.errors += fmt::format("{}{}: {}", result.errors.empty() ? "" : "; ", uid, why);
        return Ok(result);
    });
}

void CustomAppApi::RegisterTrials(Routes& routes) {
    routes.Get("/custom_app/check_env", Right::Read, [this](const Caller&, const http::Request& request) {
        const std::string lang(request.query.Get("lang"));
        return Ok(scripts_.CheckInterpreter(lang.empty() ? "js_vm" : lang));
    });

    routes.Post(
        "/custom_app/debug", Right::Write, [this](const Caller& caller, const AppTrial& request, const Reply& reply) {
            if (base::Trim(request.code).empty()) throw caller.Refusal(kInvalidParams, "custom_app_code_missing");
            const std::string lang = request.lang.empty() ? "js_vm" : request.lang;
            if (!scripts_.FindInterpreter(lang).available)
                throw caller.Refusal(kInvalidParams,
                                     lang == "javascript" ? "custom_app_node_not_found" : "custom_app_python_not_found",
                                     lang + " interpreter not found in PATH");
            json::Object given = request.parameters;
            const json::Object lacking = workflows::LackingSettings(request.parametersSchema, "", given);
            given.insert(lacking.begin(), lacking.end());
            const json::Object parameters = workflows::CodeSettings(
                request.parametersSchema, engine::WithVariables(std::move(given), caller.project, variables_));
            trials_.Run(caller, reply,
                        [&runner = scripts_, with_log = request.withLog,
                         code = scripts::CustomCode{.lang = lang,
                                                    .code = request.code,
                                                    .parameters = parameters,
                                                    .limit = scripts::CustomLimit(parameters),
                                                    .project = caller.project,
                                                    .author = caller.project,
                                                    .name = "customapp#"}](const std::stop_token& gone) {
                            return TryOut(runner, code, with_log, gone);
                        });
        });
}

}  // namespace api
