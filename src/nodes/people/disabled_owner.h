#pragma once

#include <string>
#include <string_view>

namespace accounts {
class Projects;
}
namespace config {
class Catalogues;
}

namespace nodes {

// What a question says of its project when that is deserted, since others may still start its workflows. "" for any
// other project.
std::string DisabledOwnerNote(accounts::Projects& projects, const config::Catalogues& catalogues,
                              std::string_view project, std::string_view language);

}  // namespace nodes
