#include "api/system/system.h"

#include "api/frame/routes.h"
#include "config/settings.h"
#include "state/node_list.h"
#include "triggers/daemons/daemons.h"
#include "versions/changelog.h"
#include "versions/early_versions.h"
#include "versions/upgrade.h"
#include "versions/version.h"

namespace api {

namespace {

// Why a script fails concerns its project alone.
json::Value Shown(const triggers::Daemon& daemon) {
    json::Value row = json::ToValue(daemon);
    row.as_object().stable_erase("error");
    return row;
}

json::Value Shown(const state::NodeInfo& node, const std::vector<triggers::Daemon>& daemons) {
    constexpr double kMebibyte = 1 << 20;
    state::MemoryFigures memory = node.memory;
    for (double* bytes : {&memory.total, &memory.available, &memory.used}) *bytes /= kMebibyte;
    json::Array running;
    for (const triggers::Daemon& daemon : daemons) running.push_back(Shown(daemon));
    return json::Object{{"ip", node.ip},
                        {"runningDaemonList", std::move(running)},
                        {"RunningDaemonCount", daemons.size()},
                        {"mem", json::ToValue(memory)},
                        {"cpu", json::Object{{"percent", static_cast<int>(node.cpuPercent)}}},
                        {"disk", json::Object{{"usedPercent", static_cast<int>(node.diskPercent)}}}};
}

}  // namespace

void SystemApi::Register(Routes& routes) {
    routes.Get("/system/node", [this] {
        json::Array list;
        // The hosted service doesn't show its machines to its users.
        if (!settings_.isCloudQuenriftHost)
            for (const state::NodeInfo& node : nodes_.GetNodeList())
                list.push_back(Shown(node, triggers::GetRunningDaemonListByIp(databases_, node.ip)));
        return Ok(json::Object{{"list", std::move(list)}});
    });

    // A link on another page must not start it: it can't send this header, as the editor does.
    routes.Get("/system/upgrade", {Right::Administrator, {.getActs = true}},
               [this](const Caller& caller, const http::Request& request) {
                   if (settings_.isCloudQuenriftHost || request.headers.Get("Project").empty())
                       throw base::Error(base::codes::kPermissionDenied);
                   // Only the process that happens to answer would be upgraded.
                   if (settings_.IsCluster())
                       base::ThrowInvalid("each process of a cluster is upgraded by itself",
                                          base::OnPages("system.newer_for_each"));
                   upgrade_.DoUpgrade(caller.user);
                   return Ok(json::Object{{"data", ""}, {"isUpgradeSuccess", false}});
               });
    routes.Get("/system/upgrade_progress", [this] { return Ok(upgrade_.GetProgress()); });

    routes.Get("/system/changelog", [](const http::Request& request) {
        return Ok(json::Object{{"currentVersion", versions::CurrentVersion()},
                               {"list", json::ToValue(versions::GetChangelog(std::filesystem::current_path(),
                                                                             request.query.Get("lang")))}});
    });

    routes.Get("/system/check_version", [this] {
        if (settings_.isCloudQuenriftHost) throw base::Error(base::codes::kPermissionDenied);
        const versions::VersionResponse manifest = upgrade_.GetLatestVersion();
        return Ok(json::Object{{"latestVersion", manifest.latestVersion},
                               {"currentVersion", versions::CurrentVersion()},
                               {"upgrade", manifest.IsNewer()},
                               {"cluster", settings_.IsCluster()},
                               {"download", json::ToValue(manifest.download)}});
    });

    routes.Get("/user/version", [this] {
        return Ok(json::Object{{"list", json::ToValue(versions::GetVersionList(databases_))}});
    });
}

}  // namespace api
