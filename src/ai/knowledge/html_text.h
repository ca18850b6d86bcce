#pragma once

#include <string>
#include <string_view>

namespace ai {

// Whether a file is an HTML page, by its name or its beginning.
bool IsHtml(std::string_view name, std::string_view content);

// What people read on a page in UTF-8: its title and text, with an empty line between paragraphs and a tab between the
// cells of a table.
std::string TextOfHtml(const std::string& page);

}  // namespace ai
