/*
 * Finds the paths of pictures in free text, checks that each leads to an image file within the
 * allowed roots, and hands the files on as data URLs. Collect passes a text through Candidates,
 * Suffixes and Find, gives each new file a random uid and announces it; TakePending hands these
 * over for a message, and ReadAll reads the files later. ReadImage serves a single path without a
 * gallery. Both ways of reading go through Open, which judges the opened file, so a path found
 * earlier is checked again when it is read.
 */
#include "agents/transcripts/images.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <re2/re2.h>
#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/files/file.h"
#include "base/files/image.h"
#include "base/files/paths.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "scripts/project_path.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMaxImages = 8;
constexpr std::uint64_t kMaxBytes = 5 << 20;
constexpr std::size_t kStart = 512;  // by which a file's type is told
constexpr std::size_t kMaxPath = 4096;
constexpr int kMaxBlanks = 6;  // in a path
constexpr std::size_t kUidBytes = 16;
constexpr std::string_view kBrackets = "\"'`()[]{}<>";

std::string_view TrimBrackets(std::string_view text) {
    text = base::Trim(text);
    while (!text.empty() && kBrackets.find(text.front()) != text.npos) text.remove_prefix(1);
    while (!text.empty() && kBrackets.find(text.back()) != text.npos) text.remove_suffix(1);
    return text;
}

std::string_view WithoutScheme(std::string_view path) {
    constexpr std::string_view kScheme = "file://";
    if (path.starts_with(kScheme)) path.remove_prefix(kScheme.size());
    return path;
}

// What may end in paths of pictures: each reaches back from an extension to a character that no such path has.
std::vector<std::string_view> Candidates(std::string_view text) {
    static const RE2 extension(R"((?i)(\.(?:png|jpe?g|gif|webp|bmp|ico)))");
    std::vector<std::string_view> found;
    re2::StringPiece rest(text.data(), text.size());
    re2::StringPiece match;
    while (RE2::FindAndConsume(&rest, extension, &match)) {
        const std::size_t end = static_cast<std::size_t>(match.data() - text.data()) + match.size();
        // The walk back goes at most 4096 bytes, so a long text without a stopping character costs
        // no more than that for each extension.
        const std::size_t first = end > kMaxPath ? end - kMaxPath : 0;
        std::size_t begin = end;
        int blanks = 0;
        // Control characters and the listed signs end the walk, as does the seventh blank; blanks
        // are counted over the whole candidate, since a file's name may hold some.
        const auto stops = [&](char c) {
            return static_cast<unsigned char>(c) < ' ' || (c == ' ' && ++blanks > kMaxBlanks) ||
                   std::string_view("\"#'*<>?`|").find(c) != std::string_view::npos;
        };
        while (begin > first && !stops(text[begin - 1])) --begin;
        found.push_back(text.substr(begin, end - begin));
    }
    return found;
}

// So many bytes of the text's beginning may stand right in front of a path; 0: none. Beside some of ASCII, these are
// the quotes, dashes and full-width signs of Unicode, and a letter of another script in front of a Latin one.
std::size_t SeparatorAt(std::string_view text) {
    if (std::string_view(" ([=:,;").find(text.front()) != text.npos) return 1;
    // Other ASCII characters don't separate, and bytes from 0x80 to 0xBF only continue a
    // character, so a cut can't fall inside one.
    if (static_cast<unsigned char>(text.front()) < 0xC0) return 0;
    const std::size_t size = base::FirstCharacters(text, 1).size();
    const bool is_sign = std::ranges::any_of(
        std::initializer_list<std::string_view>{"\xC2", "\xE2\x80", "\xE3\x80", "\xEF\xBC", "\xEF\xBD"},
        [&](std::string_view block) { return text.starts_with(block); });
    // In "到out/chart.png" the first character takes three bytes and an ASCII letter follows, so 3
    // is returned and "out/chart.png" is tried.
    const bool ends_script = size < text.size() && static_cast<unsigned char>(text[size]) < 0x80;
    return is_sign || ends_script ? size : 0;
}

// The candidate, and what follows each separator in it: "![chart](out/chart.png" and "see out/chart.png" end in the
// path. The longest comes first: "my chart.png" is no "chart.png".
std::vector<std::string_view> Suffixes(std::string_view candidate) {
    std::vector<std::string_view> suffixes;
    const auto add = [&](std::string_view text) {
        const std::string_view path = WithoutScheme(TrimBrackets(text));
        if (!path.empty() && path.find("://") == path.npos) suffixes.push_back(path);
    };
    add(candidate);
    for (std::size_t at = 0; at < candidate.size(); ++at)
        if (const std::size_t size = SeparatorAt(candidate.substr(at)); size > 0) add(candidate.substr(at + size));
    return suffixes;
}

struct OpenImage {
    base::File file;
    std::uint64_t size = 0;
};

// Opened first and judged by where it lies then: a link could be put in place in between.
std::optional<OpenImage> Open(const fs::path& path, const std::vector<fs::path>& roots) {
    // O_NONBLOCK keeps a named pipe from blocking the call, and O_NOCTTY a terminal from becoming
    // the process's own; fstat then lets only regular files through.
    OpenImage image{.file = base::File(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY))};
    struct stat status {};
    if (!image.file.IsOpen() || ::fstat(image.file.Number(), &status) != 0 || !S_ISREG(status.st_mode))
        return std::nullopt;
    image.size = static_cast<std::uint64_t>(status.st_size);
    // The path is asked of the open file, with links followed, so a link inside a root that leads
    // outside fails here.
    const fs::path place = image.file.Path();
    if (std::ranges::none_of(roots, [&](const fs::path& root) { return base::IsWithin(root, place); }))
        return std::nullopt;
    if (image.size == 0 || image.size > kMaxBytes) return std::nullopt;
    const auto start = image.file.ReadAt(0, kStart);
    return start && base::IsImageFile(*start) ? std::optional(std::move(image)) : std::nullopt;
}

// Returns the first suffix that opens. A relative one is tried in each root in turn, so earlier
// roots win; one with ".." is passed over. The file is closed again, and only its path is kept.
std::optional<fs::path> Find(std::string_view candidate, const fs::path& project, const std::vector<fs::path>& roots) {
    for (const std::string_view suffix : Suffixes(candidate)) {
        if (suffix.find("..") != suffix.npos) continue;
        if (suffix.starts_with('/')) {
            if (Open(suffix, roots)) return fs::path(suffix).lexically_normal();
            continue;
        }
        for (const fs::path& root : roots)
            if (const fs::path path = scripts::ProjectPath(project, suffix, root); Open(path, roots)) return path;
    }
    return std::nullopt;
}

// The picture as a data URL.
std::optional<std::string> Read(const fs::path& path, const std::vector<fs::path>& roots) {
    const auto image = Open(path, roots);
    const auto bytes = image ? image->file.ReadAt(0, image->size) : std::nullopt;
    if (!bytes) return std::nullopt;
    return fmt::format("data:{};base64,{}", base::ImageType(*bytes), base::Base64(*bytes));
}

std::string DisplayPath(const fs::path& file, const fs::path& project) {
    return base::RestWithin(project, file).value_or(file);
}

}  // namespace

std::vector<fs::path> ImageRoots::Resolved() const {
    std::vector<fs::path> roots = more;
    std::error_code missing;
    if (const fs::path real = fs::canonical(project, missing); !missing) roots.push_back(real);
    return roots;
}

void ImageGallery::Collect(std::string_view text, bool after) {
    // seen_ is never emptied, so the limit of eight holds for the gallery's whole life, and not
    // for each text.
    if (seen_.size() >= kMaxImages) return;
    const std::vector<std::string_view> candidates = Candidates(text);
    if (candidates.empty()) return;
    const std::vector<fs::path> roots = roots_.Resolved();
    std::error_code missing;
    // Links are resolved so that DisplayPath can compare the project with the files found under
    // the resolved roots.
    const fs::path project = fs::weakly_canonical(roots_.project, missing);
    for (const std::string_view candidate : candidates) {
        if (seen_.size() >= kMaxImages) return;
        const auto file = Find(candidate, project, roots);
        if (!file || seen_.contains(*file)) continue;
        const std::string& copy = seen_[*file] = base::RandomHex(kUidBytes);
        pending_.push_back({DisplayPath(*file, project), file->filename(), copy, after});
        announce_(pending_.back());
    }
}

json::Array ImageGallery::TakePending() { return json::ToValue(std::exchange(pending_, {})).as_array(); }

void ImageGallery::ReadAll(const std::function<void(const std::string&, const std::string&)>& take) const {
    const std::vector<fs::path> roots = roots_.Resolved();
    for (const auto& [file, copy] : seen_)
        if (const auto src = Read(file, roots)) take(copy, *src);
}

ImageData ReadImage(const ImageRoots& roots, std::string_view path) {
    path = WithoutScheme(base::Trim(path));
    // A zero byte would end the path early when it is opened as a C string, so that another file
    // than the one named would be read.
    if (path.empty() || path.find("..") != path.npos || path.find('\0') != path.npos)
        base::ThrowInternal("invalid image path");
    const fs::path file = scripts::ProjectPath(roots.project, path);
    auto src = Read(file, roots.Resolved());
    if (!src) base::ThrowInternal("image not found");
    return {*std::move(src), file.filename()};
}

}  // namespace agents
