/*
 * Presents a sheet as columns with names: it finds the heading, reads the names from it and gives
 * the rows below by column number, with a lookup by name and a test over the filled cells of a
 * column. The sheet is held by reference and must outlive this. Names and lookup are made once, on
 * construction.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/text/characters.h"
#include "base/text/values.h"
#include "workspace/sheets/sheet.h"

namespace workspace {

// A file's rows below the names of its columns.
class FileRows {
public:
    explicit FileRows(const Sheet& sheet) : sheet_(sheet), heading_(HeadingRow(sheet)) {}

    std::size_t Columns() const { return columns_; }
    const std::string& Name(std::size_t column) const { return names_[column]; }
    std::size_t FirstRow() const { return heading_ + 1; }
    std::size_t EndRow() const { return sheet_.Rows(); }
    std::size_t Line(std::size_t row) const { return sheet_.Line(row); }
    std::string_view Cell(std::size_t row, std::size_t column) const { return sheet_.Cell(row, column); }
    bool IsValue(std::size_t row, std::size_t column) const { return sheet_.IsValue(row, column); }
    // Whether it holds formulas in the place of values.
    bool LacksResults(std::size_t column) const {
        return column < sheet_.formulaEnds.size() && sheet_.formulaEnds[column] > heading_;
    }

    // The filled lines above the heading.
    std::vector<std::int64_t> LinesAbove() const {
        std::vector<std::int64_t> lines;
        // Goes by the cells of this row and not by columns_, which ignores the rows above the
        // heading: a title may reach further right.
        for (std::size_t row = 0; row < heading_; ++row)
            for (std::size_t column = 0; column < sheet_.Cells(row); ++column)
                if (!base::Trim(Cell(row, column)).empty()) {
                    lines.push_back(static_cast<std::int64_t>(Line(row)));
                    break;
                }
        return lines;
    }

    // The first column of this name, in whatever letter case.
    std::optional<std::size_t> Find(std::string_view name) const {
        // Composes and lowers the name as ReadNames and Places do, or equal names would miss each
        // other. It doesn't trim, so the caller has to.
        const auto found = places_.find(base::Lower(base::Composed(name)));
        return found == places_.end() ? std::nullopt : std::optional(found->second);
    }

    // Visits the filled cells of a column, until one fails the test.
    template <class Test>
    bool All(std::size_t column, Test&& test) const {
        // The result is true as well when no cell is filled, so callers that need one must test
        // for it apart.
        for (std::size_t row = FirstRow(); row < EndRow(); ++row) {
            const std::string_view text = base::Trim(Cell(row, column));
            if (!text.empty() && !test(text)) return false;
        }
        return true;
    }
    bool IsEmpty(std::size_t column) const {
        return All(column, [](std::string_view) { return false; });
    }

private:
    std::size_t LongestRow() const {
        std::size_t longest = 0;
        // Rows longer than the heading count, so that their extra cells aren't overlooked.
        for (std::size_t row = heading_; row < sheet_.Rows(); ++row) longest = std::max(longest, sheet_.Cells(row));
        return longest;
    }
    std::vector<std::string> ReadNames() const {
        std::vector<std::string> names;
        for (std::size_t column = 0; column < columns_; ++column)
            names.push_back(base::Composed(base::Trim(sheet_.Cell(heading_, column))));
        return names;
    }

    std::unordered_map<std::string, std::size_t> Places() const {
        std::unordered_map<std::string, std::size_t> places;
        // emplace keeps the first of equal names: with "Id" and "ID", "id" leads to the first, and
        // Compare finds the second repeated.
        for (std::size_t column = 0; column < columns_; ++column) places.emplace(base::Lower(Name(column)), column);
        return places;
    }

    const Sheet& sheet_;
    const std::size_t heading_;
    // Members are initialised in the order of their declaration, and each from here on reads the
    // ones before it, so they can't be rearranged.
    const std::size_t columns_ = LongestRow();
    const std::vector<std::string> names_ = ReadNames();
    const std::unordered_map<std::string, std::size_t> places_ = Places();
};

}  // namespace workspace
