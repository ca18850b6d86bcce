#pragma once

namespace accounts {
class DataOwners;
}
namespace storage {
class Databases;
}

namespace workspace {

// Earlier versions left what runs had asked people when they deleted these runs. Looks for it once in each database.
void ForgetLostRuns(storage::Databases& databases, accounts::DataOwners& data);

}  // namespace workspace
