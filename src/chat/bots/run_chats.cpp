#include "chat/bots/run_chats.h"

#include <algorithm>

#include "base/log/log.h"
#include "chat/bots/bots.h"
#include "engine/node.h"
#include "runs/live/run.h"

namespace chat {

std::optional<RunChats::Origin> RunChats::OriginOf(const runs::Run& run) const {
    const runs::Execution& record = run.Record();
    Platform* const platform = bots_.OfTrigger(record.triggerApp);
    if (!platform) return std::nullopt;
    const auto& nodes = run.Definition().Document().apps;
    const auto start = std::ranges::find(nodes, record.triggerApp, &workflows::AppData::template_);
    if (start == nodes.end()) return std::nullopt;
    const engine::Settings settings(start->parameters);
    const auto bot = bots_.Find(*platform, record.project, settings.Integer("cred"));
    if (!bot) return std::nullopt;
    try {
        const json::Value data = json::Parse(run.IsTest() ? settings.Text("debug_data") : record.triggerData);
        if (!data.is_object()) return std::nullopt;
        return Origin{*platform, platform->Read(*bot, data.get_object())};
    } catch (const base::Error& error) {
        base::log::Debug("no message has started {}: {}", run.Uid(), error.what());
        return std::nullopt;
    }
}

std::unique_ptr<agents::BotChat> RunChats::Of(const runs::Run& run) {
    const std::optional<Origin> origin = OriginOf(run);
    return origin && origin->platform.HasCommands() ? origin->platform.Talk(origin->message, run) : nullptr;
}

}  // namespace chat
