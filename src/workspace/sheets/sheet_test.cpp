/*
 * Checks the readers of CSV files and workbooks, the search for headings, the packed form and the
 * number formats. Most tests run a table of small inputs through Read or TextOf, which make one
 * string of a sheet, so that a single comparison covers its rows and cells. Read gives the message
 * of an Error in the same way, so good and bad files can share a table. Workbooks are built in
 * memory: Workbook supplies the parts that a test doesn't replace, and Zip packs them.
 */
#include "workspace/sheets/sheet.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <zip.h>

#include <map>

#include "workspace/sheets/number_format.h"
#include "workspace/sheets/packed_sheet.h"

namespace workspace {
namespace {

// "a|b/c|d"
std::string TextOf(const Sheet& sheet) {
    // A row without cells leaves nothing between two slashes, so "x//y" is three rows.
    std::string text;
    for (std::size_t row = 0; row < sheet.Rows(); ++row) {
        if (row > 0) text += '/';
        for (std::size_t cell = 0; cell < sheet.Cells(row); ++cell)
            text.append(cell > 0 ? "|" : "").append(sheet.Cell(row, cell));
    }
    return text;
}

// The same, or what was wrong.
std::string Read(std::string_view filename, std::string_view content) {
    try {
        // "bomb" is no real file name. It chooses the limit of 1 MB, which ReadSheet has no
        // parameter for.
        return TextOf(filename == "bomb" ? ReadXlsx(content, 1 << 20) : ReadSheet(filename, content));
    } catch (const base::Error& error) {
        return error.what();
    }
}

TEST(Csv, IsReadAsSpreadsheetsWriteIt) {
    // In the case of "text" above "a; b; c" no neighbouring lines agree and the first has no
    // separator, so the comma is taken and each line is one cell. In the one of "Report" only the
    // last two lines agree, on two semicolons.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"a,b\nc,d", "a|b/c|d"},
        {"a,b\r\nc,\r\n", "a|b/c|"},
        {"\xEF\xBB\xBF\"a\",b\n\n\"c,\"\"d\"\"\n\",\n", "a|b/c,\"d\"\n|"},
        {"a\rb\r", "a/b"},
        {"a;b\n1,5;\"c;d\"\n", "a|b/1,5|c;d"},
        {"a,b;c\nd,e\n", "a|b;c/d|e"},
        {"a,b\nc\n", "the CSV file can't be read: line 2: it has 1 cells, the first row has 2"},
        {"a\n\"b\n\n", "the CSV file can't be read: line 2: a quote is never closed"},
        {"a\"b\n", "the CSV file can't be read: line 1: a quote stands within a cell that has none around it"},
        {"\"a\"b\n", "the CSV file can't be read: line 1: text follows a closing quote"},
        {"SEP=;\r\na,b;c\r\n", "a,b|c"},
        {"a\tb, c\n1\t2\n", "a|b, c/1|2"},
        {"Report\n\nas of May\na;b;c\n1;2,5;3\n", "Report/as of May/a|b|c/1|2,5|3"},
        {"text\na; b; c\n", "text/a; b; c"},
        {"name\nDoe, John\nRoe, Jane\n", "the CSV file can't be read: line 2: it has 2 cells, the first row has 1"},
        {"K\xF6ln,b\n", "K\xC3\xB6ln|b"},
        {std::string_view("\xFF\xFE\xF6\0,\0b\0\n\0", 10), "\xC3\xB6|b"},
        {std::string_view("a\0", 2), "the CSV file can't be read: it holds no text"},
    };
    // The name in capitals shows that the case of its ending doesn't matter.
    for (const auto& [content, wanted] : cases) EXPECT_EQ(Read("a.CSV", content), wanted) << content;
    // 2000 commas make 2001 cells, one more than Sheet takes in a row.
    EXPECT_EQ(Read("a.csv", std::string(2000, ',')), "the file has more than 2000 columns");
    EXPECT_EQ(Read("a.xls", ""), "unsupported file format");
    // Whoever only shows it makes nothing of a row that is too short, or of inches.
    EXPECT_EQ(TextOf(ReadCsv("a,b,c\n5\" lamp,2,3\ntotal,7\n", Content::Shown)), "a|b|c/5\" lamp|2|3/total|7");
}

TEST(Sheet, ATitleNamesNoColumns) {
    // The number is an index among the rows. A line such as ",," is a row, though it is blank, so
    // "region" has 2, while an empty line isn't counted and "name" below "Members" has 1.
    const std::pair<std::string_view, std::size_t> cases[] = {
        {"", 0},
        {"a,b\n1,2\n", 0},
        {",,\nname,,\n1,2,3\n", 1},
        {"Sales,,\n,,\nregion,2024,2025\nnorth,1,2\n", 2},
        {"Budget,\nitem,cost\nrent,800\n", 1},
        {"Budget;\nitem;cost\nrent;800,50\n", 1},
        // The first column alone has a name.
        {"name,\nDoe,John\nRoe,Jane\n", 0},
        {"name,,\nAda,3,4\n", 0},
        {",year\nFrance,1998\nBrazil,2002\nItaly,2006\n", 0},
        {"name,\nAda,1998\nBob,2002\n", 0},
        {"mail;;\na@b;;\nb@b;likes tea;call on Monday\nc@b;;\n", 0},
        {"mail;;\na@b;;\nb@b;called;\nc@b;;\nd@b;5;\n", 0},
        {"\"E-\nmail\",,\na@b,late,x\nb@b,often,y\n", 0},
        // Nothing but texts: an empty line tells the title.
        {"Members,\n\nname,city\nAda,London\n", 1},
    };
    // ReadCsv is strict here and throws for uneven rows from the heading on, which is why the
    // short rows of these cases are filled up with separators.
    for (const auto& [content, wanted] : cases) EXPECT_EQ(HeadingRow(ReadCsv(content)), wanted) << content;
}

// A heading needs a gap above it, no digits in its first cell and a name that stands above values.
// The groups below each lack one of these: "BK-2" has a digit, "Lamps" alone has no row after it,
// and the people have nothing but texts.
TEST(Sheet, AnotherTableBelowHasNamesOfItsOwn) {
    const auto names = [](const std::string& below) {
        // Read for showing, since the tables differ in their number of columns and a strict read
        // would throw.
        const Sheet sheet = ReadCsv("article,price,stock\nBK-1,5,7\n\n" + below, Content::Shown);
        std::string found;
        // Asks for every row and collects the second name of each heading, so one that is found
        // twice or wrongly shows up in the string.
        for (std::size_t row = 1; row < sheet.Rows(); ++row)
            if (const auto heading = NextHeadingRow(sheet, row)) found += sheet.Cell(*heading, 1);
        return found;
    };
    // "part" and "colour" follow a gap too, but have no values below, so they add nothing.
    EXPECT_EQ(names("article,weight,fits\nS-1,20,BK-1\nS-2,30,BK-1\n\npart,colour\n"), "weight");
    // Each title leads to the row below it. That row has no gap above it, so it isn't found a
    // second time.
    EXPECT_EQ(names("Spare parts\narticle,weight\nS-1,20\n\nServices,\nname,hours\nrepair,2\n"), "weighthours");
    // Groups of the same table.
    for (const char* below : {"BK-2,6,8\nBK-3,7,9\n", "BK-2,on request,\nBK-3,7,\n", "Lamps\nBK-2,6,8\n", "Lamps\n",
                              "Ada,Berlin,sales\nBob,London,sales\n"})
        EXPECT_EQ(names(below), "") << below;
}

TEST(Sheet, ArrivesAsItWasPacked) {
    Sheet sheet;
    // An empty name has to survive too, as a size of 0 with nothing behind it.
    sheet.others = {"B", ""};
    for (const std::string_view cell : {"a", "", "b\n"}) sheet.AddCell(cell);
    sheet.AddCell("5", true);
    sheet.EndRow(7);
    // Ends a row that has no cells. Its line, 9, isn't the one after 7, so it can't be worked out
    // from the row before.
    sheet.EndRow(9);
    // This takes 53 bytes: 17 for the two lists, 28 for the first row and 8 for the empty one.
    const std::string packed = PackSheet(sheet, 1000);
    const Sheet arrived = UnpackSheet(packed);
    EXPECT_EQ(arrived.others, sheet.others);
    ASSERT_EQ(arrived.Rows(), 2u);
    EXPECT_EQ(arrived.Cell(0, 2), "b\n");
    EXPECT_TRUE(!arrived.IsValue(0, 2) && arrived.IsValue(0, 3));
    EXPECT_EQ(arrived.Line(1), 9u);
    // Packing the copy again compares everything that is packed at once, and shows that a limit of
    // exactly this size is enough.
    EXPECT_EQ(PackSheet(arrived, packed.size()), packed);
    EXPECT_THROW(PackSheet(sheet, packed.size() - 1), base::Error);
    // Without its last byte the cell count of the empty row has three bytes left, and a number
    // needs four.
    EXPECT_THROW(UnpackSheet(std::string_view(packed).substr(0, packed.size() - 1)), base::Error);
}

using Parts = std::map<std::string, std::string>;

std::string Zip(const Parts& parts) {
    zip_error_t error;
    // An empty buffer that grows as the archive is written, so no file is needed.
    zip_source_t* memory = zip_source_buffer_create(nullptr, 0, 0, &error);
    // zip_close gives up the archive's hold on the buffer. This second one keeps it for reading,
    // until zip_source_free below.
    zip_source_keep(memory);
    zip_t* archive = zip_open_from_source(memory, ZIP_TRUNCATE, &error);
    // libzip doesn't copy these texts and reads them only in zip_close, so they have to be the
    // ones in `parts`, not copies that end with each turn.
    for (const auto& [name, text] : parts)
        zip_file_add(archive, name.c_str(), zip_source_buffer(archive, text.data(), text.size(), 0), 0);
    EXPECT_EQ(zip_close(archive), 0);
    zip_stat_t stat;
    // The size is known only after zip_close has written everything.
    zip_source_stat(memory, &stat);
    std::string bytes(stat.size, '\0');
    zip_source_open(memory);
    zip_source_read(memory, bytes.data(), bytes.size());
    zip_source_close(memory);
    zip_source_free(memory);
    return bytes;
}

// A workbook with these rows, and whatever else is to be different.
std::string Workbook(const std::string& rows, const Parts& others = {}) {
    // Has two gaps, for the type and the target of the first relation, so it serves for the whole
    // package and for the workbook.
    constexpr std::string_view kList =
        R"(<Relationships><Relationship Id="r1" Type="x/{}" Target="{}"/><Relationship Id="r2" )"
        R"(Type="x/sharedStrings" Target="texts.xml"/></Relationships>)";
    // The test's own parts go in first, because insert leaves a name alone that is already there.
    Parts parts = others;
    parts.insert(
        {{"_rels/.rels", fmt::format(kList, "officeDocument", "/xl/workbook.xml")},
         {"xl/workbook.xml", R"(<workbook xmlns:r="x"><sheets><sheet r:id="r1"/></sheets></workbook>)"},
         {"xl/_rels/workbook.xml.rels", fmt::format(kList, "worksheet", "first.xml")},
         {"xl/texts.xml",
          R"(<sst><si><t>a</t></si><si><r><t>b_x000D_ </t></r><r><t>_x005F_x000D_c_x00</t></r><rPh><t>d</t></rPh></si></sst>)"},
         {"xl/first.xml", "<worksheet><sheetData>" + rows + "</sheetData></worksheet>"}});
    return Zip(parts);
}

TEST(Xlsx, ReadsTheFirstSheet) {
    // Cell B1 is left out and has to come back empty. The cells of the later rows have no address
    // and follow one another.
    const std::string rows =
        R"(<row r="1"><c r="A1" t="s"><v>1</v></c><c r="C1" t="inlineStr"><is><t>x</t></is></c></row>)"
        R"(<row/><row><c><v>0.30000000000000004</v></c><c t="b"><v>1</v></c><c/></row>)"
        R"(<row><c><v>1234567890123456789</v></c></row>)";
    // "_x000D_" stands for a carriage return, and "_x005F_" for an underscore, which keeps the
    // next "x000D_" as text. The reading aid "d" is dropped. 0.30000000000000004 becomes 0.3, but
    // the whole number keeps its 19 digits.
    EXPECT_EQ(Read("a.xlsx", Workbook(rows)), "b\r _x000D_c_x00||x//0.3|true|/1234567890123456789");
}

TEST(Xlsx, GivesFormulasThatHaveNoResult) {
    const std::string content = Workbook(
        R"(<row><c><f>A2*2</f><v>4</v></c><c><f>A2&amp;"x"</f><v/></c><c t="str"><f>A2</f></c><c t="str"><f>A2</f><v/></c>)"
        R"(<c> <v> </v> </c></row><row><c><f t="shared" ref="A2:A3" si="0">B2*2</f></c></row>)"
        R"(<row><c><f t="shared" si="0"/></c></row>)");
    const Sheet sheet = ReadAllSheets(content, 1 << 20).at(0).sheet;
    // An empty result counts as missing for a number, but not in the fourth cell, where the type
    // says text and the empty value is the result. The third has no value at all and gives its
    // formula.
    EXPECT_EQ(TextOf(sheet), "4|=A2&\"x\"|=A2|| /=B2*2/");
    // The third row only refers to a shared formula and has no text to give, yet it counts: its
    // index is 2, so the end is 3.
    EXPECT_EQ(sheet.formulaEnds.at(0), 3U);
}

TEST(Xlsx, NamesOtherSheetsThatHoldSomething) {
    const std::string relations = fmt::format("<Relationships>{}{}{}{}</Relationships>",
                                              R"(<Relationship Id="r1" Type="x/worksheet" Target="first.xml"/>)",
                                              R"(<Relationship Id="r2" Type="x/worksheet" Target="blank.xml"/>)",
                                              R"(<Relationship Id="r3" Type="x/worksheet" Target="more.xml"/>)",
                                              R"(<Relationship Id="r4" Type="x/worksheet" Target="gone.xml"/>)");
    // "B" has a cell with a style but no value. "C" breaks off in the middle of a tag, after a
    // value. The part of "D" isn't in the archive.
    const std::string content = Workbook(
        "<row><c><v>1</v></c></row>",
        {{"xl/_rels/workbook.xml.rels", relations},
         {"xl/workbook.xml", R"(<workbook xmlns:r="x"><sheets><sheet r:id="r1" name="A"/><sheet r:id="r2" name="B"/>)"
                             R"(<sheet r:id="r3" name="C"/><sheet r:id="r4" name="D"/></sheets></workbook>)"},
         {"xl/blank.xml", R"(<worksheet><sheetData><row><c s="1"/></row></sheetData></worksheet>)"},
         {"xl/more.xml", "<worksheet><sheetData><row><c><v>2</v></c></row><"}});
    EXPECT_EQ(Read("a.xlsx", content), "1");
    // "C" is named though it is broken, and "D" though it can't be looked at. Only "B", which is
    // known to be blank, is left out.
    EXPECT_EQ(ReadXlsx(content).others, (std::vector<std::string>{"C", "D"}));
}

TEST(Xlsx, CountsDaysFromTheYearThatTheWorkbookNames) {
    const std::string rows = R"(<row r="7"><c s="1"><v>44621</v></c></row>)";
    const std::string styles = R"(<styleSheet><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/></cellXfs></styleSheet>)";
    const std::string relations =
        R"(<Relationships><Relationship Id="r1" Type="x/worksheet" Target="first.xml"/><Relationship Id="r2" )"
        R"(Type="x/styles" Target="styles.xml"/></Relationships>)";
    // The second workbookPr belongs to another namespace and says nothing of 1904, so it mustn't
    // undo what the first one says.
    const std::string content = Workbook(
        rows,
        {{"xl/styles.xml", styles},
         {"xl/_rels/workbook.xml.rels", relations},
         {"xl/workbook.xml", R"(<workbook xmlns:r="x" xmlns:y="y"><workbookPr date1904="1"/><sheets><sheet r:id="r1"/>)"
                             R"(</sheets><extLst><y:workbookPr chartTrackingRefBase="1"/></extLst></workbook>)"}});
    // The same day is 46083 when counted from 1900, which is 1462 more.
    EXPECT_EQ(Read("a.xlsx", content), "2026-03-02");
    // The row names its own number, 7, though it is the first one and has the index 0.
    EXPECT_EQ(ReadXlsx(content).Line(0), 7u);
}

TEST(Xlsx, APostalCodeKeepsTheZerosThatItsFormatShows) {
    const std::string rows = R"(<row><c s="1"><v>1067</v></c><c s="2"><v>501</v></c><c s="1"><v>80331</v></c>)"
                             R"(<c s="1"><v>-7</v></c><c s="0"><v>7</v></c><c s="1"><v>1.5</v></c></row>)";
    // A cell's "s" is an index into cellXfs, whose numFmtId leads to the code: 1 leads to 164 and
    // so to "00000".
    const std::string styles =
        R"(<styleSheet><numFmts><numFmt numFmtId="164" formatCode="00000"/><numFmt numFmtId="165" )"
        R"(formatCode="[$-409]00000"/></numFmts><cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="165"/>)"
        R"(</cellXfs></styleSheet>)";
    const std::string relations =
        R"(<Relationships><Relationship Id="r1" Type="x/worksheet" Target="first.xml"/><Relationship Id="r2" )"
        R"(Type="x/styles" Target="styles.xml"/></Relationships>)";
    const std::string content = Workbook(rows, {{"xl/styles.xml", styles}, {"xl/_rels/workbook.xml.rels", relations}});
    // Only whole numbers that aren't negative get zeros: 1067 becomes 01067, while -7 and 1.5
    // stay. 80331 has its five digits already.
    EXPECT_EQ(Read("a.xlsx", content), "01067|00501|80331|-7|7|1.5");
}

TEST(Xlsx, GivesWhatIsStoredOrWhatPeopleSee) {
    constexpr std::string_view kList = R"(<Relationships><Relationship Id="r1" Type="x/worksheet" Target="first.xml"/>)"
                                       R"(<Relationship Id="r2" Type="x/sharedStrings" Target="texts.xml"/>)"
                                       R"(<Relationship Id="r3" Type="x/styles" Target="styles.xml"/></Relationships>)";
    // Both sheets use the same part, so they differ only in that "B" is hidden. In the shared text
    // 249 is struck out, while a strike of "0" leaves 199 as it is.
    const std::string content = Workbook(
        "", {{"xl/_rels/workbook.xml.rels", std::string(kList)},
             {"xl/workbook.xml", R"(<workbook xmlns:r="x"><sheets><sheet r:id="r1" name="A"/>)"
                                 R"(<sheet r:id="r1" name="B" state="hidden"/></sheets></workbook>)"},
             {"xl/texts.xml", R"(<sst><si><r><rPr><strike/></rPr><t>249 </t></r><r><rPr><strike val="0"/></rPr>)"
                              R"(<t>199</t></r></si></sst>)"},
             {"xl/styles.xml", R"(<styleSheet><numFmts><numFmt numFmtId="164" formatCode="0.0\ %"/></numFmts>)"
                               R"(<fonts><font/><font><strike/></font></fonts><cellXfs><xf fontId="0"/>)"
                               R"(<xf numFmtId="164"/><xf numFmtId="9"/><xf fontId="1"/></cellXfs></styleSheet>)"},
             {"xl/first.xml",
              R"(<worksheet><cols><col min="2" max="2" hidden="1"/></cols><sheetData>)"
              R"(<row><c t="s"><v>0</v></c><c><v>7</v></c><c s="1"><v>0.125</v></c><c s="2"><v>0.07</v></c>)"
              R"(</row><row hidden="1"><c r="A2" s="3"><v>249</v></c><c r="C2" s="1"><v>1</v></c>)"
              R"(<c r="D2" s="0"><v>0.5</v></c></row></sheetData></worksheet>)"}});
    const auto read = [&](Content wanted) {
        std::string text;
        for (const auto& [name, sheet] : ReadAllSheets(content, 1 << 20, wanted))
            text += name + ":" + TextOf(sheet) + " ";
        return text;
    };
    // The second row has no B2, which gives the empty cell between 249 and 1.
    const std::string stored = "249 199|7|0.125|0.07/249||1|0.5";
    EXPECT_EQ(Read("a.xlsx", content), stored);
    EXPECT_EQ(read(Content::Stored), fmt::format("A:{0} B:{0} ", stored));
    EXPECT_EQ(read(Content::Shown), "A:199|12.5%|7%/|100%|0.5 ");
    // The marks surround just the struck part of the shared text, with its space, but the whole of
    // a cell whose font is struck.
    const std::string marked = "~~249 ~~199|7|0.125|0.07/~~249~~||1|0.5";
    EXPECT_EQ(read(Content::Marked), fmt::format("A:{0} B:{0} ", marked));
}

TEST(Xlsx, RefusesWhatIsBrokenOrHostile) {
    constexpr std::string_view kDamaged = "the workbook can't be read: the file is damaged";
    constexpr std::string_view kTooLarge = "the workbook can't be read: it unpacks to more than 1 MB";
    const std::string good = Workbook("<row><c><v>1</v></c></row>");
    // The shared texts have the indexes 0 and 1, so both 2 and -1 are out of range. An address
    // needs letters, and addresses must go up within a row.
    const std::pair<std::string, std::string_view> cases[] = {
        {"", kDamaged},
        {good.substr(0, good.size() / 2), "the workbook can't be read: it is no .xlsx file, or it has a password"},
        {Zip({{"a", "b"}}), kDamaged},
        {Workbook("<row>"), kDamaged},
        {Workbook(R"(<row><c t="s"><v>2</v></c></row>)"), kDamaged},
        {Workbook(R"(<row><c t="s"><v>-1</v></c></row>)"), kDamaged},
        {Workbook(R"(<row><c r="1"/></row>)"), kDamaged},
        {Workbook(R"(<row><c r="B1"/><c r="A1"/></row>)"), kDamaged},
        {Workbook(R"(<row><c r="ZZZZZZZZZZZZZZ1"/></row>)"), "the file has more than 2000 columns"},
        {Workbook("", {{"xl/workbook.xml", "<workbook/>"}}), "no sheets found"},
        {Workbook("", {{"xl/first.xml", R"(<!DOCTYPE a [<!ENTITY b SYSTEM "file:///etc/passwd">]><a>&b;</a>)"}}),
         "the workbook can't be read: it declares entities"},
    };
    for (const auto& [content, wanted] : cases) EXPECT_EQ(Read("a.xlsx", content), wanted);

    // 2 MB, twice the limit that Read sets for "bomb". Blanks shrink to very little, so the
    // archive itself is small.
    const std::string blanks(2 << 20, ' ');
    std::string bomb = Workbook("", {{"xl/first.xml", blanks}});
    EXPECT_EQ(Read("bomb", bomb), kTooLarge);
    // One that calls itself small. Its size stands in front of the entry and in the list at the end.
    const std::string size("\0\0\x20\0", 4);
    // 2 MB is 0x200000, which has the bytes 00 00 20 00 with the lowest first. Each place found
    // now says 1 byte, so the search from the same place goes on to the next.
    for (auto at = bomb.find(size); at != bomb.npos; at = bomb.find(size, at)) bomb.replace(at, 4, "\1\0\0\0", 4);
    const std::string answer = Read("bomb", bomb);
    // Either answer will do, since it depends on whether the limit or the wrong size is noticed
    // first.
    EXPECT_TRUE(answer == kTooLarge || answer == kDamaged) << answer;
}

TEST(NumberFormat, TellsDatesFromNumbers) {
    // Letters count only where they stand for a part of a date: not in quotes, behind a backslash
    // or in the name of a colour. "[h]" differs from "h" in that its hours go on beyond 23.
    const std::pair<std::string_view, NumberKind> codes[] = {
        {"General", NumberKind::Plain},           {"#,##0.00 \"days\"", NumberKind::Plain},
        {"[Red]0;[Yellow]-0", NumberKind::Plain}, {"0.00\\d", NumberKind::Plain},
        {"dd.mm.yyyy", NumberKind::Date},         {"[$-409]mmm-yy", NumberKind::Date},
        {"yyyy-mm-dd hh:mm", NumberKind::Date},   {"[h]:mm", NumberKind::Duration},
        {"h:mm AM/PM", NumberKind::Time},         {"mmm", NumberKind::Date},
        {"0.00E+00", NumberKind::Plain},          {"[Magenta]0.0", NumberKind::Plain}};
    for (const auto& [code, kind] : codes) EXPECT_EQ(KindOfFormat(code), kind) << code;

    // 46083 from 1900 and 44621 from 1904 are the same day. Without a fraction no time is added.
    EXPECT_EQ(ShownNumber(46083, NumberKind::Date, false), "2026-03-02");
    EXPECT_EQ(ShownNumber(46083.378472222219, NumberKind::Date, false), "2026-03-02 09:05:00");
    EXPECT_EQ(ShownNumber(44621, NumberKind::Date, true), "2026-03-02");
    EXPECT_EQ(ShownNumber(1, NumberKind::Date, false), "1900-01-01");
    EXPECT_EQ(ShownNumber(0.5, NumberKind::Time, false), "12:00:00");
    // 38.5 hours are 138,600 seconds. A duration keeps all 38 hours, where a time would take 24
    // off.
    EXPECT_EQ(ShownNumber(38.5 / 24, NumberKind::Duration, false), "38:30:00");
    // Neither a negative number nor one beyond the year 9999 can be a date, so both are given as
    // plain numbers.
    EXPECT_EQ(ShownNumber(-1.5, NumberKind::Date, false), "-1.5");
    EXPECT_EQ(ShownNumber(1e300, NumberKind::Date, false), "1e+300");
    EXPECT_EQ(ShownNumber(12345678901234, NumberKind::Plain, false), "12345678901234");
}

}  // namespace
}  // namespace workspace
