#pragma once

#include <string>
#include <string_view>

namespace config {
class Catalogues;
}
namespace runs {
struct Execution;
}

namespace nodes {

// What a question says of the person for whom the run asks it. "" when nobody has begun the run.
std::string AskedBy(const runs::Execution& run, const config::Catalogues& catalogues, std::string_view language);

}  // namespace nodes
