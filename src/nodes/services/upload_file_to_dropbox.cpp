/*
 * Uploads files into a Dropbox folder, each in one POST request with the bytes as its body and the
 * arguments as JSON in a header. Run takes the paths from Names, opens each one and hands it to
 * Upload, whose errors it collects so that one bad file doesn't keep the others back. The node
 * fails when no file is named or none got through; after a partial success the parameter "unsent"
 * tells what is missing and why.
 */
#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <iterator>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "base/json/json_structure.h"
#include "base/text/utf8.h"
#include "config/settings.h"
#include "http/client/client.h"
#include "nodes/nodes.h"
#include "workspace/bundle.h"
#include "workspace/files/named_files.h"

namespace nodes {
namespace {

constexpr std::uint64_t kMaxBytes = std::uint64_t(150) << 20;           // what the service takes at once
constexpr std::uint64_t kMinBytesPerSecond = std::uint64_t(100) << 10;  // a slower connection counts as dead

constexpr int kUnauthorized = 401;

// JSON in a header: all beyond ASCII is escaped.
std::string AsciiJson(const json::Value& value) {
    std::string ascii;
    const std::string text = base::ToUtf8(json::Text(value));
    for (std::string_view rest = text; !rest.empty();) {
        const std::size_t size = base::SequenceLength(rest);
        std::uint32_t letter = static_cast<unsigned char>(rest[0]) & (size == 1 ? 0x7F : 0xFF >> (size + 1));
        for (std::size_t at = 1; at < size; ++at) letter = letter << 6 | (static_cast<unsigned char>(rest[at]) & 0x3F);
        // JSON writes a letter beyond FFFF as a surrogate pair: for 1F600, F600 >> 10 is 3D, so
        // D83D, and the low ten bits are 200, so DE00. 7F is ASCII but a control sign, and is
        // escaped too.
        if (letter >= 0x10000)
            ascii += fmt::format("\\u{:04x}\\u{:04x}", 0xD800 + ((letter - 0x10000) >> 10), 0xDC00 + (letter & 0x3FF));
        else if (letter >= 0x7F) ascii += fmt::format("\\u{:04x}", letter);
        else ascii += static_cast<char>(letter);
        rest.remove_prefix(size);
    }
    return ascii;
}

std::string FolderFrom(std::string path) {
    // "//a/b/" becomes "/a/b/". With slashes alone nothing is found, and npos + 1 is 0, which
    // erases all and leaves the root.
    path.erase(path.find_last_not_of('/') + 1);
    path.erase(0, path.find_first_not_of('/'));
    return path.empty() ? "/" : "/" + path + "/";
}

struct Dropbox {
    std::string accessToken;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
// A field added to the struct must be listed here, too, or Boost doesn't know of it.
BOOST_DESCRIBE_STRUCT(Dropbox, (), (accessToken))

// Sends files of the project, or of the machine, into a folder of a Dropbox account.
class UploadFileToDropbox final : public engine::BaseApp {
public:
    UploadFileToDropbox(const engine::NodeSetup& setup, const config::CmdFlag& settings,
                        accounts::Credentials& credentials, http::Client& client, const workspace::NamedFiles& files)
        : BaseApp(setup),
          address_(settings.dropboxContentUrl + "/files/upload"),
          token_(credentials
                     .Need<Dropbox>(Execution().Record().project, "dropbox-access-token", Settings().Integer("cred"),
                                    App().name)
                     .accessToken),
          client_(client),
          files_(files),
          folder_(FolderFrom(Settings().Trimmed("dropbox_folder_path"))) {}

    engine::Outcome Run() override {
        json::Array results;
        json::Array failures;
        json::Object unsent;  // why, by the file's name
        // Stands for files that aren't there; a caught error replaces it.
        base::Reason reason = base::Because("other").At("local_filepath");
        const std::vector<engine::FilledText> names = Names();
        if (names.empty()) return Fail("no file is named", base::Because("empty").At("local_filepath"));
        for (const engine::FilledText& name : names) {
            const std::string& path = name.text;
            // Only the last part of the path is kept, so "a/x.txt" and "b/x.txt" have the same
            // target, and the later one replaces the earlier.
            const std::string target = folder_ + std::filesystem::path(path).filename().string();
            try {
                auto file = files_.Open(Execution(), name);
                if (!file) {
                    Error(path + " is not exist");
                    results.emplace_back(path + " not exist");
                    failures.emplace_back(path + " not exist");
                    unsent[path] = "there is no such file";
                    continue;
                }
                Upload(target, std::make_shared<http::FileBody>(http::FileBody{std::move(file->file), file->size}));
                Info("dropbox upload file success " + target);
                results.emplace_back(path + " success");
            } catch (const base::Error& error) {
                Error(fmt::format("dropbox upload file error {}: {}", target, error.what()));
                results.emplace_back(path + " fail");
                failures.emplace_back(error.what());
                unsent[path] = error.what();
                reason = base::ReasonOf(error);
                // The last error decides. Its reason is kept only when it is about the credential
                // or the setting this name came from.
                if (reason.setting != "cred" && reason.setting != name.setting) reason = base::Because("other");
            }
        }
        // Each name adds one failure at most, so fewer failures than names means that some file
        // got through. The entries of unsent can't be counted instead, as a path named twice has
        // only one.
        if (failures.size() < names.size()) {
            if (!unsent.empty()) SetParameter("unsent", std::move(unsent));  // the editor tells it
            return Done(std::move(results));
        }
        const std::string message = json::Text(failures);
        return Fail(message, std::move(reason).Quoting(message), std::move(results));
    }

private:
    // Those of a list, or one for each line, or else for each part between commas. A line may hold a list, too.
    std::vector<engine::FilledText> Names() const {
        const std::vector<engine::FilledText> texts = FileNames("local_filepath");
        if (texts.size() != 1) return texts;
        const engine::FilledText& text = texts.front();
        const bool has_lines = text.text.find('\n') != text.text.npos;
        // A text without line breaks is tried as one file first: "a,b.txt" stays whole if it
        // exists, and is split into "a" and "b.txt" if not. Where there are line breaks, they
        // alone split it here.
        if (!has_lines && IsFile(text)) return texts;
        std::vector<engine::FilledText> names;
        for (const engine::FilledText& part : text.Split(has_lines ? '\n' : ','))
            std::ranges::move(part.Elements(), std::back_inserter(names));
        return names;
    }

    // The name of a file may have a comma.
    bool IsFile(const engine::FilledText& name) const try {
        return files_.Open(Execution(), name).has_value();
    } catch (const base::Error&) {
        // An error counts as no: the text is then split, and what is wrong with a part shows when
        // Run opens it.
        return false;
    }

    void Upload(const std::string& target, std::shared_ptr<const http::FileBody> file) const {
        if (file->size > kMaxBytes)
            base::ThrowInternal("the file is larger than the 150 MB that Dropbox takes at once");
        // Grows with the size: 150 MB are 157286400 bytes, at 102400 a second 1536 seconds, and 60
        // more make 1596. It is worked out before the request, which moves file away.
        const std::chrono::seconds time(60 + file->size / kMinBytesPerSecond);
        http::Outgoing request{.method = "POST",
                               .url = address_,
                               .file = std::move(file),
                               .timeLimit = time,
                               .redirects = 0,
                               .stop = StopToken()};
        request.headers.Add("Authorization", "Bearer " + token_);
        // A file of that name is replaced, not kept beside a renamed copy; mute spares the
        // account's user a notice.
        request.headers.Add(
            "Dropbox-API-Arg",
            AsciiJson(json::Object{{"path", target}, {"mode", "overwrite"}, {"autorename", false}, {"mute", true}}));
        request.headers.Add("Content-Type", "application/octet-stream");
        const http::Response response = client_.Send(request);
        const auto answer = json::ParseStructure(response.body);
        // A good status isn't enough: the body must be JSON as well, so a web page sent with
        // status 200 counts as a failure.
        if (response.status < 300 && answer) return;
        const json::Value* summary =
            answer && answer->is_object() ? answer->get_object().if_contains("error_summary") : nullptr;
        std::string message = summary && summary->is_string()
                                  ? std::string(summary->get_string())
                                  : fmt::format("Dropbox answered with status {}: {}", response.status,
                                                base::FirstCharacters(base::ToUtf8(response.body), 500));
        // Points at the setting "cred", which is one of those whose reasons Run passes on.
        if (response.status == kUnauthorized)
            base::ThrowInternal(std::move(message), base::Because("token_refused").At("cred"));
        base::ThrowInternal(std::move(message));
    }

    const std::string address_;
    const std::string token_;
    // Borrowed, as is files_, so both must outlive the node.
    http::Client& client_;
    const workspace::NamedFiles& files_;
    const std::string folder_;  // ends with a slash
};

}  // namespace

void AddUploadFileToDropbox(engine::Factory& factory, const Services& services) {
    factory.Add<UploadFileToDropbox>("upload-file-to-dropbox", services.settings, services.accounts.credentials,
                                     services.client, services.workspace.namedFiles);
}

}  // namespace nodes
