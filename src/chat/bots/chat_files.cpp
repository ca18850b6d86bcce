#include "chat/bots/chat_files.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/error.h"
#include "base/utf8.h"
#include "chat/platforms/post.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMaxFile = 200 << 20;
constexpr std::size_t kPiece = 1 << 20;
constexpr mode_t kMode = 0664;
constexpr std::size_t kMaxName = 100;  // in characters

// Senders choose the name.
std::string SafeName(std::string_view name) {
    name.remove_prefix(name.find_last_of("/\\") + 1);
    std::string safe;
    for (const char c : base::FirstCharacters(std::string(name), kMaxName))
        if (static_cast<unsigned char>(c) >= 0x20 && c != 0x7f) safe += c;
    return safe.empty() || safe == "." || safe == ".." ? base::UUID() : safe;
}

// Removes what is left of a download that has failed.
struct Partial {
    const base::Folder& folder;
    const std::filesystem::path path;

    ~Partial() {
        try {
            folder.Remove(path);
        } catch (const base::Error&) {
            // It lies in the project's folder, where people see it.
        }
    }
};

}  // namespace

std::string ChatFiles::Download(const std::string& project, std::string_view platform, std::string_view name,
                                http::Outgoing request) const {
    const base::Folder space = spaces_.Inner(project);
    const std::filesystem::path folder = std::filesystem::path(platform) / "chat";
    const Partial partial{space, folder / fmt::format(".{}.part", base::UUID())};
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

    const std::filesystem::path wanted = SafeName(name);
    std::filesystem::path path = folder / wanted;
    for (int number = 2; !space.Create(path, "", kMode); ++number)
        path = folder / fmt::format("{} ({}){}", wanted.stem().native(), number, wanted.extension().native());
    space.Move(partial.path, path);
    return (std::filesystem::path("space") / project / path).native();
}

}  // namespace chat
