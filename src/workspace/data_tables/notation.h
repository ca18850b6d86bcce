#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "workspace/data_tables/data_table.h"

// People write numbers and dates in two ways, and each belongs to half of the world.
namespace workspace {

// How to read what fits both ways, where the file itself doesn't tell. Without it, numbers are read as programs write
// them, and a date that may be in two months stays a text.
struct Notation {
    std::string decimal;  // "," or "."; with a comma, "1.234" is a thousand
    std::string dates;    // "day" or "month" comes first: is "2/3/2026" in March?
};

// One of its members. Below, `way` says whether something is written in the first way.
struct Convention {
    ColumnType type;  // of the columns that it concerns
    std::string_view member;
    std::string Notation::*chosen;
    std::string_view first;
    std::string_view second;

    // Nothing when the notation doesn't say. Throws Error when it says something else.
    std::optional<bool> WayIn(const Notation& notation) const;
};
inline constexpr Convention kConventions[] = {{ColumnType::Number, "decimal", &Notation::decimal, ",", "."},
                                              {ColumnType::Datetime, "dates", &Notation::dates, "day", "month"}};

// A number without separators of thousands and with a point: "1.234,50" is "1234.50" in the first way. "" for what is
// no number there.
std::string PlainNumber(std::string_view text, bool way);

// An amount such as "-¥2,560.00", "1.200,50 €" or "(USD 5)", as spreadsheets write it.
struct Amount {
    std::string currency;
    std::string number;
};
// Nothing for a text without a well-known currency.
std::optional<Amount> ReadAmount(std::string_view text);

// A date with the year in front: "2/3/2026 14:30" is "2026-03-02 14:30" in the first way. "" for what is no date there,
// or has the year in front already.
std::string PlainDate(std::string_view text, bool way);

}  // namespace workspace
