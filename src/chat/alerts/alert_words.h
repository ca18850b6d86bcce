#pragma once

#include <string>

#include "chat/alerts/failed_run.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace workflows {
class NodeTypes;
}

namespace chat {

// Says why a run has failed as its page does, in the language of the person for whom the workflow works.
class AlertWords {
public:
    AlertWords(const config::Catalogues& texts, accounts::Accounts& accounts, const workflows::NodeTypes& types,
               const config::CmdFlag& settings)
        : texts_(texts), accounts_(accounts), types_(types), settings_(settings) {}

    // Ends with the address of the run's page.
    std::string Describe(const FailedRun& run) const;

private:
    std::string Advice(const FailedRun& run, const std::string& language) const;

    const config::Catalogues& texts_;
    accounts::Accounts& accounts_;
    const workflows::NodeTypes& types_;
    const config::CmdFlag& settings_;
};

}  // namespace chat
