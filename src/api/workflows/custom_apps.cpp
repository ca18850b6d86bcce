#include "api/workflows/custom_apps.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <chrono>

#include "api/frame/routes.h"
#include "api/frame/trials.h"
#include "base/crypto/crypto.h"
#include "base/text/values.h"
#include "scripts/custom_code.h"
#include "scripts/runner.h"
#include "storage/database.h"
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
};
BOOST_DESCRIBE_STRUCT(ChangedApp, (AppDef), (id, isPublic))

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

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(AppTemplate, (),
                      (uid, name, description, icon, category, lang, parametersSchema, parametersDefault, docUrl, maker,
                       isForeign))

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

struct Imported {
    int imported = 0;
    int skipped = 0;
    std::string errors;
};
BOOST_DESCRIBE_STRUCT(Imported, (), (imported, skipped, errors))

struct AppTrial {
    std::string code;
    std::string lang;
    json::Object parameters;
};
BOOST_DESCRIBE_STRUCT(AppTrial, (), (code, lang, parameters))

struct CustomAppDebugResult {
    json::Value output;
    std::vector<scripts::CustomAppLogEntry> logs;
    std::int64_t duration = 0;
};
BOOST_DESCRIBE_STRUCT(CustomAppDebugResult, (), (output, logs, duration))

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
    if (!app || !app->IsVisibleIn(caller.project)) throw caller.Refusal(kInvalidParams, "custom_app_missing");
    return *std::move(app);
}

void RequireId(const Caller& caller, std::int64_t id) {
    if (id <= 0) throw caller.Refusal(kInvalidParams, "invalid_request_param", "id is required");
}

void RequireAuthor(const Caller& caller, const CustomApp& app) {
    if (app.user != caller.user || app.project != caller.project)
        throw caller.Refusal(kInvalidParams, "custom_app_not_yours");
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

json::Value TryOut(scripts::Runner& runner, const scripts::CustomCode& code, const std::stop_token& gone) {
    const auto start = std::chrono::steady_clock::now();
    scripts::CustomResult result;
    try {
        result = runner.RunCustom(code, gone);
    } catch (const base::Error& error) {
        result.error = error.what();
    }
    if (!result.error.empty()) base::ThrowInvalid(result.error);
    const auto taken = std::chrono::steady_clock::now() - start;
    return json::ToValue(CustomAppDebugResult{std::move(result.output), std::move(result.logs),
                                              std::chrono::duration_cast<std::chrono::milliseconds>(taken).count()});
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
        return List(found.total, found.list);
    });

    routes.Post("/custom_app/detail", Right::Read, [this](const Caller& caller, const AppId& request) {
        if (request.id > 0) return Ok(Found(caller, apps_.GetCustomAppById(request.id)));
        if (request.uid.empty()) throw caller.Refusal(kInvalidParams, "invalid_request_param", "id or uid is required");
        return Ok(Found(caller, apps_.GetCustomAppByUid(request.uid)));
    });

    routes.Get("/custom_app/templates", Right::Read, [this](const Caller& caller) {
        std::vector<AppTemplate> list;
        for (const CustomApp& app : apps_.GetCustomAppTemplates(caller.project)) {
            AppTemplate& entry = list.emplace_back(Copy<AppTemplate>(app));
            entry.maker = app.Maker();
            entry.isForeign = app.IsForeignIn(caller.project);
        }
        return Ok(list);
    });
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

    routes.Post("/custom_app/update", Right::Write, [this](const Caller& caller, const ChangedApp& request) {
        RequireId(caller, request.id);
        CustomApp app = Found(caller, apps_.GetCustomAppById(request.id));
        RequireAuthor(caller, app);
        CheckSchema(caller, request.parametersSchema);
        Change(app, request);
        apps_.UpdateCustomApp(app);
        return Ok(Found(caller, apps_.GetCustomAppById(request.id)));
    });

    routes.Post("/custom_app/delete", Right::Write, [this](const Caller& caller, const AppId& request) {
        RequireId(caller, request.id);
        apps_.DeleteCustomApp(request.id, caller.project, caller.user);
        return Ok();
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

    routes.Post("/custom_app/import", Right::Write, [this](const Caller& caller, const AppBundle& request) {
        if (request.apps.empty()) throw caller.Refusal(kInvalidParams, "invalid_request_param", "apps is empty");
        Imported result;
        std::vector<std::string> errors;
        for (const AppDef& written : request.apps) {
            ++result.skipped;
            if (written.name.empty() || written.code.empty()) continue;
            const auto skip = [&](std::string_view why) { errors.push_back(fmt::format("{}: {}", written.uid, why)); };
            if (!IsUid(written.uid)) {
                skip(caller.Text("custom_app_uid_invalid"));
                continue;
            }
            if (types_.Find(written.uid)) {
                skip(caller.Text("custom_app_uid_taken"));
                continue;
            }
            try {
                apps_.AddCustomApp(NewApp(caller, written));
                --result.skipped;
                ++result.imported;
            } catch (const storage::DuplicateKey&) {
                skip(caller.Text("custom_app_uid_taken"));
            } catch (const base::Error& error) {
                skip(error.what());
            }
        }
        result.errors = fmt::format("{}", fmt::join(errors, "; "));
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
            trials_.Run(
                caller, reply,
                [&runner = scripts_, code = scripts::CustomCode{.lang = lang,
                                                                .code = request.code,
                                                                .parameters = request.parameters,
                                                                .limit = scripts::CustomLimit(request.parameters),
                                                                .project = caller.project,
                                                                .author = caller.project,
                                                                .name = "customapp#"}](const std::stop_token& gone) {
                    return TryOut(runner, code, gone);
                });
        });
}

}  // namespace api
