#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/paths.h"
#include "http/client/client.h"

namespace engine {
struct FilledText;
}
namespace runs {
class Run;
}
namespace scripts {
class Runner;
}
namespace workspace {
class NamedFiles;
class Uploads;
}  // namespace workspace

namespace chat {

// The files that come from chats and go there. They lie in the project's folder: those that people send to bots under
// "<platform>/chat". Nodes get their paths from outside, so they reach no other files, unless `ChatFileFolders` names
// further folders.
class ChatFiles {
public:
    ChatFiles(http::Client& client, scripts::Runner& scripts, const workspace::NamedFiles& named_files,
              workspace::Uploads& uploads, const std::filesystem::path& server_folder,
              const std::vector<std::string>& more_folders)
        : client_(client),
          scripts_(scripts),
          named_files_(named_files),
          uploads_(uploads),
          spaces_(server_folder / "space"),
          more_folders_(more_folders) {}

    // Opens a file that a node names, with the rights of the project's scripts. Throws Error when there is none that
    // nodes may reach.
    base::Folder::PlainFile Open(const runs::Run& run, const engine::FilledText& name) const;

    // The same where `place` may also be the id of an upload to the project, or a link that ends with it.
    base::NamedFile Find(const runs::Run& run, const engine::FilledText& place) const;
    // The same for a place that somebody has chosen on a page.
    base::NamedFile Find(const std::string& project, const std::string& place) const;

    // Within the project's folder: what people have sent to its bots there.
    static std::filesystem::path FolderOf(std::string_view platform) {
        return std::filesystem::path(platform) / "chat";
    }

    // Fetches a file and keeps it under this name, or one like it if that is taken. Returns its path as nodes name it,
    // from the server's folder. Throws Refusal for an answer that isn't the file, and Error for one that is too large
    // and after ten minutes.
    std::string Download(const std::string& project, std::string_view platform, std::string_view name,
                         http::Outgoing request) const;
    // The same into a folder that a node names. One with its whole path gives the file's.
    std::string DownloadInto(const runs::Run& run, const engine::FilledText& folder, std::string_view name,
                             http::Outgoing request) const;

private:
    struct Place {
        base::Folder top;
        std::filesystem::path path;    // within it
        std::filesystem::path prefix;  // what nodes name in front of such a path
    };
    base::Folder::PlainFile Open(const std::string& project, const std::string& path) const;
    std::optional<base::NamedFile> FindUpload(const std::string& project, const std::string& place) const;
    std::string DownloadInto(const std::string& project, const std::string& folder, std::string_view name,
                             http::Outgoing request) const;
    // One in a further folder.
    std::optional<Place> FindMore(const std::string& path) const;
    [[noreturn]] static void Refuse(const std::string& path);

    http::Client& client_;
    scripts::Runner& scripts_;
    const workspace::NamedFiles& named_files_;
    workspace::Uploads& uploads_;
    const base::Folder spaces_;
    const std::vector<std::string> more_folders_;
};

}  // namespace chat
