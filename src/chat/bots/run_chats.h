#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agents/hosts/bot_chat.h"
#include "chat/bots/bot.h"
#include "storage/database.h"

namespace runs {
class Runs;
}

namespace chat {

class Bots;
class Platform;

// Finds the chat in which a run was started, from what the run itself knows: so each process can answer there, also
// after a restart.
class RunChats final : public agents::BotChats {
public:
    RunChats(Bots& bots, runs::Runs& runs, storage::Databases& databases)
        : bots_(bots), runs_(runs), databases_(databases) {}

    std::unique_ptr<agents::BotChat> Of(const runs::Run& run) override;
    std::optional<agents::ConversationKey> ConversationOf(const runs::Run& run) override;
    std::vector<std::string> FilesOf(const runs::Run& run) override;

    struct Origin {
        Platform& platform;
        ChatMessage message;  // its chat is where answers go
    };
    // Nothing when no message has started the run, or its bot is gone.
    std::optional<Origin> OriginOf(const runs::Run& run) const;

private:
    // Follows so many runs that others only claim to come from.
    std::optional<agents::ConversationKey> ConversationOf(const runs::Run& run, int callers);

    Bots& bots_;
    runs::Runs& runs_;
    storage::Databases& databases_;
};

}  // namespace chat
