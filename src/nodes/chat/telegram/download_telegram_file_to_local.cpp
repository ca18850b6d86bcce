/*
 * Downloads files from Telegram into the project and returns their paths. The file_id setting
 * holds either a whole update as JSON, from which the ids are picked by kind, or ids separated by
 * commas. Each id is looked up and fetched on its own, so one that fails is logged and skipped.
 * The step fails only if there were ids and none of them gave a file.
 */
#include <algorithm>
#include <chrono>

#include "accounts/accounts.h"
#include "base/json/json_structure.h"
#include "base/text/values.h"
#include "chat/bots/chat_files.h"
#include "chat/bundle.h"
#include "chat/telegram/update.h"
#include "nodes/chat/telegram/telegram_node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

using chat::ObjectIn;
using chat::TextIn;

// Fetches the files of a message into a folder of the project.
class DownloadTelegramFileToLocal final : public TelegramNode {
public:
    DownloadTelegramFileToLocal(const engine::NodeSetup& setup, accounts::Accounts& accounts,
                                const chat::ChatFiles& files, http::Client& client, const config::CmdFlag& settings)
        : TelegramNode(setup, accounts.credentials, client, settings), files_(files) {
        // The count is exact, so an additional setting is refused just like a missing one.
        if (Settings().Count() != 4)
            base::ThrowInvalid("invalid parameters, credential/file_id/level/storage_path is required");
        if (Settings().Trimmed("storage_path").empty())
            Refuse("invalid storage path", base::Because("empty").At("storage_path"));
    }

    engine::Outcome Run() override {
        const std::vector<std::string> ids = FileIds();
        json::Array paths;
        std::string failure;
        // The try block is the loop's body, so an error ends only its own round. If the second of
        // three ids fails, the output has two paths and the step succeeds.
        for (const std::string& id : ids) try {
                paths.emplace_back(Download(id));
            } catch (const base::Error& error) {
                failure = error.what();
                Error(fmt::format("{} download error:{}", id, failure));
            }
        // A message without files gives no ids, and that is a success with an empty list.
        // Otherwise the reason quotes the last failure; earlier ones are only in the log.
        if (paths.empty() && !ids.empty())
            return Fail(failure, base::Because("other").At("file_id").Quoting(failure), std::move(paths));
        return Done(std::move(paths));
    }

private:
    std::string Download(const std::string& id) {
        auto file = telegram_.FindFile(bot_.accessToken, id, StopToken());
        // Whole seconds since 1970 go before the name, so the same file fetched at different times
        // gets different names: at second 1000, a.pdf becomes "1000-a.pdf".
        const auto now = std::chrono::floor<std::chrono::seconds>(base::Now()).time_since_epoch().count();
        return files_.DownloadInto(Execution(), FileName("storage_path"), fmt::format("{}-{}", now, file.name),
                                   std::move(file.request));
    }

    // Those of a whole message, or the given ones.
    std::vector<std::string> FileIds() const {
        const std::string given = Settings().Text("file_id");
        const auto update = json::ParseStructure(given);
        // Whatever doesn't parse as a JSON object is taken for a list of ids.
        return update && update->is_object() ? IdsIn(update->get_object()) : Split(given);
    }

    std::vector<std::string> IdsIn(const json::Object& update) const {
        // A post in a channel goes before a message. An update with neither yields no ids.
        const json::Object* message = ObjectIn(update, "channel_post");
        if (!message) message = ObjectIn(update, "message");
        std::vector<std::string> ids;
        if (!message) return ids;
        // The ids follow the order of this list, with the photo last, and not the order in the
        // message.
        for (const std::string_view kind : {"animation", "audio", "document", "video", "video_note", "voice"})
            if (const json::Object* const file = ObjectIn(*message, kind)) ids.push_back(TextIn(file, "file_id"));
        const json::Value* const photo = message->if_contains("photo");
        // The check for an empty array also protects the index below, where size() - 1 would wrap
        // round.
        if (!photo || !photo->is_array() || photo->get_array().empty()) return ids;
        // The smallest size comes first. A small photo has fewer.
        const std::string level = Settings().Text("level");
        // Anything but "low" and "medium", an empty level too, counts as the highest. With only
        // two sizes, the wanted 2 is brought down to index 1, the larger one.
        const std::size_t wanted = level == "low" ? 0 : level == "medium" ? 1 : 2;
        const json::Array& sizes = photo->get_array();
        ids.push_back(TextIn(sizes[std::min(wanted, sizes.size() - 1)].if_object(), "file_id"));
        return ids;
    }

    static std::vector<std::string> Split(std::string_view text) {
        std::vector<std::string> ids;
        // For "a, b", the first comma is at 1: "a" is kept and " b" remains. No comma is left
        // then, so end becomes 2, "b" is kept after trimming, and the last min stops the removal
        // at the end of the text. Blank parts, as in "a,,b", are dropped.
        while (!text.empty()) {
            const auto end = std::min(text.find(','), text.size());
            if (const std::string_view id = base::Trim(text.substr(0, end)); !id.empty()) ids.emplace_back(id);
            text.remove_prefix(std::min(end + 1, text.size()));
        }
        return ids;
    }

    const chat::ChatFiles& files_;
};

}  // namespace

void AddDownloadTelegramFileToLocal(engine::Factory& factory, const Services& services) {
    // The accounts are handed over whole, but the node takes only their credentials.
    factory.Add<DownloadTelegramFileToLocal>("download-telegram-file-to-local", services.accounts, services.chat.files,
                                             services.client, services.settings);
}

}  // namespace nodes
