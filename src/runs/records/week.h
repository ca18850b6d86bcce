#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/time.h"

namespace runs {

// Names the tables that hold a run: those of an ISO week in local time or, by default, the base tables.
class Week {
public:
    static constexpr std::size_t kLength = 6;  // of its text

    Week() = default;

    // The week of this moment, or one that lies so many weeks from it.
    static Week Of(base::Time moment, int weeks_later = 0);
    // The week in which the run was accepted. All its rows lie there, also those that it writes in a later one.
    static Week OfRun(std::string_view execution_uid);
    // Reads what `Text` gives.
    static std::optional<Week> Parse(std::string_view text);

    bool IsBase() const { return number_ == 0; }
    std::string Text() const { return std::to_string(number_); }         // "202501"
    std::string Suffix() const { return IsBase() ? "" : "_" + Text(); }  // of a table's name

    auto operator<=>(const Week&) const = default;

private:
    explicit Week(int number) : number_(number) {}

    int number_ = 0;
};

}  // namespace runs
