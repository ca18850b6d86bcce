#include "workspace/files/run_files.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/error.h"
#include "base/log/log.h"
#include "runs/records/execution_rows.h"

namespace workspace {
namespace {

constexpr std::chrono::days kMaxAge{1};

std::string FolderOf(const std::string& uid) { return ".run-" + uid; }

bool LeavesFiles(const workflows::Definition::Node& node) { return node.type && node.type->leavesFiles; }

}  // namespace

std::string RunFiles::SaveFile(const runs::Run& run, const std::string& name, std::string_view content) const {
    const std::string& project = run.Record().project;
    spaces_.Inner(project).Write(std::filesystem::path(FolderOf(run.Uid())) / base::Segment(name), content, 0600);
    return fmt::format("space/{}/{}/{}", project, FolderOf(run.Uid()), name);
}

void RunFiles::Closed(runs::Run& run) {
    if (std::ranges::none_of(run.Definition().Nodes(), LeavesFiles)) return;
    const runs::Execution& record = run.Record();  // one on "fast" has no row
    const std::string& origin = record.firstUid.empty() ? record.pUid : record.firstUid;
    const bool is_alone = origin.empty() && !databases_.OfProject(record.project).Read([&](auto& connection) {
        return runs::HasStartedOthers(connection, run.Uid());
    });
    if (is_alone || !IsNeeded(record.project, origin.empty() ? run.Uid() : origin))
        spaces_.Inner(record.project).RemoveAll(FolderOf(run.Uid()));
}

bool RunFiles::IsNeeded(const std::string& project, const std::string& uid) const {
    return databases_.OfProject(project).Read(
        [&](storage::Connection& connection) { return runs::HasOpenRelative(connection, project, uid); });
}

void RunFiles::RemoveOld() const {
    static const RE2 name(R"(\.run-(\d+))");
    const base::Time oldest = base::Now() - kMaxAge;
    // Another database may have been set up by mistake: what it doesn't know isn't its own.
    for (const std::string& project : databases_.Main().Read(
             [](storage::Connection& connection) { return connection.List<std::string>("select uuid from project"); }))
        try {
            const base::Folder space = spaces_.Inner(project);
            for (const auto& entry : space.List("").value_or(std::vector<base::Folder::Entry>()))
                if (std::string uid;
                    entry.changedAt < oldest && RE2::FullMatch(entry.name, name, &uid) && !IsNeeded(project, uid))
                    space.RemoveAll(entry.name);
        } catch (const base::Error& error) {
            base::log::Error("the old files of runs in project {} can't be removed: {}", project, error.what());
        }
}

}  // namespace workspace
