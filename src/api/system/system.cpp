#include "api/system/system.h"

#include "api/frame/routes.h"
#include "config/settings.h"
#include "state/node_list.h"

namespace api {

namespace {

json::Value Shown(const state::NodeInfo& node) {
    constexpr double kMebibyte = 1 << 20;
    state::MemoryFigures memory = node.memory;
    for (double* bytes : {&memory.total, &memory.available, &memory.used}) *bytes /= kMebibyte;
    return json::Object{{"ip", node.ip},
                        {"runningDaemonList", json::Array()},
                        {"RunningDaemonCount", 0},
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
            for (const state::NodeInfo& node : nodes_.GetNodeList()) list.push_back(Shown(node));
        return Ok(json::Object{{"list", std::move(list)}});
    });
}

}  // namespace api
