#pragma once

#include <string_view>

namespace http {

// What stands behind the number in a status line: "Not Found".
std::string_view StatusText(int status);

}  // namespace http
