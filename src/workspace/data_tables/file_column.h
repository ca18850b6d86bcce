#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "storage/connection.h"
#include "workspace/data_tables/data_table.h"
#include "workspace/data_tables/file_rows.h"
#include "workspace/data_tables/notation.h"

namespace workspace {

// In which way numbers or dates are written, as far as cells tell that fit only one.
struct Evidence {
    bool of_first = false;
    bool of_second = false;

    std::optional<bool> Way() const { return of_first == of_second ? std::nullopt : std::optional(of_first); }
};

// Where a column of the table gets its cells from.
class FileColumn {
public:
    FileColumn(const FileRows& file, std::optional<std::size_t> place, DataTableColumn column,
               const Notation& notation);

    const DataTableColumn& Column() const { return column_; }
    const Evidence& Found() const { return evidence_; }
    // Whether the others of its type tell in which way the column is written.
    bool IsToldBy(const Evidence& others) const;
    // Where neither the column itself nor the others tell, the notation does.
    void Follow(const Evidence& others);
    // The first cell that can be read in both ways, if the column doesn't tell.
    std::optional<std::size_t> UnclearRow() const { return evidence_.Way() ? std::nullopt : unclear_row_; }

    bool IsInFile() const { return place_.has_value(); }
    std::string_view Text(std::size_t row) const { return place_ ? file_.Cell(row, *place_) : std::string_view(); }
    // The cell as programs write it, if it is written in this way. "" when that makes no difference.
    std::string Plain(std::size_t row, bool way) const;
    // The same in the column's way, and else the cell as it is.
    std::string Plain(std::size_t row) const;

    // What the table stores, until the next call. Throws Failure for what the column can't take.
    storage::Bound Cell(std::size_t row);
    // Whether a cell such as "00501" has become a number.
    bool LosesZeros() const { return loses_zeros_; }

private:
    const FileRows& file_;
    std::optional<std::size_t> place_;  // nothing: the file has no such column
    DataTableColumn column_;
    std::optional<bool> chosen_;  // by the notation
    std::optional<bool> way_;     // in which the column is written
    bool has_currency_ = false;   // its cells are amounts
    Evidence evidence_;
    std::optional<std::size_t> unclear_row_;
    std::string made_;
    bool loses_zeros_ = false;
};

// That of a new column for this one of the file: it takes all cells without losing anything.
ColumnType TypeOfColumn(const FileRows& file, std::size_t column, const Notation& notation);

}  // namespace workspace
