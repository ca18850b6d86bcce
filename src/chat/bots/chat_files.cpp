#include "chat/bots/chat_files.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "chat/platforms/post.h"
#include "scripts/runner.h"
#include "workspace/files/project_files.h"
#include "workspace/files/uploads.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

constexpr std::size_t kMaxFile = 200 << 20;
constexpr mode_t kMode = 0664;
constexpr std::size_t kMaxName = 200;  // in bytes, as file systems count
constexpr std::size_t kMaxExtension = 20;

// Senders choose the name. A long one keeps its extension.
std::string SafeName(std::string_view name) {
    name.remove_prefix(name.find_last_of("/\\") + 1);
    const std::string_view extension = name.substr(std::min(name.rfind('.'), name.size()));
    const std::string_view kept = extension.size() <= kMaxExtension ? extension : "";
    name.remove_suffix(kept.size());
    std::string safe(base::FirstBytes(name, kMaxName - kept.size()));
    safe += kept;
    std::erase_if(safe, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7f; });
    return safe.empty() || safe == "." || safe == ".." ? base::UUID() : safe;
}

}  // namespace

std::optional<ChatFiles::Place> ChatFiles::FindMore(const std::string& path) const {
    for (const fs::path folder : more_folders_)
        if (const auto inner = base::RestWithin(folder, path)) return Place{base::Folder(folder), *inner, folder};
    return std::nullopt;
}

void ChatFiles::Refuse(const std::string& path) {
    const std::string problem =
        path + (path.starts_with('/') ? " is not among the project's files" : " leads out of its folder");
    base::ThrowInvalid(problem, base::Because("other").Quoting(problem));
}

base::Folder::PlainFile ChatFiles::Open(const std::string& project, const std::string& path) const {
    std::optional<base::Folder::PlainFile> file;
    if (scripts_.PathWithin(project, path)) file = scripts_.OpenFile(project, path);
    else if (const auto more = FindMore(path)) file = more->top.Open(more->path);
    else Refuse(path);
    if (!file) base::ThrowInternal(path + " is not exist");
    return *std::move(file);
}

base::NamedFile ChatFiles::Find(const std::string& project, const std::string& place) const {
    const std::string name = fs::path(place).filename();
    const auto uploads = uploads_.GetUploadFiles(name, project);
    if (!uploads.empty() && uploads.front().project == project)
        return {uploads.front().name, uploads_.Open(uploads.front())};
    return {name, Open(project, place)};
}

std::string ChatFiles::Download(const std::string& project, std::string_view platform, std::string_view name,
                                http::Outgoing request) const {
    return DownloadInto(project, FolderOf(platform), name, std::move(request));
}

std::string ChatFiles::DownloadInto(const std::string& project, const std::string& folder, std::string_view name,
                                    http::Outgoing request) const {
    std::optional<Place> place;
    if (const auto inner = scripts_.PathWithin(project, folder)) {
        place = {spaces_.Inner(project), *inner,
                 folder.starts_with('/') ? scripts_.PathOf(project, {}) : fs::path("space") / project};
        if (workspace::IsServersOwn(place->top, *inner / SafeName(name)))
            base::ThrowInvalid(folder + " belongs to the server", base::Because("servers_own").With("value", folder));
    } else {
        place = FindMore(folder);
    }
    if (!place) Refuse(folder);
    const fs::path file = place->top.Add(place->path / SafeName(name), kMode, [&](const base::Folder::Sink& add) {
        request.timeLimit = 10min;
        request.sizeLimit = kMaxFile;
        request.onBody = add;
        const http::Response response = client_.Send(request);
        if (response.status < 200 || response.status >= 300)
            throw Refusal(response.status, fmt::format("the file can't be fetched (status {})", response.status));
    });
    return place->prefix / file;
}

}  // namespace chat
