#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "workspace/sheets/sheet.h"

namespace workspace {

// The form in which a worker process hands a sheet over. A small workbook may hold gigabytes, so a sheet that takes
// more than `max_bytes` throws Error.
std::string PackSheet(const Sheet& sheet, std::size_t max_bytes);
// The inverse. Throws Error for what is no sheet.
Sheet UnpackSheet(std::string_view packed);

}  // namespace workspace
