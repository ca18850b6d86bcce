/*
 * Collects the notes of all versions from Markdown files that are named after their version. The
 * server's folder is read first, and the files built into the program add the names that are still
 * free. Each text is then split into date and content, and the entries are sorted and cut to a
 * maximum.
 */
#include "versions/changelog.h"

#include <algorithm>
#include <map>

#include "base/embedded.h"
#include "base/files/files.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "versions/version.h"

std::span<const base::EmbeddedFile> ChangelogFiles();

namespace versions {
namespace {

constexpr std::string_view kEnding = ".md";
constexpr std::size_t kMaxEntries = 100;

// Looks at the shape only, as in 2025-03-01, and not at the digits.
bool IsDate(std::string_view text) { return text.size() == 10 && text[4] == '-' && text[7] == '-'; }

// The first line may be the date.
ChangelogEntry ParseEntry(std::string_view name, std::string_view text) {
    // Cuts off three characters unchecked, so `name` must end in ".md": "v1.2.0.md" gives
    // "v1.2.0".
    ChangelogEntry entry{.version = std::string(name.substr(0, name.size() - kEnding.size()))};
    text = base::Trim(text);
    const std::size_t end = text.find('\n');
    // A text of a single line is content, even if it looks like a date.
    if (const auto first = base::Trim(text.substr(0, end)); end != text.npos && IsDate(first)) {
        entry.date = first;
        text = base::Trim(text.substr(end));
    }
    entry.content = text;
    return entry;
}

// By name. What lies in the server's folder comes before the program's own.
std::map<std::string, std::string> FilesOf(const std::filesystem::path& server_folder, const std::string& language) {
    std::map<std::string, std::string> files;
    // With an error code, a folder that doesn't exist gives an empty loop instead of an exception.
    std::error_code missing;
    for (const auto& file : std::filesystem::directory_iterator(server_folder / "changelogs" / language, missing)) {
        if (!file.is_regular_file(missing) || file.path().extension() != kEnding) continue;
        try {
            files.emplace(file.path().filename().native(), base::ReadFile(file.path()).value_or(""));
        } catch (const base::Error& error) {
            base::log::Warning("Failed to read changelog: {}", error.what());
        }
    }
    // emplace keeps an entry that is already there, so these must come after the folder's files.
    for (const base::EmbeddedFile& file : ChangelogFiles())
        if (file.path.starts_with(language + "/")) files.emplace(file.path.substr(language.size() + 1), file.bytes);
    return files;
}

}  // namespace

std::vector<ChangelogEntry> GetChangelog(const std::filesystem::path& server_folder, std::string_view language) {
    const std::string code = base::Lower(base::Trim(language));
    auto files = FilesOf(server_folder, code.starts_with("zh") ? "zh" : "en");
    if (files.empty()) files = FilesOf(server_folder, "en");
    std::vector<ChangelogEntry> entries;
    for (const auto& [name, text] : files) entries.push_back(ParseEntry(name, text));
    // The map is in order of text, where "v0.10.0" comes before "v0.9.0".
    std::ranges::sort(entries, [](const ChangelogEntry& left, const ChangelogEntry& right) {
        return CompareVersions(left.version, right.version) > 0;
    });
    // After sorting, so that the oldest are dropped.
    if (entries.size() > kMaxEntries) entries.resize(kMaxEntries);
    return entries;
}

}  // namespace versions
