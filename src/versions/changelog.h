#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace versions {

// What is new in a version, as Markdown.
struct ChangelogEntry {
    std::string version;
    std::string date;  // "2025-03-01", or "" where the notes don't say it
    std::string content;
};
BOOST_DESCRIBE_STRUCT(ChangelogEntry, (), (version, date, content))

// The newest version first. There are Chinese notes for all who read Chinese, and English ones for everybody else.
// Files in "changelogs/en" and "changelogs/zh" of the server's folder add versions or replace the program's own notes.
std::vector<ChangelogEntry> GetChangelog(const std::filesystem::path& server_folder, std::string_view language);

}  // namespace versions
