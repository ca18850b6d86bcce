#pragma once

#include <span>
#include <string_view>

namespace runs {

struct Country {
    std::string_view code;    // of ISO 3166, "DE" for example; "" where there is none
    std::string_view number;  // the same as a number: "276"
    std::string_view name;    // as the map of callers has it
};
std::span<const Country> MaxMindCountryList();

// "" for a code that the map doesn't know.
std::string_view CountryName(std::string_view code);

}  // namespace runs
