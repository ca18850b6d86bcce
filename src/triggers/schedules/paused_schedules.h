#pragma once

#include "accounts/data_owners.h"
#include "storage/database.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
}

namespace triggers {

// Names the schedules that pause because their project is deserted, in the log and to the administrators: somebody may
// wait for what these workflows do.
class PausedSchedules final : public accounts::DataOwner {
public:
    PausedSchedules(storage::Databases& databases, accounts::Accounts& accounts, const config::Catalogues& catalogues)
        : databases_(databases), accounts_(accounts), catalogues_(catalogues) {}

    // Each once for a pause, also when that has begun under an earlier version.
    void StopLeftWork() override;

private:
    storage::Databases& databases_;
    accounts::Accounts& accounts_;
    const config::Catalogues& catalogues_;
};

}  // namespace triggers
