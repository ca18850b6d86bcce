#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "chat/bots/chat_files.h"
#include "chat/bots/run_chats.h"
#include "chat/bundle.h"
#include "chat/wecom_kefu/wecom_kefu.h"
#include "config/links.h"
#include "http/client.h"
#include "nodes/nodes.h"
#include "workspace/bundle.h"
#include "workspace/files/uploads.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMaxMedia = 20 << 20;  // what WeCom takes
constexpr std::string_view kMediaKinds[] = {"image", "file", "video"};

// Answers the customer whose message has started the run.
class SendWeixinKefuMessage final : public engine::BaseApp {
public:
    SendWeixinKefuMessage(const engine::NodeSetup& setup, const config::CmdFlag& settings, http::Client& client,
                          const chat::ChatFiles& files, workspace::Uploads& uploads, const chat::RunChats& chats,
                          chat::WecomKefu& wecom)
        : BaseApp(setup),
          settings_(settings),
          client_(client),
          files_(files),
          uploads_(uploads),
          chats_(chats),
          wecom_(wecom),
          kind_(Settings().Text("msg_type")) {}

    engine::Outcome Run() override {
        const auto origin = chats_.OriginOf(Execution());
        // Some events come from no customer.
        if (!origin || &origin->platform != &wecom_ || origin->message.chat.id.empty())
            return Fail("open kfid or external userid required", base::Because("other").At("msg_type"));
        try {
            return Send(origin->message.chat);
        } catch (const base::Error& error) {
            return Fail(error.what(), base::ReasonOf(error, base::Because("other").Quoting(error.what())));
        }
    }

private:
    engine::Outcome Send(const chat::Chat& chat) {
        if (kind_ == "text") {
            chat::WeixinApi::Require(wecom_.Send(chat, kind_, {{"content", Settings().Text("text")}}, StopToken()));
            return Done("");
        }
        if (std::ranges::find(kMediaKinds, kind_) != std::end(kMediaKinds))
            return Done(wecom_.Send(chat, kind_, {{"media_id", Upload(chat, kind_, kind_)}}, StopToken()));
        if (kind_ == "link")
            return Done(wecom_.Send(chat, kind_,
                                    {{"title", Settings().Text("link_title")},
                                     {"desc", Settings().Text("link_desc")},
                                     {"url", Settings().Text("link_url")},
                                     {"thumb_media_id", Upload(chat, "link_thumb_media", "image")}},
                                    StopToken()));
        return Done();
    }

    // Hands the file that a setting names to WeCom, and returns its id there.
    std::string Upload(const chat::Chat& chat, std::string_view setting, std::string_view kind) {
        const std::string place = Settings().Trimmed(setting);
        const bool is_link = place.starts_with("http://") || place.starts_with("https://");
        std::string name = std::filesystem::path(place.substr(0, is_link ? place.find('?') : place.npos)).filename();
        const std::string own = config::PublicLink(settings_, "/v1/user/download/");
        const std::string content = place.starts_with(own) ? ReadUpload(place.substr(own.size()), name)
                                    : is_link              ? Download(place)
                                                           : ReadFile(place);
        return wecom_.Api().UploadTmpFile(chat::WecomKefu::AppOf(chat.bot), kind, name.empty() ? "file" : name, content,
                                          StopToken());
    }

    std::string Download(const std::string& address) const {
        const http::Response response =
            client_.Send({.url = address, .timeLimit = 10min, .sizeLimit = kMaxMedia, .stop = StopToken()});
        if (response.status < 200 || response.status >= 300)
            base::ThrowInternal(fmt::format("the file can't be fetched (status {})", response.status));
        return response.body;
    }

    // A picture of the customer, for example, which others must sign in for.
    std::string ReadUpload(const std::string& id, std::string& name) const {
        const std::string& project = Execution().Record().project;
        const auto uploads = uploads_.GetUploadFiles(id, project);
        if (uploads.empty() || uploads.front().project != project) base::ThrowInternal("the project has no such file");
        name = uploads.front().name;
        return Content(uploads_.Open(uploads.front()).file);
    }

    std::string ReadFile(const std::string& path) const {
        return Content(files_.Open(Execution().Record().project, path).file);
    }

    // One byte more tells that the file is too large.
    static std::string Content(const base::File& file) {
        auto content = file.ReadAt(0, kMaxMedia + 1);
        if (!content) base::ThrowInternal("the file can't be read");
        return *std::move(content);
    }

    const config::CmdFlag& settings_;
    http::Client& client_;
    const chat::ChatFiles& files_;
    workspace::Uploads& uploads_;
    const chat::RunChats& chats_;
    chat::WecomKefu& wecom_;
    const std::string kind_;
};

}  // namespace

void AddSendWeixinKefuMessage(engine::Factory& factory, const Services& services) {
    factory.Add<SendWeixinKefuMessage>("send-weixin-kefu-message", services.settings, services.client,
                                       services.chat.files, services.workspace.uploads, services.chat.runChats,
                                       services.chat.wecomKefu);
}

}  // namespace nodes
