#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/paths.h"
#include "chat/platforms/telegram.h"
#include "nodes/chat/sending_node.h"

namespace accounts {
class Credentials;
}
namespace chat {
class ChatFiles;
}
namespace config {
struct CmdFlag;
}

namespace nodes {

// What nodes share that let one of the project's Telegram bots do something.
class TelegramNode : public SendingNode {
protected:
    // `bot`: in place of the one that the setting "cred" names.
    TelegramNode(const engine::NodeSetup& setup, accounts::Credentials& credentials, http::Client& client,
                 const config::CmdFlag& settings, std::optional<chat::TelegramToken> bot = {});

    // An id of a chat or a message; 0 when there is none.
    std::int64_t Id(std::string_view key) const;

    // The file at an address, or else the one of the project that a node names so. Throws Error when there is none, or
    // when it is larger than `max` bytes.
    chat::Telegram::Content Load(const chat::ChatFiles& files, const engine::FilledText& named,
                                 std::uint64_t max) const;

    chat::Telegram telegram_;
    const chat::TelegramToken bot_;

private:
    http::Client& client_;
};

}  // namespace nodes
