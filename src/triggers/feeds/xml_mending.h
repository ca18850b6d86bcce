#pragma once

#include <string>
#include <string_view>

namespace triggers::xml {

// Makes well-formed what feeds most often get wrong: entities of HTML, "&" and "<" that stand for themselves,
// attributes without quotes, and elements that nobody closes. Such an element ends where one around it does. A text
// that is cut off stays so, but loses the tag in which it ends.
std::string Mend(std::string_view text);

}  // namespace triggers::xml
