/*
 * Turns the bytes of an XLSX archive into sheets of cells. The workbook part is found through the
 * archive's relationship files, and it gives the sheet names and the date system. Shared texts and
 * styles come next, and must be in place before a sheet is read, since its cells refer to both by
 * number. A sheet is then streamed from XML events to cells, with gaps between columns filled and
 * numbers written by their format. The content asked for decides whether hidden sheets and columns
 * are left out, and whether struck text is kept, dropped or marked.
 */
#include <fmt/format.h>

#include <charconv>
#include <map>
#include <span>

#include "engine/number.h"
#include "workspace/sheets/number_format.h"
#include "workspace/sheets/sheet.h"
#include "workspace/sheets/workbook_failure.h"
#include "workspace/sheets/xml_stream.h"

namespace workspace {
namespace {

[[noreturn]] void RefuseDamaged() { RefuseWorkbook("the file is damaged"); }

// The "C" of "C12" is 2.
std::size_t ColumnOf(std::string_view reference) {
    std::size_t column = 0;
    for (const char letter : reference) {
        // The digits of the row end the loop: "AB7" gives 1 * 26 + 2 = 28, so column 27. The limit
        // keeps a long run of letters from growing the number without end; the result can still
        // lie beyond it.
        if (letter < 'A' || letter > 'Z' || column > Sheet::kMaxColumns) break;
        column = column * 26 + static_cast<std::size_t>(letter - 'A' + 1);
    }
    if (column == 0) RefuseDamaged();
    return column - 1;
}

// Workbooks write a carriage return as "_x000D_", and the underscore of such a text as "_x005F_".
std::string WithoutEscapes(std::string_view text) {
    constexpr std::string_view kBegin = "_x00";
    constexpr std::size_t kLength = 7;
    std::string plain;
    // An escape is 7 characters, with its two hex digits at 4 and 5. What was replaced is never
    // searched again, so "_x005F_x000D_" becomes the literal text "_x000D_" and not a carriage
    // return.
    for (auto at = text.find(kBegin); at != text.npos; at = text.find(kBegin)) {
        plain += text.substr(0, at);
        text.remove_prefix(at);
        int code = 0;
        const char* const end = text.data() + std::min(kLength - 1, text.size());
        const auto read = std::from_chars(text.data() + kBegin.size(), end, code, 16);
        // Codes below 0x80 are a single byte in UTF-8, so the cast can't make broken text. Zero
        // and a "-" that from_chars accepts are ruled out by `code > 0`.
        const bool is_escape =
            text.size() >= kLength && text[kLength - 1] == '_' && read.ptr == end && code > 0 && code < 0x80;
        // If it is no escape, just the underscore is passed over, as a real escape may begin
        // within the next few characters.
        plain += is_escape ? static_cast<char>(code) : text[0];
        text.remove_prefix(is_escape ? kLength : 1);
    }
    return plain.append(text);
}

// An absent attribute reads as an empty text, and so as false.
bool IsTrue(std::string_view attribute) { return attribute == "1" || attribute == "true"; }

// Meant for one call of ReadAll or ReadFirst: Open adds to `texts_` and `styles_` without clearing
// them, and a second call would append everything again.
class Workbook {
public:
    Workbook(std::string_view content, std::size_t max_unpacked, Content wanted = Content::Stored)
        : archive_(content, max_unpacked),
          only_shown_(wanted == Content::Shown),
          marks_struck_(wanted == Content::Marked) {}

    std::vector<NamedSheet> ReadAll() {
        std::vector<NamedSheet> sheets;
        for (const SheetName& name : Open())
            if (!only_shown_ || !name.isHidden) sheets.push_back({name.name, ReadSheet(PartOf(name))});
        return sheets;
    }

    // Takes the sheet that is listed first, even a hidden one. The others are only probed, to name
    // those with something in them.
    Sheet ReadFirst() {
        const std::vector<SheetName> names = Open();
        Sheet first = ReadSheet(PartOf(names[0]));
        for (const SheetName& other : std::span(names).subspan(1))
            if (IsFilled(other)) first.others.push_back(other.name);
        return first;
    }

private:
    struct SheetName {
        std::string relation;
        std::string name;
        bool isHidden = false;
    };

    // Reads what all sheets share. Gives their names, at least one.
    std::vector<SheetName> Open() {
        workbook_ = PartOf("", "officeDocument").value_or("xl/workbook.xml");
        std::vector<SheetName> names = ReadWorkbook(workbook_);
        // Both parts may be absent. Without styles, cells get the default Format; without texts, a
        // cell that refers to one is refused.
        if (const auto texts = PartOf(workbook_, "sharedStrings")) ReadTexts(*texts);
        if (const auto styles = PartOf(workbook_, "styles")) ReadStyles(*styles);
        return names;
    }

    // Also true of a sheet that can't be read.
    bool IsFilled(const SheetName& sheet) try {
        XmlStream xml(archive_.Open(PartOf(sheet)));
        while (xml.Next())
            if (xml.Begins("v") || xml.Begins("is")) return true;
        return false;
    } catch (const base::Error&) {
        return true;
    }

    // The parts of a workbook name each other in files beside them. `part` is "" for the workbook as a whole.
    template <class Test>
    std::optional<std::string> Related(const std::string& part, Test&& test) {
        // For "xl/workbook.xml" the list is "xl/_rels/workbook.xml.rels", and for "" it is
        // "_rels/.rels". A target "worksheets/sheet1.xml" becomes "xl/worksheets/sheet1.xml",
        // while one with a leading slash counts from the root of the archive, where names have no
        // such slash.
        const std::size_t slash = part.rfind('/');
        const std::string folder = slash == part.npos ? "" : part.substr(0, slash + 1);
        const std::string list = folder + "_rels/" + part.substr(folder.size()) + ".rels";
        if (!archive_.Has(list)) return std::nullopt;
        XmlStream xml(archive_.Open(list));
        while (xml.Next()) {
            if (!xml.Begins("Relationship") || !test(xml)) continue;
            const std::string target = xml.Attribute("Target");
            return target.starts_with('/') ? target.substr(1) : folder + target;
        }
        return std::nullopt;
    }
    // Only the last segment of the type is compared, because strict and transitional workbooks
    // differ in what comes before it.
    std::optional<std::string> PartOf(const std::string& part, std::string_view kind) {
        return Related(part,
                       [&](const XmlStream& xml) { return xml.Attribute("Type").ends_with("/" + std::string(kind)); });
    }
    std::string PartOf(const SheetName& sheet) {
        const auto part =
            Related(workbook_, [&](const XmlStream& xml) { return xml.Attribute("Id") == sheet.relation; });
        if (!part) RefuseDamaged();
        return *part;
    }

    std::vector<SheetName> ReadWorkbook(const std::string& part) {
        std::vector<SheetName> sheets;
        XmlStream xml(archive_.Open(part));
        while (xml.Next()) {
            // Extensions have elements of the same name, without this attribute.
            if (xml.Begins("workbookPr")) {
                const std::string from_1904 = xml.Attribute("date1904");
                if (!from_1904.empty()) counts_from_1904_ = IsTrue(from_1904);
            }
            if (!xml.Begins("sheet")) continue;
            const std::string state = xml.Attribute("state");
            // Attributes are matched without their prefix, so "id" finds "r:id", the key into the
            // relationships, and not "sheetId".
            sheets.push_back({xml.Attribute("id"), xml.Attribute("name"), state == "hidden" || state == "veryHidden"});
        }
        if (sheets.empty()) base::ThrowInvalid("no sheets found", base::OnPages("data_import.empty"));
        return sheets;
    }

    void ReadTexts(const std::string& part) {
        XmlStream xml(archive_.Open(part));
        while (xml.Next())
            if (xml.Begins("si")) {
                // Even an empty text gets its entry, because cells refer to texts by position;
                // skipping one would shift all that follow.
                texts_.Add({});
                ReadText(xml, "si", [this](std::string_view text) { texts_.Extend(text); });
            }
    }

    // A text may consist of several runs, and have a phonetic one beside it.
    template <class Take>
    void ReadText(XmlStream& xml, std::string_view element, Take&& take) const {
        // These follow the elements as they open and close. A strike holds until the next run
        // begins: a struck run "old" followed by a plain run "new" gives "old" as struck and "new"
        // as not.
        bool is_text = false;
        bool is_phonetic = false;
        bool is_struck = false;
        while (xml.Next() && !xml.Ends(element)) {
            if (xml.Begins("t") || xml.Ends("t")) is_text = xml.Begins("t");
            else if (xml.Begins("rPh") || xml.Ends("rPh")) is_phonetic = xml.Begins("rPh");
            else if (xml.Begins("r")) is_struck = false;
            else if (xml.Begins("strike")) is_struck = IsStruck(xml);
            else if (is_text && !is_phonetic) take(Written(WithoutEscapes(xml.Text()), is_struck));
        }
    }

    // Whether what a font says of striking out counts here.
    bool IsStruck(const XmlStream& strike) const {
        // The element alone, without a value, already means struck. For stored content the answer
        // is always no, so struck text passes unchanged there.
        const std::string value = strike.Attribute("val");
        return (only_shown_ || marks_struck_) && (value.empty() || IsTrue(value));
    }
    // Struck text is put between two marks if marks are wanted, and otherwise becomes empty. An
    // empty text gets no marks, so an empty cell stays empty.
    std::string Written(std::string_view text, bool is_struck) const {
        if (!is_struck) return std::string(text);
        return marks_struck_ && !text.empty() ? fmt::format("{0}{1}{0}", kStruck, text) : std::string();
    }

    void ReadStyles(const std::string& part) {
        XmlStream xml(archive_.Open(part));
        // One pass is enough, as number formats and fonts stand before the styles of cells that
        // refer to them.
        std::map<std::int64_t, Format> own;
        std::vector<bool> struck;  // of the fonts
        // Elements named "font" and "xf" occur in other lists of this part too. Counting those
        // would shift the numbers by which fonts and cell styles are found.
        bool of_fonts = false;
        bool of_cells = false;
        while (xml.Next()) {
            if (xml.Begins("fonts") || xml.Ends("fonts")) of_fonts = xml.Begins("fonts");
            if (of_fonts && xml.Begins("font")) struck.push_back(false);
            if (of_fonts && !struck.empty() && xml.Begins("strike")) struck.back() = IsStruck(xml);
            if (xml.Begins("cellXfs") || xml.Ends("cellXfs")) of_cells = xml.Begins("cellXfs");
            const std::int64_t id =
                xml.Begins("numFmt") || xml.Begins("xf") ? engine::ToInteger(xml.Attribute("numFmtId")).value_or(0) : 0;
            if (xml.Begins("numFmt")) {
                const std::string code = xml.Attribute("formatCode");
                own[id] = {KindOfFormat(code), MinDigitsOf(code)};
            }
            if (!of_cells || !xml.Begins("xf")) continue;
            // A format the workbook declares itself wins over the built-in meaning of its number.
            styles_.push_back(own.contains(id) ? own[id] : Format{KindOfFormat(id)});
            const std::int64_t font = engine::ToInteger(xml.Attribute("fontId")).value_or(-1);
            styles_.back().is_struck = font >= 0 && font < std::ssize(struck) && struck[static_cast<std::size_t>(font)];
        }
    }

    Sheet ReadSheet(const std::string& part) {
        XmlStream xml(archive_.Open(part));
        Sheet sheet;
        // Filled before the first cell is met, since a sheet lists its columns ahead of its rows.
        std::vector<bool> hidden(Sheet::kMaxColumns);
        std::size_t line = 0;
        std::size_t next = 0;  // column of the row
        const auto is_hidden = [&](std::size_t column) { return column < hidden.size() && hidden[column]; };
        while (xml.Next()) {
            if (only_shown_ && xml.Begins("col") && IsTrue(xml.Attribute("hidden")))
                Hide(hidden, xml.Attribute("min"), xml.Attribute("max"));
            // Empty rows may be left out.
            if (xml.Begins("row"))
                line = static_cast<std::size_t>(engine::ToInteger(xml.Attribute("r")).value_or(std::int64_t(line) + 1));
            if (xml.Ends("row")) {
                sheet.EndRow(line);
                next = 0;
            }
            if (!xml.Begins("c")) continue;
            const std::string reference = xml.Attribute("r");
            const std::size_t column = reference.empty() ? next : ColumnOf(reference);
            // Cells have to come in ascending order; a repeated or earlier column can't be added
            // any more.
            if (column < next) RefuseDamaged();
            // Cells left out of the file are filled in to keep columns aligned: after A, a cell in
            // D finds `next` at 1 and adds two empty ones, for B and C. Hidden columns get none,
            // yet still count in `next`.
            for (; next < column; ++next)
                if (!is_hidden(next)) sheet.AddCell({});
            if (!is_hidden(next++)) ReadCell(xml, sheet);
        }
        return sheet;
    }

    // Columns count from 1 there.
    static void Hide(std::vector<bool>& hidden, const std::string& first, const std::string& last) {
        // Both ends are included, so 2 to 3 hides indexes 1 and 2. The range is cut to the size of
        // `hidden`, as files may name columns far beyond it.
        const auto end = std::min(engine::ToInteger(last).value_or(0), std::ssize(hidden));
        for (auto column = std::max<std::int64_t>(engine::ToInteger(first).value_or(1), 1); column <= end; ++column)
            hidden[static_cast<std::size_t>(column - 1)] = true;
    }

    void ReadCell(XmlStream& xml, Sheet& sheet) {
        const std::string type = xml.Attribute("t");
        const std::string style = xml.Attribute("s");
        const bool is_struck = FormatOf(style).is_struck;
        if (type == "inlineStr") {
            // Added first, so that a cell without any text still takes its place; the runs then
            // extend it.
            sheet.AddCell({});
            return ReadText(xml, "c", [&](std::string_view text) { sheet.ExtendCell(Written(text, is_struck)); });
        }
        std::string value;
        std::string formula;
        // Where text goes at the moment. It is null outside of values and formulas, so that
        // whitespace between elements is dropped.
        std::string* part = nullptr;
        bool has_value = false;
        while (xml.Next() && !xml.Ends("c")) {
            if (xml.Begins("v")) {
                part = &value;
                has_value = true;
            } else if (xml.Begins("f")) {
                part = &formula;
                // The sign is set at once, so that a formula element without text leaves "=" and
                // differs from no formula at all.
                formula = "=";
            } else if (xml.Ends("v") || xml.Ends("f")) {
                part = nullptr;
            } else if (part) {
                *part += xml.Text();
            }
        }
        // Not every program calculates what it writes. The result of a formula may be an empty text. A formula that
        // several cells share stands in the first.
        if (!formula.empty() && value.empty() && !(type == "str" && has_value))
            return sheet.AddFormula(formula == "=" ? std::string() : Written(formula, is_struck));
        const bool is_text = type == "s" || type == "str";
        // May point into `value`, which ShownValue can rewrite, so `value` has to outlive it.
        const std::string_view shown = ShownValue(value, type, style);
        if (is_struck) sheet.AddCell(Written(shown, is_struck), !is_text);
        else sheet.AddCell(shown, !is_text);
    }

    std::string_view ShownValue(std::string& value, std::string_view type, std::string_view style) const {
        if (type == "s") {
            const auto number = engine::ToInteger(value);
            // With 3 shared texts, only 0 to 2 are accepted.
            if (!number || *number < 0 || *number >= static_cast<std::int64_t>(texts_.Size())) RefuseDamaged();
            return texts_[static_cast<std::size_t>(*number)];
        }
        if (type == "b") return value == "1" ? "true" : "false";
        if (!type.empty() && type != "n") return value;
        const auto number = engine::ToNumber(value);
        if (!number) return value;
        const Format format = FormatOf(style);
        const bool is_percentage = format.kind == NumberKind::Percentage;
        // A stored 0.25 is written as 25 with a percent sign.
        if (only_shown_ && is_percentage) return value = ShownNumber(*number * 100, NumberKind::Plain, false) + "%";
        // Programs write long ids as numbers, with more digits than a double holds.
        if ((format.kind != NumberKind::Plain && !is_percentage) || !engine::ToInteger(value))
            return value = ShownNumber(*number, format.kind, counts_from_1904_);
        // With 5 digits at least, "42" becomes "00042". Negative numbers are left alone, as the
        // zeros would land before the sign.
        if (*number >= 0 && value.size() < format.min_digits) value.insert(0, format.min_digits - value.size(), '0');
        return value;
    }

    struct Format {
        NumberKind kind = NumberKind::Plain;
        std::size_t min_digits = 0;
        bool is_struck = false;
    };

    Format FormatOf(std::string_view style) const {
        // A cell that names no style has the first one. Numbers out of range get the default
        // Format.
        const std::int64_t at = engine::ToInteger(style).value_or(0);
        return at >= 0 && at < std::ssize(styles_) ? styles_[static_cast<std::size_t>(at)] : Format();
    }

    ZipArchive archive_;
    const bool only_shown_;
    const bool marks_struck_;
    std::string workbook_;        // the part that names the sheets
    TextList texts_;              // that cells share
    std::vector<Format> styles_;  // of cells, by the number of their style
    bool counts_from_1904_ = false;
};

}  // namespace

// Reads stored content, so hidden columns and struck text are included.
Sheet ReadXlsx(std::string_view content, std::size_t max_unpacked) {
    return Workbook(content, max_unpacked).ReadFirst();
}

std::vector<NamedSheet> ReadAllSheets(std::string_view content, std::size_t max_unpacked, Content wanted) {
    return Workbook(content, max_unpacked, wanted).ReadAll();
}

}  // namespace workspace
