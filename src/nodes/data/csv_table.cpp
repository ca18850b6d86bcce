/*
 * Turns JSON into CSV text and reads the column names of an existing CSV file. The parser calls
 * Reader for each piece of the text, and Reader files each plain value under a numbered place in a
 * tree of names and indexes. FromJson then walks that tree level by level, makes columns of the
 * places that hold values, and renumbers the cells to match. File and RowsFor both write through
 * AppendRows, which spreads the sparse rows over full lines. The names from ReadCsvHeader can go
 * to RowsFor, so that new rows follow the file's order.
 */
#include "nodes/data/csv_table.h"

#include <boost/json/basic_parser_impl.hpp>

#include <algorithm>
#include <map>
#include <numeric>

#include "base/error.h"
#include "base/reason.h"

namespace nodes {
namespace {

// Rows without common members make a table with the square of their number of cells.
constexpr std::size_t kMaxCells = 10'000'000;

[[noreturn]] void RefuseContent(std::string message) {
    base::ThrowInvalid(std::move(message), base::Because("no_records").At("content"));
}

// One limit serves two measures: the cells of a table to be written, and in FromJson the bytes of
// all names together.
void RequireRoom(std::size_t cells) {
    if (cells > kMaxCells)
        base::ThrowInvalid("the table has more than 10 million cells", base::Because("large_table").At("content"));
}

// Collects the cells while the text is read: a list of a million rows never lies in memory as values. Numbers keep the
// digits that they were written with.
class Reader {
public:
    // The parser takes these four limits from its handler. The largest size_t lifts them, so that
    // one long string is no failure.
    static constexpr std::size_t max_object_size = std::size_t(-1);
    static constexpr std::size_t max_array_size = std::size_t(-1);
    static constexpr std::size_t max_key_size = std::size_t(-1);
    static constexpr std::size_t max_string_size = std::size_t(-1);
    using Failure = boost::system::error_code;
    using View = boost::json::string_view;

    // A node of the tree, known by its index in `places`. It can be a column and have others below
    // it, as "a" in [{"a": 1}, {"a": {"b": 2}}].
    struct Place {
        bool isColumn = false;
        std::map<std::string, int> below = {};  // by a member's name, or an index
    };
    enum class Rows {
        Elements,  // each element of the list is one
        Whole,     // all is one
    };

    explicit Reader(Rows kind) : kind_(kind) {}

    // Place 0 is there from the start and stands for the row itself.
    std::vector<Place> places{1};
    // A row has only the cells that its JSON names, each with its place. FromJson later turns the
    // places into column numbers.
    std::vector<std::vector<std::pair<int, std::string>>> rows;
    bool isList = false;
    bool holdsOthers = false;  // the list has an element that is no object

    bool on_document_begin(Failure&) { return true; }
    bool on_document_end(Failure&) { return true; }
    bool on_object_begin(Failure&) { return Enter(false); }
    bool on_object_end(std::size_t, Failure&) { return Leave(); }
    bool on_array_begin(Failure&) { return Enter(true); }
    bool on_array_end(std::size_t, Failure&) { return Leave(); }
    bool on_key_part(View part, std::size_t, Failure&) { return text_.append(part), true; }
    // Brings the last part of a name. It waits in the level until Next takes it for the value that
    // follows.
    bool on_key(View part, std::size_t, Failure&) {
        text_.append(part);
        levels_.back().key = std::exchange(text_, {});
        return true;
    }
    bool on_string_part(View part, std::size_t, Failure&) { return text_.append(part), true; }
    bool on_string(View part, std::size_t, Failure&) { return Add(part); }
    bool on_number_part(View part, Failure&) { return text_.append(part), true; }
    // The parsed number is ignored in favour of its text, so 1.50 stays 1.50 and 23 digits lose
    // none.
    bool on_int64(std::int64_t, View part, Failure&) { return Add(part); }
    bool on_uint64(std::uint64_t, View part, Failure&) { return Add(part); }
    bool on_double(double, View part, Failure&) { return Add(part); }
    bool on_bool(bool value, Failure&) { return Add(value ? "true" : "false"); }
    bool on_null(Failure&) { return Add(""); }
    bool on_comment_part(View, Failure&) { return true; }
    bool on_comment(View, Failure&) { return true; }

private:
    struct Level {
        int place = 0;
        bool isList = false;
        std::size_t count = 0;  // of a list's elements so far
        std::string key;        // of an object's member
    };

    // Whether the value about to begin is a row of its own. It looks at the open levels, so Enter
    // must ask before it adds one.
    bool IsElement() const { return kind_ == Rows::Elements && levels_.size() == 1 && levels_[0].isList; }

    // Where the next value belongs.
    int Next() {
        if (levels_.empty() || IsElement()) return 0;
        Level& level = levels_.back();
        // Counts the element or uses up the name, so Next may run only once for a value.
        const std::string step = level.isList ? std::to_string(level.count++) : std::move(level.key);
        const auto found = places[static_cast<std::size_t>(level.place)].below.find(step);
        if (found != places[static_cast<std::size_t>(level.place)].below.end()) return found->second;
        const int added = static_cast<int>(places.size());
        // Growing may move all places, so the parent is looked up by its number again afterwards.
        places.emplace_back();
        places[static_cast<std::size_t>(level.place)].below.emplace(step, added);
        return added;
    }

    bool Enter(bool list) {
        if (levels_.empty()) isList = list;
        if (IsElement() && list) holdsOthers = true;
        // At the top, a row begins for an object, or for anything when all is one row. Below, one
        // begins for each element of the outer list.
        if (levels_.empty() ? kind_ == Rows::Whole || !list : IsElement()) rows.emplace_back();
        const int place = Next();
        levels_.push_back({.place = place, .isList = list});
        return true;
    }

    bool Leave() {
        levels_.pop_back();
        return true;
    }

    bool Add(View rest) {
        text_.append(rest);
        std::string text = std::exchange(text_, {});
        if (levels_.empty()) RefuseContent("Unsupported JSON structure.");
        // No row may have begun yet, as in [1], so there is nowhere to put the cell. The mark
        // makes FromJson read the text again as a single row.
        if (IsElement()) {
            holdsOthers = true;
            return true;
        }
        const int place = Next();
        // Only plain values, null among them, make a column. An empty object or list leaves none.
        places[static_cast<std::size_t>(place)].isColumn = true;
        rows.back().emplace_back(place, std::move(text));
        return true;
    }

    Rows kind_;
    std::vector<Level> levels_;
    std::string text_;
};

Reader Read(std::string_view text, Reader::Rows rows) {
    constexpr std::size_t kMaxDepth = 500;
    boost::json::basic_parser<Reader> parser({.max_depth = kMaxDepth}, rows);
    boost::system::error_code failure;
    // The false says that no more text follows, so a text that breaks off, such as "[1", is a
    // failure. The parser stops after the first complete value, which the size below reveals.
    const std::size_t size = parser.write_some(false, text.data(), text.size(), failure);
    if (failure) RefuseContent("the content is no JSON: " + failure.message());
    if (size < text.size()) RefuseContent("the content is no JSON: more follows after its end");
    return std::move(parser.handler());
}

// Quotes a cell that starts with a space or holds a comma, a quote or a line break, and doubles
// the quotes in it: x"y becomes "x""y".
void AppendCell(std::string& line, std::string_view text) {
    if (!text.starts_with(' ') && text.find_first_of(",\"\r\n") == text.npos) {
        line += text;
        return;
    }
    line += '"';
    for (const char c : text) line.append(c == '"' ? 2 : 1, c);
    line += '"';
}

void AppendLine(std::string& file, const std::vector<std::string_view>& cells) {
    // Readers skip an empty line.
    if (cells.size() == 1 && cells[0].empty()) file += "\"\"";
    for (std::size_t at = 0; at < cells.size(); ++at) {
        if (at > 0) file += ',';
        AppendCell(file, cells[at]);
    }
    file += '\n';
}

}  // namespace

CsvTable CsvTable::FromJson(std::string_view text) {
    Reader read = Read(text, Reader::Rows::Elements);
    if (read.isList && read.holdsOthers) read = Read(text, Reader::Rows::Whole);

    CsvTable table;
    std::vector<int> column_of(read.places.size());
    std::size_t size = 0;  // of all names
    std::vector<std::pair<int, std::string>> level(1);
    // Level by level, so {"b": {"c": 1}, "d": 2} gives d before b/c. Within a parent, the map's
    // order sorts the steps as text. The flag, not an empty way, marks the top, since a member's
    // name may be empty.
    for (bool is_top = true; !level.empty(); is_top = false) {
        std::vector<std::pair<int, std::string>> next;
        for (const auto& [above, way] : level)
            for (const auto& [step, place] : read.places[static_cast<std::size_t>(above)].below) {
                next.emplace_back(place, is_top ? step : way + "/" + step);
                RequireRoom(size += next.back().second.size());
                // The place stays in `next` all the same, as columns may lie below it.
                if (!read.places[static_cast<std::size_t>(place)].isColumn) continue;
                column_of[static_cast<std::size_t>(place)] = static_cast<int>(table.columns_.size());
                table.columns_.push_back(next.back().second);
            }
        level = std::move(next);
    }
    // Rows of empty objects go too; each would otherwise become an empty line.
    if (table.columns_.empty()) return table;
    for (auto& row : read.rows)
        for (auto& [place, cell] : row) place = column_of[static_cast<std::size_t>(place)];
    table.rows_ = std::move(read.rows);
    return table;
}

std::string CsvTable::File() const {
    std::string file(kByteOrderMark);
    AppendLine(file, {columns_.begin(), columns_.end()});
    AppendRows(file, columns_);
    return file;
}

std::string CsvTable::RowsFor(const std::vector<std::string>& columns) const {
    std::string lines;
    AppendRows(lines, columns);
    return lines;
}

void CsvTable::AppendRows(std::string& file, const std::vector<std::string>& columns) const {
    RequireRoom(rows_.size() * columns.size());
    // From a name to its positions in the file. Equal names keep their order, and lower_bound
    // finds the first one left.
    std::multimap<std::string_view, std::size_t> places;
    for (std::size_t at = 0; at < columns.size(); ++at) places.emplace(columns[at], at);
    std::vector<std::size_t> position;
    for (const std::string& name : columns_) {
        const auto found = places.lower_bound(name);
        if (found == places.end() || found->first != name)
            base::ThrowInvalid("the file has no column \"" + name + "\"",
                               base::Because("no_column").At("content").With("value", name));
        position.push_back(found->second);
        // Two columns may have one name, as those of {"a/b": 1, "a": {"b": 2}}.
        places.erase(found);
    }
    // One line serves all rows. Clearing just the cells that a row has filled keeps its values out
    // of the next row, and columns unknown to this table stay empty.
    std::vector<std::string_view> cells(columns.size());
    for (const auto& row : rows_) {
        for (const auto& [column, text] : row) cells[position[static_cast<std::size_t>(column)]] = text;
        AppendLine(file, cells);
        for (const auto& [column, text] : row) cells[position[static_cast<std::size_t>(column)]] = {};
    }
}

std::vector<std::string> ReadCsvHeader(std::string_view start) {
    if (start.starts_with(CsvTable::kByteOrderMark)) start.remove_prefix(CsvTable::kByteOrderMark.size());
    // Readers skip empty lines.
    start.remove_prefix(std::min(start.find_first_not_of("\r\n"), start.size()));
    if (start.empty()) return {};
    std::vector<std::string> names(1);
    bool quoted = false;
    for (std::size_t at = 0; at < start.size(); ++at) {
        const char c = start[at];
        // Within quotes, two quotes are one character of the name: "a,""" reads as a," with its
        // comma kept.
        if (quoted && c == '"' && at + 1 < start.size() && start[at + 1] == '"') names.back() += start[++at];
        else if (c == '"') quoted = !quoted;
        else if (!quoted && c == ',') names.emplace_back();
        else if (!quoted && (c == '\n' || c == '\r')) break;
        else names.back() += c;
    }
    return names;
}

}  // namespace nodes
