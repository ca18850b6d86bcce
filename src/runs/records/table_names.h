#pragma once

#include <string>
#include <string_view>

namespace runs {

// The ISO week in which a run began, in local time: "202501".
std::string WeekOf(std::string_view execution_uid);

// Names the tables that hold a run and its node instances: one pair for all, or one for each ISO week, in which the
// run's uid says when it began. Writers and readers both ask with the uid, so that they always meet.
class TableNames {
public:
    explicit TableNames(bool split) : split_(split) {}

    std::string GetExecutionTableByUid(std::string_view execution_uid) const;
    // Node instances lie beside their run, also when they begin in a later week.
    std::string GetAppInstTableByUid(std::string_view execution_uid) const;

private:
    const bool split_;
};

}  // namespace runs
