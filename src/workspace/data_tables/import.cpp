/*
 * Puts the rows of a sheet into an open data table, and finds out beforehand what must be asked
 * about encoding and notation. AskForNotation and the import both go through Compare, which sorts
 * out the columns to add and to leave out, and ColumnsOf, which builds a FileColumn for each
 * column of the table. The import then settles the way in which each type is written, converts row
 * by row and inserts in batches. Only the import changes the table. A Failure that names a column
 * becomes an error with the line in the file.
 */
#include "workspace/data_tables/import.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/reason.h"
#include "base/text/characters.h"
#include "base/text/encoding.h"
#include "base/text/old_encodings.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "workspace/data_tables/file_column.h"
#include "workspace/data_tables/file_rows.h"
#include "workspace/data_tables/open_data_table.h"
#include "workspace/data_tables/row_batch.h"
#include "workspace/sheets/sheet.h"

namespace workspace {
namespace {

constexpr std::size_t kMaxHeadingBytes = 4096;

// The columns of a file, beside those of a table.
struct Comparison {
    std::vector<DataTableColumn> lacking;  // in the table
    std::vector<LeftOutColumn> left_out;
};

Comparison Compare(const OpenDataTable& table, const FileRows& file, const Notation& notation) {
    Comparison found;
    bool has_columns = false;
    for (std::size_t column = 0; column < file.Columns(); ++column) {
        const std::string& name = file.Name(column);
        std::string_view reason;
        // Unnamed comes first, or the second of two columns without a name would count as
        // repeated. Find gives the first column of a name, so a later one differs from it.
        if (name.empty()) reason = "unnamed";
        else if (IsReservedColumn(name)) reason = "reserved";
        else if (file.Find(name) != column) reason = "repeated";
        if (reason.empty()) {
            has_columns = true;
            // Asked before the table's own columns are skipped, so formulas without results are
            // refused in those, too.
            if (file.LacksResults(column))
                base::ThrowInvalid(fmt::format("the formulas in column {} have no results", name),
                                   base::OnPages("data_import.no_results").With("column", name));
            if (table.FindColumn(name)) continue;
            if (name.size() > kMaxHeadingBytes)
                base::ThrowInvalid(
                    fmt::format("the heading of column {} is too long: at most {} bytes", column + 1, kMaxHeadingBytes),
                    base::OnPages("data_import.long_heading")
                        .With("column", std::to_string(column + 1))
                        .With("max", std::to_string(kMaxHeadingBytes)));
            found.lacking.push_back({.name = name, .type = NameOf(TypeOfColumn(file, column, notation))});
        } else if (!file.IsEmpty(column)) {
            found.left_out.push_back({name, static_cast<std::int64_t>(column) + 1, std::string(reason)});
        }
    }
    if (!has_columns) base::ThrowInvalid("no valid columns found in file", base::OnPages("data_import.no_columns"));
    return found;
}

std::vector<FileColumn> ColumnsOf(const std::vector<DataTableColumn>& columns, const FileRows& file,
                                  const Notation& notation) {
    std::vector<FileColumn> sources;
    // The result keeps the order of columns, so an index into it is also one into the table's
    // columns, as ImportDataTableRows needs for InsertRows.
    for (const DataTableColumn& column : columns) sources.emplace_back(file, file.Find(column.name), column, notation);
    return sources;
}

// In which way the file writes all that is of this type.
Evidence EvidenceOf(const std::vector<FileColumn>& columns, ColumnType type) {
    Evidence all;
    for (const FileColumn& column : columns)
        if (column.Column().Type() == type) {
            // Both may become true when columns differ. Evidence then gives no way, and the
            // columns that don't tell fall to the notation.
            all.of_first |= column.Found().of_first;
            all.of_second |= column.Found().of_second;
        }
    return all;
}

// Says in which line of the file a cell was refused.
[[noreturn]] void RefuseLine(std::size_t line, std::string_view text, const base::Failure& failure) {
    const base::Reason& why = failure.Why();
    base::Reason reason = why.page == "data_tables.taken"         ? base::OnPages("data_import.taken")
                          : why.page == "data_tables.long_number" ? base::OnPages("data_import.long_number")
                                                                  : base::OnPages("data_import.misfit");
    base::ThrowInternal(fmt::format("line {}: {}", line, failure.what()), std::move(reason)
                                                                              .With("line", std::to_string(line))
                                                                              .With("column", why.values.at("column"))
                                                                              .With("value", text));
}

// A piece of a text, from some characters of a line on.
std::string PieceOf(std::string_view text, std::size_t line, std::size_t begin) {
    constexpr std::size_t kLength = 80;
    // Drops one line in each round. For "ab\ncd" that is min(2, 4) + 1 = 3 bytes, which leaves
    // "cd". Without a further line break find gives npos, and size() - 1 makes it drop all the
    // rest. The test for an empty text keeps that subtraction from wrapping.
    for (; line > 0 && !text.empty(); --line) text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
    text = text.substr(0, text.find('\n'));
    // Counts in characters but cuts in bytes, so that none is split.
    text.remove_prefix(base::FirstCharacters(text, begin).size());
    return std::string(base::Trim(base::FirstCharacters(text, kLength)));
}

// The same pieces of each reading, as few as tell all of them apart.
std::vector<std::string> ExamplesOf(const std::vector<base::Reading>& readings) {
    constexpr std::size_t kBefore = 40;  // characters around the first difference
    std::vector<std::string> examples(readings.size());
    for (std::size_t one = 0; one < readings.size(); ++one)
        for (std::size_t other = one + 1; other < readings.size(); ++other) {
            // Pieces added for an earlier pair may already tell these two apart.
            if (examples[one] != examples[other]) continue;
            const std::string_view text = readings[one].text;
            const auto difference = std::ranges::mismatch(text, readings[other].text).in1 - text.begin();
            const std::string_view same = text.substr(0, static_cast<std::size_t>(difference));
            const auto line = static_cast<std::size_t>(std::ranges::count(same, '\n'));
            std::size_t begin = 0;
            base::ForEachCharacter(same.substr(same.rfind('\n') + 1), [&](std::string_view) { ++begin; });
            // A difference at character 100 makes the piece begin at 60, one at 12 makes it begin
            // at 0. The 80 characters of a piece then reach beyond the difference.
            begin -= std::min(begin, kBefore);
            for (std::size_t at = 0; at < readings.size(); ++at)
                examples[at].append(examples[at].empty() ? "" : "\n").append(PieceOf(readings[at].text, line, begin));
        }
    return examples;
}

}  // namespace

std::optional<ImportQuestion> AskForEncoding(std::string_view csv) {
    const std::vector<base::Reading> readings = base::GuessesFor(csv);
    if (readings.empty()) return std::nullopt;
    const std::vector<std::string> examples = ExamplesOf(readings);
    ImportQuestion question{.member = "encoding"};
    for (std::size_t at = 0; at < readings.size(); ++at)
        question.answers.push_back({readings[at].encoding, examples[at]});
    return question;
}

std::vector<ImportQuestion> AskForNotation(const OpenDataTable& table, const Sheet& sheet, const Notation& notation) {
    if (sheet.Rows() == 0) return {};
    const FileRows file(sheet);
    std::vector<DataTableColumn> columns = table.Columns();
    // The columns that an import would add are included with the types they would get, so that
    // their cells give evidence and raise questions, too. The table itself isn't touched.
    std::ranges::move(Compare(table, file, notation).lacking, std::back_inserter(columns));
    const std::vector<FileColumn> sources = ColumnsOf(columns, file, notation);

    std::vector<ImportQuestion> questions;
    for (const Convention& convention : kConventions) {
        const Evidence evidence = EvidenceOf(sources, convention.type);
        const auto unclear = std::ranges::find_if(sources, [&](const FileColumn& source) {
            return source.Column().Type() == convention.type && source.UnclearRow() && !source.IsToldBy(evidence);
        });
        if (unclear == sources.end() || !convention.WayIn(notation)) continue;
        const std::size_t row = *unclear->UnclearRow();
        ImportQuestion question{.member = std::string(convention.member),
                                .column = unclear->Column().name,
                                .cell = std::string(base::Trim(unclear->Text(row)))};
        // A comma between the cells is hardly one within numbers, too.
        const bool has_points = convention.first == "," && sheet.separator == ',';
        // In a file with commas between its cells, the point is offered first even if the notation
        // says ",".
        const bool likely = !has_points && *convention.WayIn(notation);
        // An unclear cell has a reading in both ways and the two differ, so the answers never mean
        // the same.
        for (const bool way : {likely, !likely})
            question.answers.push_back(
                {std::string(way ? convention.first : convention.second), unclear->Plain(row, way)});
        questions.push_back(std::move(question));
    }
    return questions;
}

LeftOut ImportDataTableRows(OpenDataTable& table, const Sheet& sheet, bool overwrite, const Notation& notation) {
    if (sheet.Rows() == 0) base::ThrowInvalid("empty file", base::OnPages("data_import.empty"));
    table.TakeTurn();
    const FileRows file(sheet);
    Comparison found = Compare(table, file, notation);
    // Has to come before ColumnsOf below, which reads the table's columns again and so includes
    // the new ones.
    if (!found.lacking.empty()) table.AddDataTableColumns(found.lacking);
    LeftOut left_out{.columns = std::move(found.left_out), .lines = file.LinesAbove(), .sheets = sheet.others};

    std::vector<FileColumn> sources = ColumnsOf(table.Columns(), file, notation);
    for (const Convention& convention : kConventions) {
        const Evidence evidence = EvidenceOf(sources, convention.type);
        for (FileColumn& source : sources)
            if (source.Column().Type() == convention.type) source.Follow(evidence);
    }
    // The table may have many others, which get nothing.
    std::vector<std::size_t> columns;
    for (std::size_t at = 0; at < sources.size(); ++at)
        if (sources[at].IsInFile()) columns.push_back(at);
    // Text that stands only in left-out columns doesn't make a row filled, and such a row is
    // skipped.
    const auto is_filled = [&](std::size_t row) {
        return std::ranges::any_of(columns,
                                   [&](std::size_t column) { return !base::Trim(sources[column].Text(row)).empty(); });
    };

    const auto name_line = [&](std::size_t row, const auto& work) {
        try {
            work();
        } catch (const base::Failure& failure) {
            const auto column = failure.Why().values.find("column");
            // A failure that names no column can't be traced to a cell and goes on unchanged.
            if (column == failure.Why().values.end()) throw;
            const auto place = file.Find(column->second);
            RefuseLine(file.Line(row), place ? file.Cell(row, *place) : std::string_view(), failure);
        }
    };

    RowBatch batch(columns.size());
    std::vector<std::size_t> batched;  // their rows in the file
    // Tries all rows at once and, if that fails, one by one, so that the error can name the line.
    // batched[at] is the file's row of batch.Row(at), so both are filled and emptied together.
    // When each row passes alone, the import goes on.
    const auto insert = [&] {
        if (batched.empty()) return;
        try {
            table.InsertRows(columns, batch);
        } catch (const base::Failure&) {
            // Which of them was it?
            for (std::size_t at = 0; at < batched.size(); ++at)
                name_line(batched[at], [&] { table.InsertRow(columns, batch.Row(at)); });
        }
        batch.Clear();
        batched.clear();
    };

    // Turned off at the first filled row, so the table is cleared once and before anything is
    // inserted.
    bool clears = overwrite;
    std::vector<storage::Bound> cells(columns.size());
    for (std::size_t row = file.FirstRow(); row < file.EndRow(); ++row) {
        if (!is_filled(row)) continue;
        // A file without rows leaves the table as it is.
        if (std::exchange(clears, false)) table.ClearDataTableRows();
        // Each FileColumn keeps the text of its latest cell, so the cells of one row hold together
        // until the next row is read. They have to be in the batch by then.
        name_line(row, [&] {
            for (std::size_t at = 0; at < columns.size(); ++at) cells[at] = sources[columns[at]].Cell(row);
        });
        batch.Add(cells);
        batched.push_back(row);
        if (batch.IsFull()) insert();
    }
    insert();
    // LosesZeros is settled only after Cell has seen all rows.
    for (const FileColumn& source : sources)
        if (source.LosesZeros()) left_out.zeros.push_back(source.Column().name);
    return left_out;
}

}  // namespace workspace
