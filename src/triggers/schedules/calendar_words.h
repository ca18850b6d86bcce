#pragma once

#include <string>

#include "triggers/schedules/calendar.h"

namespace config {
class Catalogues;
}

namespace triggers {

// The schedule as a sentence in that language, such as "Every Monday, Friday at 09:05".
std::string Describe(const CalendarSpec& spec, const config::Catalogues& catalogues, std::string_view lang);

}  // namespace triggers
