#include "workspace/files/run_files.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/error.h"
#include "base/log/log.h"
#include "runs/records/execution_rows.h"
#include "runs/records/open_run.h"
#include "runs/records/run_tables.h"

namespace workspace {
namespace {

constexpr std::chrono::days kMaxAge{1};

// Where a project has such folders.
constexpr const char* kPlaces[] = {"", "chats"};

std::string FolderOf(const std::string& uid) { return ".run-" + uid; }

// Also by another workflow, whose agents work for the same caller.
bool LeavesFiles(const workflows::Definition::Node& node) {
    return node.type && (node.type->leavesFiles ||
                         std::ranges::count(node.type->settings, "sub_workflow", &workflows::NodeSetting::calls) > 0);
}

// One on "fast" has no row, so nobody can tell.
bool HasEnded(storage::Connection& connection, const std::string& project, const std::string& uid) {
    return runs::LocateRun(connection, project, uid) && connection.Count<runs::OpenRun>("where uid=?", uid) == 0;
}

}  // namespace

std::string RunFiles::SaveFile(const runs::Run& run, const std::string& name, std::string_view content) const {
    const std::string& project = run.Record().project;
    spaces_.Inner(project).Write(std::filesystem::path(FolderOf(run.Uid())) / base::Segment(name), content, 0600);
    return fmt::format("space/{}/{}/{}", project, FolderOf(run.Uid()), name);
}

std::filesystem::path RunFiles::FolderOfAgents(const std::string& uid) {
    return std::filesystem::path("chats") / FolderOf(uid);
}

void RunFiles::Closed(runs::Run& run) {
    // What a called run leaves may be its caller's.
    if (!run.link && std::ranges::none_of(run.Definition().Nodes(), LeavesFiles)) return;
    const runs::Execution& record = run.Record();  // one on "fast" has no row
    const base::Folder space = spaces_.Inner(record.project);
    // The last run that works for the same caller takes the folder with it.
    const std::string& caller = run.FirstCaller();
    if (const auto agents = FolderOfAgents(caller); space.Find(agents)) {
        const auto is_needed = [&](storage::Connection& connection) {
            return (caller != run.Uid() && !HasEnded(connection, record.project, caller)) ||
                   runs::FindOrigins(connection, record.project).contains(caller);
        };
        if (!databases_.OfProject(record.project).Read(is_needed)) space.RemoveAll(agents);
    }
    if (!space.Find(FolderOf(run.Uid()))) return;
    const std::string& origin = record.firstUid.empty() ? record.pUid : record.firstUid;
    const bool is_alone = origin.empty() && !databases_.OfProject(record.project).Read([&](auto& connection) {
        return runs::HasStartedOthers(connection, run.Uid());
    });
    if (is_alone || !IsNeeded(record.project, origin.empty() ? run.Uid() : origin))
        space.RemoveAll(FolderOf(run.Uid()));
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
            for (const std::filesystem::path place : kPlaces)
                for (const auto& entry : space.List(place).value_or(std::vector<base::Folder::Entry>()))
                    if (std::string uid;
                        entry.changedAt < oldest && RE2::FullMatch(entry.name, name, &uid) && !IsNeeded(project, uid))
                        space.RemoveAll(place / entry.name);
        } catch (const base::Error& error) {
            base::log::Error("the old files of runs in project {} can't be removed: {}", project, error.what());
        }
}

}  // namespace workspace
