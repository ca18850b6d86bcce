#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "ai/bundle.h"
#include "ai/history/chat_history.h"
#include "base/text/values.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/models_words.h"
#include "chat/bundle.h"
#include "chat/messages/run_chats.h"
#include "chat/wecom_kefu/wecom_kefu.h"
#include "config/links.h"
#include "http/client/client.h"
#include "nodes/chat/sending_node.h"
#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/runs.h"
#include "storage/database.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMaxMedia = 20 << 20;  // what WeCom takes
constexpr std::string_view kMediaKinds[] = {"image", "file", "video"};

// Answers the customer whose message has started the run. After a crash it does so again, and goes on with a long text
// where it was: a second message is better than none. While a colleague serves him, it leaves the answer to that one.
class SendWeixinKefuMessage final : public SendingNode {
public:
    SendWeixinKefuMessage(const engine::NodeSetup& setup, const config::CmdFlag& settings, http::Client& client,
                          const chat::ChatFiles& files, chat::RunChats& chats, chat::WecomKefu& wecom,
                          ai::ChatHistory& history, runs::Runs& runs)
        : SendingNode(setup),
          settings_(settings),
          client_(client),
          files_(files),
          chats_(chats),
          wecom_(wecom),
          history_(history),
          runs_(runs),
          kind_(Settings().Text("msg_type")) {}

    engine::Outcome Run() override {
        const auto origin = chats_.OriginOf(Execution());
        // Some events come from no customer.
        if (!origin || &origin->platform != &wecom_ || origin->message.chat.id.empty())
            return Fail("open kfid or external userid required", base::Because("other").At("msg_type"));
        try {
            // An agent has nothing to say to who has only opened the chat.
            if (origin->message.saysNothing && kind_ == "text" && base::Trim(Settings().Text("text")).empty())
                return Done("");
            engine::Outcome sent = Send(origin->message.chat);
            chats_.NoteAnswer(Execution(), origin->message.chat.id);
            return sent;
        } catch (const storage::Unavailable&) {
            throw;  // the engine repeats the step
        } catch (const base::Error& error) {
            if (chat::WecomKefu::IsForColleague(error)) return LeaveToColleague(error);
            // The piece that has failed now is still to be counted.
            if (left_) --left_->answers;
            return Unsent(error, chats_, origin->message.chat.id,
                          left_ ? json::ToValue(*left_).as_object() : json::Object());
        }
    }

private:
    // What an agent has said here remains unheard, so it must not go on from there.
    engine::Outcome LeaveToColleague(const base::Error& refusal) {
        Warn(fmt::format("a colleague serves the customer: {}", refusal.what()));
        history_.ForgetAnswers(Execution().Record().project, Execution().Uid());
        return Done(json::Object{{"errcode", chat::WecomKefu::kForColleague}, {"errmsg", refusal.what()}});
    }

    engine::Outcome Send(const chat::Chat& chat) {
        if (kind_ == "text") {
            const std::string text = Settings().Text("text");
            if (base::Trim(text).empty()) base::ThrowInvalid("the text is empty", base::Because("empty").At("text"));
            SendText(chat, text);
            return Done("");
        }
        json::Object content;
        if (std::ranges::find(kMediaKinds, kind_) != std::end(kMediaKinds))
            content = {{"media_id", Upload(chat, kind_, kind_)}};
        else if (kind_ == "link")
            content = {{"title", Settings().Text("link_title")},
                       {"desc", Settings().Text("link_desc")},
                       {"url", Settings().Trimmed("link_url")},
                       {"thumb_media_id", Upload(chat, "link_thumb_media", "image")}};
        else return Done();
        json::Object answer;
        SendOnce([&] { answer = wecom_.Send(chat, kind_, content, StopToken()); });
        return Done(std::move(answer));
    }

    void SendText(const chat::Chat& chat, const std::string& text) {
        if (Kept("pieces")) left_ = json::To<chat::WecomKefu::Rest>(*Instance().output);
        const auto keep = [this](const chat::WecomKefu::Rest& rest) {
            left_ = rest;
            if (!Execution().IsFast() && !Keep(json::ToValue(rest)))
                throw storage::Unavailable("the run " + Execution().Uid() + " goes on elsewhere");
        };
        const std::string shown = left_ ? "" : chat::WithoutModelsMarkup(runs_.Reader(), Execution(), text);
        chat::WecomKefu::Rest rest = left_ ? *left_ : chat::WecomKefu::Rest{.pieces = wecom_.PiecesOf(shown)};
        rest.isRepeated = TakeRepeated();
        wecom_.SendText(chat, std::move(rest), StopToken(), keep);
    }

    // Hands the file that a setting names to WeCom, and returns its id there.
    std::string Upload(const chat::Chat& chat, std::string_view setting, std::string_view kind) {
        const engine::FilledText named = FileName(setting);
        const std::string& place = named.text;
        if (place.empty()) base::ThrowInvalid("no file is named", base::Because("empty").At(setting));
        // This server's own links lead only those who have signed in to their files.
        const bool is_own = place.starts_with(config::PublicLink(settings_, "/v1/user/download/"));
        const bool is_link = place.starts_with("http://") || place.starts_with("https://");
        const chat::WeixinApp app = chat::WecomKefu::AppOf(chat.bot);
        if (!is_link || is_own) {
            const auto [name, content] = files_.Find(Execution(), named);
            return wecom_.Api().UploadTmpFile(app, kind, name, content, StopToken());
        }
        const http::Response response =
            client_.Send({.url = place, .timeLimit = 10min, .sizeLimit = kMaxMedia, .stop = StopToken()});
        if (response.status < 200 || response.status >= 300)
            base::ThrowInternal(fmt::format("the file can't be fetched (status {})", response.status));
        const std::string name = std::filesystem::path(place.substr(0, place.find('?'))).filename();
        return wecom_.Api().UploadTmpFile(app, kind, name.empty() ? "file" : name, response.body, StopToken());
    }

    const config::CmdFlag& settings_;
    http::Client& client_;
    const chat::ChatFiles& files_;
    chat::RunChats& chats_;
    chat::WecomKefu& wecom_;
    ai::ChatHistory& history_;
    runs::Runs& runs_;
    const std::string kind_;
    std::optional<chat::WecomKefu::Rest> left_;  // of a long text
};

}  // namespace

void AddSendWeixinKefuMessage(engine::Factory& factory, const Services& services) {
    factory.Add<SendWeixinKefuMessage>("send-weixin-kefu-message", services.settings, services.client,
                                       services.chat.files, services.chat.runChats, services.chat.wecomKefu,
                                       services.ai.chatHistory, services.runs.live);
}

}  // namespace nodes
