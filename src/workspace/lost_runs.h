#pragma once

namespace accounts {
class DataOwners;
}
namespace storage {
class Databases;
}

namespace workspace {

// Earlier versions left what runs had asked people when they deleted these runs, and their notices didn't name a run.
// Looks for both once in each database.
void ForgetLostRuns(storage::Databases& databases, accounts::DataOwners& data);

}  // namespace workspace
