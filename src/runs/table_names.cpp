/*
 * Names the tables that hold a run, using the time inside its uid when the tables are split by
 * week.
 */
#include "runs/table_names.h"

#include <chrono>
#include <ctime>

#include "base/uid.h"

namespace runs {
namespace {

// "_202501": ISO year and week in local time.
std::string Week(std::string_view uid) {
    const std::time_t moment = std::chrono::system_clock::to_time_t(base::SnowflakeUidToTime(uid));
    std::tm parts{};
    localtime_r(&moment, &parts);
    char text[16];
    // %G goes with %V: 30 December 2024 is in week 1 of 2025 and gives "_202501".
    std::strftime(text, sizeof text, "_%G%V", &parts);
    return text;
}

}  // namespace

std::string TableNames::GetExecutionTableByUid(std::string_view execution_uid) const {
    return split_ ? "execution" + Week(execution_uid) : "execution";
}

std::string TableNames::GetAppInstTableByUid(std::string_view execution_uid) const {
    return split_ ? "app_inst" + Week(execution_uid) : "app_inst";
}

}  // namespace runs
