#include <algorithm>
#include <filesystem>

#include "accounts/accounts.h"
#include "base/text/values.h"
#include "chat/bundle.h"
#include "chat/messages/run_chats.h"
#include "nodes/chat/telegram/telegram_node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

constexpr std::uint64_t kMaxBytes = 5 << 20;
using Method = std::pair<std::string_view, std::string_view>;
constexpr Method kMethods[] = {{".mp4", "sendVideo"}, {".mov", "sendVideo"}, {".avi", "sendVideo"},
                               {".mkv", "sendVideo"}, {".jpg", "sendPhoto"}, {".jpeg", "sendPhoto"},
                               {".png", "sendPhoto"}, {".bmp", "sendPhoto"}, {".gif", "sendAnimation"},
                               {".mp3", "sendAudio"}};

// Sends a file in the way that fits its name, with that name below it.
class UploadLocalFileToTelegram final : public TelegramNode {
public:
    UploadLocalFileToTelegram(const engine::NodeSetup& setup, accounts::Accounts& accounts, chat::Bundle& chat,
                              http::Client& client, const config::CmdFlag& settings)
        : TelegramNode(setup, accounts.credentials, client, settings), chat_(chat) {
        if (Settings().Count() != 3) base::ThrowInvalid("invalid parameters, credential/chat_id/filepath is required");
    }

    engine::Outcome Run() override try {
        const std::string chat = std::to_string(Id("chat_id"));
        const engine::FilledText named = FileName("filepath");
        const std::string& path = named.text;
        if (path.empty() || path == "/") base::ThrowInvalid("no file is named", base::Because("empty").At("filepath"));
        const auto file = Load(chat_.files, named, kMaxBytes);
        const std::string ending = base::Lower(std::filesystem::path(file.name).extension().native());
        const auto* const kind = std::ranges::find(kMethods, ending, &Method::first);
        const std::string_view method = kind == std::end(kMethods) ? "sendDocument" : kind->second;
        SendOnce([&] {
            telegram_.SendAs(method, bot_.accessToken, chat, file, {{"caption", file.name}}, StopToken());
        });
        chat_.runChats.NoteAnswer(Execution(), chat);
        Info(fmt::format("{} {} {}", method, chat, path));
        return Done("ok");
    } catch (const base::Error& error) {
        return Unsent(error, chat_.runChats, std::to_string(Id("chat_id")));
    }

private:
    chat::Bundle& chat_;
};

}  // namespace

void AddUploadLocalFileToTelegram(engine::Factory& factory, const Services& services) {
    factory.Add<UploadLocalFileToTelegram>("upload-local-file-to-telegram", services.accounts, services.chat,
                                           services.client, services.settings);
}

}  // namespace nodes
