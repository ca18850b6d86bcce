/*
 * Derives table names from the time inside a run's uid, so the same uid gives the same name as
 * long as the time zone stays the same.
 */
#include "runs/records/table_names.h"

#include <chrono>
#include <ctime>

#include "base/uid.h"

namespace runs {

std::string WeekOf(std::string_view execution_uid) {
    const std::time_t moment = std::chrono::system_clock::to_time_t(base::SnowflakeUidToTime(execution_uid));
    std::tm parts{};
    localtime_r(&moment, &parts);
    char text[16];
    // %G is the year that the ISO week belongs to, not the calendar year: Monday 2024-12-30 gives
    // "202501".
    std::strftime(text, sizeof text, "%G%V", &parts);
    return text;
}

std::string TableNames::GetExecutionTableByUid(std::string_view execution_uid) const {
    return split_ ? "execution_" + WeekOf(execution_uid) : "execution";
}

std::string TableNames::GetAppInstTableByUid(std::string_view execution_uid) const {
    return split_ ? "app_inst_" + WeekOf(execution_uid) : "app_inst";
}

}  // namespace runs
