/*
 * Walks the folder of a project, adds up its files and keeps the figures in two places: the
 * project's row and the cache. Both kinds of figures, for all files and for snippets, take the
 * same path from Measure to Store, and a Place tells Store which fields, columns and keys to use.
 * Changes reported by callers lead to a count at once or are left to the periodic round, depending
 * on the count stored last.
 */
#include "accounts/projects/usage.h"

#include <fmt/format.h>

#include <vector>

#include "accounts/projects/project.h"
#include "state/unavailable.h"

namespace accounts {
namespace {

namespace fs = std::filesystem;

// Compared with the stored count, not with the files now there: at 1000 a change is still counted
// at once, at 1001 it waits for the next round.
constexpr std::int64_t kCountedAtOnce = 1000;

// Files that vanish during the walk don't count, and neither do symbolic links: they may lead anywhere.
Usage::Figures Measure(const fs::path& top) {
    Usage::Figures figures;
    // Folders still to be visited; a list instead of recursion, so deep nesting doesn't use up the
    // stack.
    std::vector<fs::path> folders = {top};
    std::error_code gone;
    while (!folders.empty()) {
        const fs::path folder = std::move(folders.back());
        folders.pop_back();
        // With an error code the iterator becomes the end instead of throwing. A folder that is
        // missing or has just vanished therefore adds nothing, and the walk goes on with the
        // others.
        for (fs::directory_iterator entry(folder, gone), end; entry != end; entry.increment(gone)) {
            // Looks at the entry itself, not at a link's target, so a link is neither a folder nor
            // a regular file here and can't lead the walk in circles.
            const fs::file_type type = entry->symlink_status(gone).type();
            if (type == fs::file_type::directory) folders.push_back(entry->path());
            if (type != fs::file_type::regular) continue;
            const auto bytes = entry->file_size(gone);
            if (gone) continue;
            ++figures.count;
            figures.size += static_cast<double>(bytes) / 1024;
        }
    }
    return figures;
}

// Where one kind of figures is kept.
struct Place {
    std::int64_t Project::*count;
    double Project::*size;
    // The placeholders must name the count first and the size second, the order in which Store
    // binds the values.
    std::string_view columns;
    std::string countKey;
    std::string sizeKey;
};

// The project with its figures of the last time, or an empty one.
Project Known(storage::Databases& databases, const std::string& project) {
    return databases.Main()
        .Read([&](storage::Connection& connection) { return connection.Find<Project>("where uuid=?", project); })
        .value_or(Project());
}

Usage::Figures Store(storage::Databases& databases, state::Cache& cache, const std::string& project, const Place& place,
                     const Usage::Figures& figures) {
    const Project row = Known(databases, project);
    // Unchanged figures cause no write. Comparing doubles exactly works because sizes are
    // multiples of 1/1024, which add up without rounding in whatever order the files are found.
    if (!row.uuid.empty() && (row.*place.count != figures.count || row.*place.size != figures.size)) {
        databases.Main().Write([&](storage::Connection& connection) {
            connection.Update<Project>(std::string(place.columns) + " where uuid=?", figures.count, figures.size,
                                       project);
        });
    }
    try {
        cache.SetCacheValue(place.countKey, std::to_string(figures.count));
        // Gives the shortest form, "1.5", where std::to_string would give "1.500000".
        cache.SetCacheValue(place.sizeKey, fmt::format("{}", figures.size));
    } catch (const state::Unavailable&) {
        // The row has the figures, and the next round caches them.
    }
    return figures;
}

}  // namespace

Usage::Usage(storage::Databases& databases, state::Cache& cache, fs::path spaces)
    : databases_(databases), cache_(cache), spaces_(std::move(spaces)) {}

Usage::Figures Usage::UpdateProjectFileInfo(const std::string& project) {
    // The snippet folder lies within this one, so snippets count here as well as in their own
    // figures.
    return Store(databases_, cache_, project,
                 {.count = &Project::fileCount,
                  .size = &Project::fileSize,
                  .columns = "file_count=?, file_size=?",
                  .countKey = fmt::format("space/{}/fileCount", project),
                  .sizeKey = fmt::format("space/{}/fileSize", project)},
                 Measure(spaces_ / project));
}

Usage::Figures Usage::UpdateProjectSnippetInfo(const std::string& project) {
    return Store(databases_, cache_, project,
                 {.count = &Project::snippetCount,
                  .size = &Project::snippetSize,
                  .columns = "snippet_count=?, snippet_size=?",
                  .countKey = fmt::format("snippet/{}/snippetCount", project),
                  .sizeKey = fmt::format("snippet/{}/snippetSize", project)},
                 Measure(spaces_ / project / "snippet"));
}

void Usage::FilesChanged(const std::string& project) {
    if (Known(databases_, project).fileCount <= kCountedAtOnce) UpdateProjectFileInfo(project);
}

void Usage::SnippetsChanged(const std::string& project) {
    if (Known(databases_, project).snippetCount <= kCountedAtOnce) UpdateProjectSnippetInfo(project);
}

void Usage::UpdateFileAndSnippetInfoMng(const std::stop_token& stop) {
    const auto projects = databases_.Main().Read(
        [](storage::Connection& connection) { return connection.List<std::string>("select uuid from project"); });
    for (const std::string& project : projects) {
        // Checked between projects only, so both figures of a project that was begun are finished.
        if (stop.stop_requested()) return;
        UpdateProjectFileInfo(project);
        UpdateProjectSnippetInfo(project);
    }
}

}  // namespace accounts
