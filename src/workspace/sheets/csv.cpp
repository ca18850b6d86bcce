/*
 * Turns the bytes of a CSV file into a Sheet in one pass. ReadCsv decodes them, then CsvReader
 * settles on a separator and reads row after row, shortening its view of what is left and counting
 * lines so that a refusal can name one. Only stored content is read strictly: a quote within a
 * plain cell is refused, and the lengths of rows are compared once all are there, since the
 * heading is found by looking at the rows below it.
 */
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <vector>

#include "base/error.h"
#include "base/reason.h"
#include "base/text/encoding.h"
#include "base/text/values.h"
#include "workspace/sheets/sheet.h"

namespace workspace {
namespace {

// Spreadsheet programs put semicolons between the cells where numbers have a decimal comma, and tabs into what they
// call a text file. Two lines that follow each other have as many separators; titles and texts may hold others.
char SeparatorOf(std::string_view content) {
    constexpr std::string_view kSeparators = "\t;,";  // the less likely one in a text is first
    constexpr std::size_t kMaxBytes = 64 << 10;
    using Counts = std::array<int, kSeparators.size()>;
    std::vector<Counts> lines(1);
    bool is_quoted = false;
    for (const char character : content.substr(0, kMaxBytes)) {
        if (character == '"') is_quoted = !is_quoted;
        // A line break within quotes begins no new line here. A doubled quote switches the state
        // twice, which changes nothing.
        if (is_quoted) continue;
        if (const auto sign = kSeparators.find(character); sign != kSeparators.npos) ++lines.back()[sign];
        if (character == '\n') lines.emplace_back();
    }
    // The first of equals is taken, so a tie goes to the tab, then to the semicolon.
    const auto most = [&](const Counts& counts) { return std::ranges::max_element(counts) - counts.begin(); };
    // With a;b above 1,5;"c;d" both lines have one semicolon outside quotes, but 0 and 1 commas,
    // so the semicolon wins.
    for (std::size_t at = 0; at + 1 < lines.size(); ++at) {
        Counts both{};
        for (std::size_t sign = 0; sign < both.size(); ++sign)
            if (lines[at][sign] == lines[at + 1][sign]) both[sign] = lines[at][sign];
        if (const auto sign = most(both); both[sign] > 0) return kSeparators[sign];
    }
    // No two neighbours agree, as in a file of one line, so the first line decides alone.
    const auto sign = most(lines[0]);
    return lines[0][sign] > 0 ? kSeparators[sign] : ',';
}

class CsvReader {
public:
    CsvReader(std::string_view content, bool is_strict)
        : is_strict_(is_strict), rest_(content), sheet_(content.size()) {
        // Spreadsheet programs let a line of its own name the separator.
        constexpr std::string_view kNamed = "sep=";
        // The line break must follow a single character: "sep=;" has it at index 5, while "sep=ab"
        // is ordinary content.
        const bool names_it = base::SameIgnoringCase(content.substr(0, kNamed.size()), kNamed) &&
                              content.find_first_of("\r\n") == kNamed.size() + 1;
        separator_ = names_it ? content[kNamed.size()] : SeparatorOf(content);
        sheet_.separator = separator_;
        if (!names_it) return;
        rest_.remove_prefix(kNamed.size() + 1);
        SkipLineBreak();
    }

    Sheet Read() {
        while (!rest_.empty()) ReadRow();
        // Without strictness the heading lies past the last row, so the loop checks nothing. Rows
        // above a heading, such as a title, may have another length.
        const std::size_t heading = is_strict_ ? HeadingRow(sheet_) : sheet_.Rows();
        for (std::size_t row = heading; row < sheet_.Rows(); ++row) CheckLength(row, sheet_.Cells(heading));
        return std::move(sheet_);
    }

private:
    void ReadRow() {
        // Kept because a quoted cell may hold line breaks, and people look for the row where it
        // begins.
        const std::size_t first_line = line_;
        // An empty line is no row.
        if (SkipLineBreak()) return;
        // A cell follows each separator, so "c," gives two, of which the last is empty.
        do {
            if (Skip('"')) ReadQuoted();
            else ReadPlain();
        } while (Skip(separator_));
        // ReadPlain stops only at a separator, a line break or the end, so other text can be left
        // only behind a quoted cell.
        if (!rest_.empty() && !SkipLineBreak()) Refuse(line_, "text follows a closing quote");
        sheet_.EndRow(first_line);
    }

    void CheckLength(std::size_t row, std::size_t columns) const {
        const std::size_t cells = sheet_.Cells(row);
        if (cells != columns)
            Refuse(sheet_.Line(row), fmt::format("it has {} cells, the first row has {}", cells, columns),
                   base::OnPages("data_import.ragged")
                       .With("cells", std::to_string(cells))
                       .With("columns", std::to_string(columns)));
    }

    void ReadPlain() {
        std::size_t end = 0;
        while (end < rest_.size() && !EndsPlain(rest_[end])) ++end;
        if (is_strict_ && rest_.substr(end).starts_with('"'))
            Refuse(line_, "a quote stands within a cell that has none around it");
        sheet_.AddCell(rest_.substr(0, end));
        rest_.remove_prefix(end);
    }

    bool EndsPlain(char character) const {
        return character == separator_ || character == '\n' || character == '\r' || (character == '"' && is_strict_);
    }

    void ReadQuoted() {
        // The cell is put together from pieces: "c,""d""" adds c and its comma, then a quote, d
        // and a quote.
        sheet_.AddCell({});
        const std::size_t first_line = line_;
        do {
            const std::size_t end = rest_.find('"');
            if (end == rest_.npos) Refuse(first_line, "a quote is never closed");
            const std::string_view text = rest_.substr(0, end);
            line_ += std::ranges::count(text, '\n');
            sheet_.ExtendCell(text);
            rest_.remove_prefix(end + 1);
            // Two quotes stand for one.
            if (!rest_.starts_with('"')) return;
            sheet_.ExtendCell("\"");
        } while (Skip('"'));
    }

    bool Skip(char character) {
        if (!rest_.starts_with(character)) return false;
        rest_.remove_prefix(1);
        return true;
    }

    bool SkipLineBreak() {
        const bool returns = Skip('\r');
        // Skip has to come first in this condition. The other way round, "\r\n" would leave its
        // "\n" behind and count as two lines.
        if (!Skip('\n') && !returns) return false;
        ++line_;
        return true;
    }

    [[noreturn]] static void Refuse(std::size_t line, std::string_view why,
                                    base::Reason reason = base::OnPages("data_import.quotes")) {
        base::ThrowInternal(fmt::format("the CSV file can't be read: line {}: {}", line, why),
                            std::move(reason).With("line", std::to_string(line)));
    }

    const bool is_strict_;
    char separator_ = ',';
    std::string_view rest_;
    // The line at which `rest_` begins, from 1. Whatever takes a line break off `rest_` must raise
    // it.
    std::size_t line_ = 1;
    Sheet sheet_;
};

}  // namespace

Sheet ReadCsv(std::string_view content, Content wanted) {
    const std::string text = base::DecodeText(content);
    // Looks after decoding, since UTF-16 has zero bytes in ordinary text.
    if (text.find('\0') != text.npos)
        base::ThrowInternal("the CSV file can't be read: it holds no text", base::OnPages("data_import.encoding"));
    // The reader keeps only a view, so `text` has to live until Read returns.
    return CsvReader(text, wanted == Content::Stored).Read();
}

}  // namespace workspace
