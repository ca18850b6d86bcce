#pragma once

#include <fmt/format.h>

#include <string_view>

#include "base/reason.h"

namespace workspace {

// All that is wrong with a workbook's file, whichever part of it is being read.
[[noreturn]] inline void RefuseWorkbook(std::string_view why) {
    base::ThrowInternal(fmt::format("the workbook can't be read: {}", why), base::OnPages("data_import.damaged"));
}

}  // namespace workspace
