/*
 * Keeps each project's number of days as text in the accounts' configs, under one key in the main
 * database, and turns it into a moment before which runs have expired. The text is parsed anew at
 * each use, and one that can't be read as a number of days makes nothing expire.
 */
#include "runs/records/retention.h"

#include <charconv>

#include "accounts/projects/configs.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view kLog = "log";
// Keeps the subtraction in ExpiredAfter within bounds: these are about 274 years, and 64 bits of
// nanoseconds reach 292.
constexpr int kMaxDays = 100'000;

// The whole text must be a number: "", "30d" and " 30" give nothing, nor does one too large for an
// int. "-5" is read, so callers check the sign.
std::optional<int> ToDays(const std::string& text) {
    int days = 0;
    const char* const end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, days);
    return read.ec == std::errc() && read.ptr == end ? std::optional(days) : std::nullopt;
}

}  // namespace

bool LogConfig::IsValid() const { return ToDays(days).value_or(0) > 0; }

WhereClause ExpiredRuns::Where() const {
    WhereClause where;
    if (!project.empty()) where.Add("project=?", {project});
    return where;
}

LogConfig Retention::GetLogConfig(const std::string& project) {
    const auto config = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<accounts::Config>("where project=? and `user`='' and `key`=?", project, kLog);
    });
    // This default is shown with `enabled` false, so it deletes nothing until someone stores it.
    if (!config || config->value.empty() || config->value == "0") return {.days = "30"};
    return {.days = config->value, .enabled = config->enabled};
}

void Retention::AddOrUpdateLogConfig(const std::string& project, const LogConfig& config) {
    databases_.Main().Write([&](storage::Connection& connection) {
        accounts::Configs::Set(
            connection,
            {.project = project, .key = std::string(kLog), .value = config.days, .enabled = config.enabled});
    });
}

std::vector<ExpiredRuns> Retention::GetAllExpired() {
    std::vector<ExpiredRuns> all;
    for (const accounts::Config& config : databases_.Main().Read([](storage::Connection& connection) {
             return connection.Select<accounts::Config>("where enabled=? and `key`=? order by id", true, kLog);
         }))
        if (auto expired = ExpiredAfter(config.project, config.value)) all.push_back(*std::move(expired));
    return all;
}

std::optional<ExpiredRuns> Retention::ExpiredAfter(const std::string& project, const std::string& days) {
    const std::optional<int> kept = ToDays(days);
    if (!kept || *kept < 0 || *kept > kMaxDays) return std::nullopt;
    // `before` is itself excluded; the extra millisecond lets 0 days include a run that ended just
    // now.
    return ExpiredRuns{.project = project, .before = base::Now() - std::chrono::days(*kept) + 1ms};
}

}  // namespace runs
