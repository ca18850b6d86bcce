#include "chat/alerts/failed_runs.h"

#include <fmt/format.h>

#include "chat/alerts/alert_setting.h"
#include "chat/alerts/pending_alert.h"
#include "storage/connection.h"

namespace chat {
namespace {

// The platform that takes the shortest texts takes 4096 bytes.
constexpr std::size_t kMaxErrorBytes = 3500;

std::string Shortened(const std::string& text) {
    if (text.size() <= kMaxErrorBytes) return text;
    std::size_t end = kMaxErrorBytes;
    while (end > 0 && (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80) --end;  // within a letter
    return text.substr(0, end) + "…";
}

bool HasFailed(runs::Status status, std::string_view error) {
    return status == runs::Status::Error || (status == runs::Status::Stop && error == runs::RunSignal::kCallerLeft);
}

// False when the project wants none.
bool AddAlert(storage::Connection& connection, const std::string& project, const std::string& uid,
              const std::string& error) {
    const auto setting = connection.Find<AlertSetting>("where project=? and event_execution_error=1", project);
    if (!setting) return false;
    PendingAlert alert{
        .project = project,
        .title = "Workflow Execution Error",
        .content = fmt::format("Execution UID: {}\nProject: {}\nError: {}", uid, project, Shortened(error))};
    bool is_wanted = false;
    for (const Channel channel : kChannels) {
        if (!setting->Uses(channel)) continue;
        is_wanted = true;
        alert.id = 0;
        alert.channel = static_cast<std::int64_t>(channel);
        connection.Insert(alert);
    }
    return is_wanted;
}

}  // namespace

runs::ClosingWrite FailedRuns::Closing(const runs::Run& run) {
    const std::string& project = run.Record().project;
    // A run that has rows may still fail when they are written: because the database refuses its results.
    if (run.IsFast() && (!HasFailed(run.status, run.error) || uninterested_.Find(project))) return {};
    return [this](storage::Connection& connection, const runs::Execution& record) {
        if (!HasFailed(runs::ToStatus(record.status), record.error)) return;
        if (!AddAlert(connection, record.project, record.uid, record.error)) uninterested_.Keep(record.project, {});
    };
}

void FailedRuns::Abandoned(storage::Connection& connection, const runs::OpenRun& run, const std::string& reason) {
    AddAlert(connection, run.project, run.uid, reason);
}

}  // namespace chat
