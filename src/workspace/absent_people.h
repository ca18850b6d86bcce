#pragma once

#include "accounts/data_owners.h"
#include "storage/database.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config

namespace workspace {

// Whoever is disabled or removed from a project can't answer what its runs have asked. Nothing is withdrawn, since an
// account may come back: the authors of these workflows get a notice.
class AbsentPeople final : public accounts::DataOwner {
public:
    AbsentPeople(storage::Databases& databases, accounts::Accounts& accounts, const config::Catalogues& catalogues,
                 const config::CmdFlag& settings)
        : databases_(databases), accounts_(accounts), catalogues_(catalogues), settings_(settings) {}

    // Each of them once. A run may have asked somebody who was being disabled, so this is repeated now and then.
    void Report();
    void StopLeftWork() override { Report(); }

private:
    storage::Databases& databases_;
    accounts::Accounts& accounts_;
    const config::Catalogues& catalogues_;
    const config::CmdFlag& settings_;
};

}  // namespace workspace
