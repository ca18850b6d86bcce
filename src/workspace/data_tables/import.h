#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "workspace/data_tables/notation.h"

namespace workspace {

class OpenDataTable;
class Sheet;

// A column of a file that an import didn't take, though it holds something.
struct LeftOutColumn {
    std::string name;         // in the file; "": it has none
    std::int64_t number = 0;  // in the file, from 1
    std::string reason;       // "reserved": every table has such a column of its own; "unnamed"; "repeated"
};
BOOST_DESCRIBE_STRUCT(LeftOutColumn, (), (name, number, reason))

// What an import didn't take from a file.
struct LeftOut {
    std::vector<LeftOutColumn> columns;
    std::vector<std::int64_t> lines;  // the numbers of those above the heading, such as a title
    std::vector<std::string> sheets;  // the names of a workbook's other sheets that hold something
    std::vector<std::string> zeros;   // columns of numbers in which values such as "00501" have lost their zeros
};

// What an import must know of a file, if its letters, numbers or dates can be read in several ways.
struct ImportQuestion {
    struct Answer {
        std::string value;    // for the request's member
        std::string meaning;  // what the example then stands for, in the form that tables take
    };
    std::string member;  // of the request: "encoding", "decimal" or "dates"
    std::string column;  // these two are the example, for an encoding ""
    std::string cell;
    std::vector<Answer> answers;
};
BOOST_DESCRIBE_STRUCT(ImportQuestion::Answer, (), (value, meaning))
BOOST_DESCRIBE_STRUCT(ImportQuestion, (), (member, column, cell, answers))

// The likeliest answer is the first.
std::optional<ImportQuestion> AskForEncoding(std::string_view csv);
std::vector<ImportQuestion> AskForNotation(const OpenDataTable& table, const Sheet& sheet, const Notation& notation);

// Adds the rows of a file to a table, or puts them in the place of its rows. The file's heading names the columns;
// those that the table lacks are added, with types that all their cells fit. Throws Error for a cell that doesn't fit
// the column that the table has, or that must be unique and isn't.
LeftOut ImportDataTableRows(OpenDataTable& table, const Sheet& sheet, bool overwrite, const Notation& notation = {});

}  // namespace workspace
