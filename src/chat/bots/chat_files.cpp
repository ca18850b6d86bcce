#include "chat/bots/chat_files.h"

#include <fmt/format.h>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "chat/platforms/post.h"
#include "workspace/files/uploads.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

constexpr std::size_t kMaxFile = 200 << 20;
constexpr std::size_t kPiece = 1 << 20;
constexpr mode_t kMode = 0664;
constexpr std::size_t kMaxName = 100;  // in characters

// Senders choose the name.
std::string SafeName(std::string_view name) {
    name.remove_prefix(name.find_last_of("/\\") + 1);
    std::string safe;
    for (const char c : base::FirstCharacters(name, kMaxName))
        if (static_cast<unsigned char>(c) >= 0x20 && c != 0x7f) safe += c;
    return safe.empty() || safe == "." || safe == ".." ? base::UUID() : safe;
}

// The rest of a path that lies in this folder.
std::optional<fs::path> Within(const fs::path& folder, const fs::path& path) {
    const fs::path rest = path.lexically_relative(folder);
    if (rest.empty() || *rest.begin() == "..") return std::nullopt;
    return rest;
}

// Removes what is left of a download that has failed.
struct Partial {
    const base::Folder& folder;
    const fs::path path;

    ~Partial() {
        try {
            folder.Remove(path);
        } catch (const base::Error&) {
            // It lies in the project's folder, where people see it.
        }
    }
};

}  // namespace

ChatFiles::Place ChatFiles::Locate(const std::string& project, const std::string& path) const {
    const fs::path prefix = fs::path("space") / base::Segment(project);
    const fs::path named = fs::path(path).lexically_normal();
    if (const auto inner = Within(named.is_absolute() ? spaces_folder_.parent_path() / prefix : prefix, named))
        return {spaces_.Inner(project), *inner, prefix};
    if (named.is_relative()) return {spaces_.Inner(project), named, prefix};
    for (const fs::path folder : more_folders_)
        if (const auto inner = Within(folder.lexically_normal(), named)) return {base::Folder(folder), *inner, folder};
    base::ThrowInvalid(path + " is not among the project's files",
                       base::Because("other").Quoting(path + " is not among the project's files"));
}

base::Folder::PlainFile ChatFiles::Open(const std::string& project, const std::string& path) const {
    const Place place = Locate(project, path);
    auto file = place.top.Open(place.path);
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
    return DownloadInto(project, std::string(platform) + "/chat", name, std::move(request));
}

std::string ChatFiles::DownloadInto(const std::string& project, const std::string& folder, std::string_view name,
                                    http::Outgoing request) const {
    const auto [space, inner, prefix] = Locate(project, folder);
    const Partial partial{space, inner / fmt::format(".{}.part", base::UUID())};
    std::string piece;
    const auto write = [&] {
        space.Append(partial.path, piece, kMode);
        piece.clear();
    };
    space.Create(partial.path, "", kMode);
    request.timeLimit = 10min;
    request.sizeLimit = kMaxFile;
    request.onBody = [&](std::string_view bytes) {
        piece += bytes;
        if (piece.size() >= kPiece) write();
    };
    const http::Response response = client_.Send(request);
    if (response.status < 200 || response.status >= 300)
        throw Refusal(response.status, fmt::format("the file can't be fetched (status {})", response.status));
    write();

    const fs::path wanted = SafeName(name);
    fs::path path = inner / wanted;
    for (int number = 2; !space.Create(path, "", kMode); ++number)
        path = inner / fmt::format("{} ({}){}", wanted.stem().native(), number, wanted.extension().native());
    space.Move(partial.path, path);
    return (prefix / path).native();
}

}  // namespace chat
