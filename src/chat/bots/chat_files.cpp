/*
 * Opens files that nodes or pages name, and stores what is fetched from chat platforms. A path is
 * first looked for in the project's folder, then in the further folders, and is refused when it
 * lies in neither. Find() tries the uploads before it takes the place for a path. The public
 * downloads differ only in how they get their folder, and end in the private DownloadInto().
 */
#include "chat/bots/chat_files.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/reason.h"
#include "base/text/characters.h"
#include "base/text/utf8.h"
#include "chat/platforms/post.h"
#include "runs/live/run.h"
#include "scripts/runner.h"
#include "workspace/files/named_files.h"
#include "workspace/files/project_files.h"
#include "workspace/files/uploads.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

// 200 times 2^20, which is 209715200 bytes.
constexpr std::size_t kMaxFile = 200 << 20;
constexpr mode_t kMode = 0664;
constexpr std::size_t kMaxName = 200;  // in bytes, as file systems count
constexpr std::size_t kMaxExtension = 20;

// Senders choose the name. A long one keeps its extension.
std::string SafeName(std::string_view sent) {
    const std::string composed = base::Composed(sent);
    std::string_view name = composed;
    // Only what follows the last slash or backslash counts. Without either, npos + 1 wraps to 0
    // and the whole name stays.
    name.remove_prefix(name.find_last_of("/\\") + 1);
    // Without a dot rfind() gives npos, which min() turns into the length, so the extension is
    // empty instead of substr() throwing.
    const std::string_view extension = name.substr(std::min(name.rfind('.'), name.size()));
    const std::string_view kept = extension.size() <= kMaxExtension ? extension : "";
    name.remove_suffix(kept.size());
    // With ".pdf" 196 bytes are left for the rest. An extension of more than 20 bytes counts as
    // part of the name and is cut with it.
    std::string safe(base::FirstBytes(name, kMaxName - kept.size()));
    safe += kept;
    std::erase_if(safe, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7f; });
    // Checked last, because removing control characters can leave an empty name or "..".
    return safe.empty() || safe == "." || safe == ".." ? base::UUID() : safe;
}

[[noreturn]] void FailOnMissing(const std::string& path) { base::ThrowInternal(path + " is not exist"); }

}  // namespace

// The first folder in the configured order that contains the path wins.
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
    // The place is allowed here but holds no such file, which is a different error from a refused
    // path.
    if (!file) FailOnMissing(path);
    return *std::move(file);
}

base::Folder::PlainFile ChatFiles::Open(const runs::Run& run, const engine::FilledText& name) const {
    const std::string& project = run.Record().project;
    // Outside the project's folder the other overload decides, since it knows the further folders.
    if (!scripts_.PathWithin(project, name.text)) return Open(project, named_files_.Path(run, name));
    auto file = named_files_.Open(run, name);
    if (!file) FailOnMissing(name.text);
    return *std::move(file);
}

std::optional<base::NamedFile> ChatFiles::FindUpload(const std::string& project, const std::string& place) const {
    const auto uploads = uploads_.GetUploadFiles(fs::path(place).filename(), project);
    // An upload of another project counts as none, and the place is then tried as a path.
    if (uploads.empty() || uploads.front().project != project) return std::nullopt;
    return base::NamedFile{uploads.front().name, uploads_.Open(uploads.front())};
}

base::NamedFile ChatFiles::Find(const runs::Run& run, const engine::FilledText& place) const {
    if (auto upload = FindUpload(run.Record().project, place.text)) return *std::move(upload);
    return {fs::path(place.text).filename(), Open(run, place)};
}

base::NamedFile ChatFiles::Find(const std::string& project, const std::string& place) const {
    if (auto upload = FindUpload(project, place)) return *std::move(upload);
    return {fs::path(place).filename(), Open(project, place)};
}

std::string ChatFiles::Download(const std::string& project, std::string_view platform, std::string_view name,
                                http::Outgoing request) const {
    return DownloadInto(project, FolderOf(platform), name, std::move(request));
}

std::string ChatFiles::DownloadInto(const runs::Run& run, const engine::FilledText& folder, std::string_view name,
                                    http::Outgoing request) const {
    return DownloadInto(run.Record().project, named_files_.Path(run, folder), name, std::move(request));
}

std::string ChatFiles::DownloadInto(const std::string& project, const std::string& folder, std::string_view name,
                                    http::Outgoing request) const {
    std::optional<Place> place;
    if (const auto inner = scripts_.PathWithin(project, folder)) {
        // The prefix follows the form of the folder: for project "p", "wecom/chat" and "a.png"
        // give "space/p/wecom/chat/a.png", while a folder with its whole path gives the file's
        // whole path.
        place = {spaces_.Inner(project), *inner,
                 folder.starts_with('/') ? scripts_.PathOf(project, {}) : fs::path("space") / project};
        // Tested with the cleaned name, as that is the one to be written, and before anything is
        // fetched.
        if (workspace::IsServersOwnFile(place->top, *inner / SafeName(name)))
            base::ThrowInvalid(folder + " belongs to the server", base::Because("servers_own").With("value", folder));
    } else {
        place = FindMore(folder);
    }
    if (!place) Refuse(folder);
    // The request is sent from within the callback, so the body goes to the file piece by piece as
    // it arrives.
    const fs::path file = place->top.Add(place->path / SafeName(name), kMode, [&](const base::Folder::Sink& add) {
        request.timeLimit = 10min;
        request.sizeLimit = kMaxFile;
        request.onBody = add;
        const http::Response response = client_.Send(request);
        // Throwing out of the callback keeps an error page from being returned as the file.
        if (response.status < 200 || response.status >= 300)
            throw Refusal(response.status, fmt::format("the file can't be fetched (status {})", response.status));
    });
    return place->prefix / file;
}

}  // namespace chat
