#pragma once

#include <stop_token>

namespace accounts {
class DataOwners;
}
namespace storage {
class Databases;
}

namespace workspace {

// Earlier versions left what runs had asked people when they deleted these runs, and their notices didn't name a run.
// Looks for both once in each database. That may take minutes: the next start goes on with what this one had to leave.
void ForgetLostRuns(storage::Databases& databases, accounts::DataOwners& data, const std::stop_token& stop);

}  // namespace workspace
