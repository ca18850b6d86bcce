#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/conditions/conditions.h"
#include "engine/node.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
}

namespace nodes {

// A node that compares values. Its failures are written in the language of the person for whom the workflow works.
class ConditionNode : public engine::BaseApp {
public:
    ConditionNode(const engine::NodeSetup& setup, accounts::Accounts& accounts, const config::Catalogues& texts);

protected:
    // Has a condition fail that reads a variable which is missing or empty: nobody may pass by a secret that is gone.
    // One may be missing that stands alone on the left, beside what the author has written out.
    void NeedVariables();
    // Whether its conditions hold; nothing when they aren't joined by "and" or "or".
    std::optional<bool> Holds() const;

private:
    std::string Language() const;
    [[noreturn]] void Refuse(const engine::WrongValue& wrong) const;
    std::string NameOf(const engine::WrongValue& wrong, std::string_view language) const;

    std::vector<engine::Condition> conditions_;
    const std::string relation_;
    accounts::Accounts& accounts_;
    const config::Catalogues& texts_;
};

}  // namespace nodes
