#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>
#include <utility>

#include "base/log/log.h"

// Log lines about one run: "[uid] [text] ## address". In a cluster the address tells which process wrote them.
namespace runs {

void WriteRunLine(base::log::Level level, std::string_view uid, std::string_view text);

template <class... Values>
void WorkflowInfo(std::string_view uid, fmt::format_string<Values...> format, Values&&... values) {
    WriteRunLine(base::log::Level::Info, uid, fmt::format(format, std::forward<Values>(values)...));
}
template <class... Values>
void WorkflowWarn(std::string_view uid, fmt::format_string<Values...> format, Values&&... values) {
    WriteRunLine(base::log::Level::Warning, uid, fmt::format(format, std::forward<Values>(values)...));
}
template <class... Values>
void WorkflowError(std::string_view uid, fmt::format_string<Values...> format, Values&&... values) {
    WriteRunLine(base::log::Level::Error, uid, fmt::format(format, std::forward<Values>(values)...));
}

}  // namespace runs
