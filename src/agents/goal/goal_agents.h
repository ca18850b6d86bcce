#pragma once

#include <string>

#include "base/uid.h"
#include "storage/database.h"

namespace config {
class Catalogues;
}

namespace agents {

class AgentCards;
class WorkPlaces;

// The agents that work towards a goal together: every person has them in every project.
class GoalAgents {
public:
    GoalAgents(storage::Databases& databases, AgentCards& cards, const WorkPlaces& places,
               const config::Catalogues& catalogues, base::UidGenerator& uids)
        : databases_(databases), cards_(cards), places_(places), catalogues_(catalogues), uids_(uids) {}

    // Makes what is missing, and puts those back together that people have taken apart. A failure is logged, since all
    // other agents work without.
    void EnsureGoalAgents(const std::string& user, const std::string& project, const std::string& lang);

private:
    storage::Databases& databases_;
    AgentCards& cards_;
    const WorkPlaces& places_;
    const config::Catalogues& catalogues_;
    base::UidGenerator& uids_;
};

}  // namespace agents
