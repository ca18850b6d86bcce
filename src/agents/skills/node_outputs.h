#pragma once

#include <string_view>

namespace agents {

// What a kind of node gives to later ones, in Markdown. "" where nobody has written it down. Kinds whose description
// has an example of their output need no line here.
std::string_view OutputOf(std::string_view node_type);

}  // namespace agents
