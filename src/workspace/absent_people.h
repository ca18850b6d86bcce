#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/messages/messages.h"
#include "storage/database.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace runs {
struct Execution;
}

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
    // This run fails because these people can't answer. Its author hears of it once a day for each workflow. `chosen`
    // is what he has written into the node: names that only the run's data hold may be a stranger's invention.
    void ReportFailure(const runs::Execution& run, const std::vector<std::string>& names,
                       const std::vector<std::string>& chosen);

private:
    // The text has a place for the name, and ends before the page's address.
    accounts::Notice NoticeFor(const std::string& reader, const std::string& project, const std::string& person,
                               std::string_view text, const std::string& name, const std::string& page) const;

    storage::Databases& databases_;
    accounts::Accounts& accounts_;
    const config::Catalogues& catalogues_;
    const config::CmdFlag& settings_;
};

}  // namespace workspace
