/*
 * Reads the text of a CSV file into a Sheet, or throws with the line at which it fails. ReadCsv()
 * checks the encoding, then a CsvReader takes row after row off the front of the text, each cell
 * either plain or quoted. The separator is chosen once, from the first line, and every row must
 * have as many cells as the first.
 */
#include <fmt/format.h>

#include "base/error.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "workspace/data_tables/sheet.h"

namespace workspace {
namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// Where numbers have a decimal comma, spreadsheet programs put semicolons between the cells.
char SeparatorOf(std::string_view content) {
    // Only the first line counts, and a comma in it wins: "name;price" is split at semicolons,
    // "name;price,net" at commas.
    const std::string_view names = content.substr(0, content.find_first_of("\r\n"));
    return names.find(',') == names.npos && names.find(';') != names.npos ? ';' : ',';
}

// `rest_` is what hasn't been read yet; the methods shorten it from the front. It is only a view,
// so the content must outlive the reader.
class CsvReader {
public:
    explicit CsvReader(std::string_view content)
        : separator_(SeparatorOf(content)), rest_(content), sheet_(content.size()) {}

    // Moves the sheet out, so a reader serves for one call.
    Sheet Read() {
        while (!rest_.empty()) ReadRow();
        return std::move(sheet_);
    }

private:
    void ReadRow() {
        // Quoted cells may contain line breaks and move `line_` on; a row of the wrong length is
        // reported where it begins.
        const std::size_t first_line = line_;
        // An empty line is no row.
        if (SkipLineBreak()) return;
        // A separator always announces another cell, even an empty one: "a,b," has three.
        do {
            if (Skip('"')) ReadQuoted();
            else ReadPlain();
        } while (Skip(separator_));
        // A plain cell ends at a separator, a line break or the end, so only a quoted one can
        // leave text behind, as in "a"b.
        if (!rest_.empty() && !SkipLineBreak()) Refuse(line_, "text follows a closing quote");
        sheet_.EndRow();
        const std::size_t cells = sheet_.Cells(sheet_.Rows() - 1);
        if (cells != sheet_.Cells(0))
            Refuse(first_line, fmt::format("it has {} cells, the first row has {}", cells, sheet_.Cells(0)),
                   base::OnPages("data_import.ragged")
                       .With("cells", std::to_string(cells))
                       .With("columns", std::to_string(sheet_.Cells(0))));
    }

    void ReadPlain() {
        std::size_t end = 0;
        while (end < rest_.size() && !EndsPlain(rest_[end])) ++end;
        if (rest_.substr(end).starts_with('"')) Refuse(line_, "a quote stands within a cell that has none around it");
        sheet_.AddCell(rest_.substr(0, end));
        rest_.remove_prefix(end);
    }

    bool EndsPlain(char character) const {
        return character == separator_ || character == '\n' || character == '\r' || character == '"';
    }

    void ReadQuoted() {
        // The cell starts empty and grows piece by piece: "a""b" adds a, then one quote, then b.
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

    // Takes "\r\n", "\n" or a lone "\r" as one break.
    bool SkipLineBreak() {
        const bool returns = Skip('\r');
        if (!Skip('\n') && !returns) return false;
        ++line_;
        return true;
    }

    // Never returns, which ReadQuoted() needs: it goes on to use the position of a quote that must
    // have been found.
    [[noreturn]] static void Refuse(std::size_t line, std::string_view why,
                                    base::Reason reason = base::OnPages("data_import.quotes")) {
        base::ThrowInternal(fmt::format("the CSV file can't be read: line {}: {}", line, why),
                            std::move(reason).With("line", std::to_string(line)));
    }

    const char separator_;
    std::string_view rest_;
    std::size_t line_ = 1;
    Sheet sheet_;
};

}  // namespace

Sheet ReadCsv(std::string_view content) {
    // Spreadsheet programs begin their files with it.
    if (content.starts_with(kByteOrderMark)) content.remove_prefix(kByteOrderMark.size());
    // A zero byte is valid UTF-8, so it needs a check of its own; UTF-16 files are typically full
    // of them.
    if (content.find('\0') != content.npos || !base::IsUtf8(content))
        base::ThrowInternal("the CSV file can't be read: it isn't in UTF-8", base::OnPages("data_import.encoding"));
    // Empty content gives a sheet without rows, not an error.
    return CsvReader(content).Read();
}

}  // namespace workspace
