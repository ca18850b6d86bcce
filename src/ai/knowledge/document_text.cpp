/*
 * Turns an uploaded document into text or packed rows, inside a worker process that is this same
 * program started with kArgument. DocumentReader is the server's side: Ask waits for one of
 * kMaxReading places, starts a worker, sends it what is wanted, the name and the content, and
 * takes the answer. ServeAsDocumentReader is the worker's side: it sets a processor limit,
 * receives those three in the same order and hands them to the reader for PDF, DOCX, workbooks,
 * rows or plain text. Both sides must keep the same order of messages. ReadAs then tidies the text
 * and has its tables found by the marks that the readers left in it.
 */
#include "ai/knowledge/document_text.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <map>
#include <utility>

#include "ai/knowledge/clause_numbers.h"
#include "ai/knowledge/html_text.h"
#include "base/files/file.h"
#include "base/reason.h"
#include "base/text/encoding.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "scripts/processes/child.h"
#include "scripts/processes/worker_process.h"
#include "workspace/sheets/packed_sheet.h"
#include "workspace/sheets/sheet.h"
#include "workspace/sheets/xml_stream.h"

namespace ai {
namespace {

using workspace::kStruck;

constexpr std::string_view kArgument = "--document-reader";
constexpr auto kTimeout = std::chrono::seconds(120);
constexpr rlim_t kMaxCpuSeconds = 20;  // others wait for their turn meanwhile
constexpr int kMaxReading = 2;         // at once
// Of a worker, beside the document and the copies that are made of it.
constexpr std::int64_t kMaxMemory = std::int64_t(512) << 20;
constexpr std::int64_t kCopies = 3;
constexpr std::size_t kMaxText = std::size_t(64) << 20;
// Workbooks are packed: a table may have so many times the bytes of its file, beside that.
constexpr std::size_t kMaxRowsPerByte = 32;
constexpr std::size_t kMaxUnpacked = std::size_t(512) << 20;
constexpr const char* kPdfReader = "pdftotext";

// What the worker is asked for.
constexpr std::string_view kText = "text";
constexpr std::string_view kShown = "shown";  // the text as people see it
constexpr std::string_view kPages = "pages";  // of a PDF, each with kPageEnd behind it
constexpr std::string_view kRows = "rows";
constexpr char kPageEnd = '\f';

// Checks before it adds, so that a text never passes the limit by this way. One of exactly 64 MB
// still goes through.
void Append(std::string& text, std::string_view piece) {
    if (text.size() + piece.size() > kMaxText)
        base::ThrowInternal(fmt::format("the document holds more than {} MB of text", kMaxText >> 20));
    text += piece;
}

// Some have a few lines before their mark. A text may speak of it.
bool IsPdf(std::string_view content) {
    constexpr std::string_view kMark = "%PDF-";
    // At the very start the mark is enough. Further on it must lie wholly within the first 1024
    // bytes, and the content must not be UTF-8: a note that mentions %PDF- in its second line
    // stays a plain text.
    return content.starts_with(kMark) ||
           (content.substr(0, 1024).find(kMark) != content.npos && !base::IsUtf8(content));
}

[[noreturn]] void RefusePdf(std::string why) {
    base::ThrowInternal(std::move(why), base::OnPages("knowledge.damaged"));
}

// The program reads from its standard input, so that it needs no file of the server's.
std::string ReadPdf(std::string_view content, bool marks_pages) {
    const base::File input(::memfd_create("document", MFD_CLOEXEC));
    int ends[2];
    // The child shares the offset of this descriptor, so it must be back at 0, or the child would
    // begin to read behind the content.
    if (!input.WriteAll(content) || ::lseek(input.Number(), 0, SEEK_SET) != 0 || ::pipe2(ends, O_CLOEXEC) != 0)
        RefusePdf("the PDF can't be read");
    const base::File output(ends[0]);
    base::File program_end(ends[1]);

    // The originals close in the child because of their CLOEXEC flags. The copies made here lack
    // that flag and stay open as its standard input and output.
    posix_spawn_file_actions_t files;
    ::posix_spawn_file_actions_init(&files);
    ::posix_spawn_file_actions_adddup2(&files, input.Number(), STDIN_FILENO);
    ::posix_spawn_file_actions_adddup2(&files, program_end.Number(), STDOUT_FILENO);
    std::vector<std::string> arguments{kPdfReader, "-q", "-enc", "UTF-8", "-", "-"};
    // Without this option pdftotext writes a form feed behind each page, which is the kPageEnd
    // that ReadPdfPages looks for. It goes in behind the program's name, as options must precede
    // the two "-".
    if (!marks_pages) arguments.insert(arguments.begin() + 1, "-nopgbrk");
    // These point into the strings of arguments, which must not change from here until the program
    // has been started. The null pointer ends the list.
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    pid_t process = 0;
    const int failure = ::posix_spawnp(&process, kPdfReader, &files, nullptr, pointers.data(), environ);
    ::posix_spawn_file_actions_destroy(&files);
    if (failure != 0) RefusePdf("the PDF can't be read: pdftotext doesn't start");
    // The loop below ends when read gives 0, and that comes only when no process holds the writing
    // end any more. Left open here, it would keep the loop waiting forever.
    program_end.Close();

    std::string text;
    char piece[64 << 10];
    for (ssize_t read = 0; (read = ::read(output.Number(), piece, sizeof piece)) > 0;)
        Append(text, {piece, static_cast<std::size_t>(read)});
    // Waiting comes after the output has been read to its end. The other way round, a program that
    // had filled the pipe would wait for a reader, and this process for the program.
    int status = 0;
    ::waitpid(process, &status, 0);
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL)  // by the limit below
        base::ThrowInternal("the reading of the PDF takes too much of the server's time");
    if (status != 0) RefusePdf("the PDF can't be read: it is damaged, or it has a password");
    return text;
}

// Of a DOCX, by their kind and id.
using Notes = std::map<std::string, std::string>;

// The text of a DOCX: a line for each paragraph and for each row of a table, with tabs between its cells. Notes follow
// the paragraph that refers to them. What is hidden is left out. What is struck out or deleted, with its changes
// recorded, is left out, too, or stands between marks.
class DocxText {
public:
    DocxText(const Notes& notes, bool marks_struck, ClauseNumbers numbers = {})
        : notes_(notes), marks_struck_(marks_struck), numbers_(std::move(numbers)) {}

    // Takes one step of the stream, in the order of the document. choice_ keeps the length of the
    // text where a Choice begins: if that is still the length at the Fallback, the Choice gave no
    // text and the Fallback is read; if the text has grown, it is skipped. repeated_ counts nested
    // Fallbacks, so that the inner one's end doesn't end the skipping. Below that, the branches
    // are one chain in which the first match wins.
    void Take(const workspace::XmlStream& xml) {
        // What older programs show in place of a drawing repeats its text. Of a symbol, it is the only text.
        if (xml.Begins("Choice") && repeated_ == 0) choice_ = text_.size();
        else if (xml.Begins("Fallback") && (repeated_ > 0 || text_.size() > choice_)) ++repeated_;
        else if (xml.Ends("Fallback") && repeated_ > 0) --repeated_;
        if (repeated_ > 0) return;
        // A former format stands inside the present one. Were it taken too, it would overwrite the
        // style or list that the paragraph has now.
        if (!is_former_) format_.Take(xml);
        // Marks of a format hold for one run. The reset at its beginning also drops what the
        // format of a paragraph's end mark has set, which stands outside of runs.
        if (xml.Begins("r") || xml.Ends("r")) {
            in_run_ = xml.Begins("r");
            is_shown_ = true;
            is_struck_ = false;
        } else if (xml.Begins("t") || xml.Ends("t")) in_text_ = xml.Begins("t");
        else if (xml.Begins("delText") || xml.Ends("delText")) in_text_ = is_struck_ = xml.Begins("delText");
        else if (xml.Begins("moveFrom") || xml.Ends("moveFrom")) is_moved_ = xml.Begins("moveFrom");
        else if (xml.Begins("rPrChange") || xml.Begins("pPrChange")) is_former_ = true;
        else if (xml.Ends("rPrChange") || xml.Ends("pPrChange")) is_former_ = false;
        else if (xml.Ends("pPr") && !is_former_) Append(text_, numbers_.Next(format_));
        else if (xml.Begins("strike") || xml.Begins("dstrike")) is_struck_ |= IsOn(xml.Attribute("val"));
        else if (xml.Begins("vanish")) is_shown_ &= !IsOn(xml.Attribute("val"));
        else if (xml.Begins("tr") && cells_ == 0) row_ = text_.size();
        else if (xml.Begins("tc")) ++cells_;
        else if (xml.Ends("tc")) EndCell();
        else if (xml.Ends("tr")) EndRow();
        else if (xml.Ends("tbl")) EndTable();
        else if (xml.Ends("p")) EndParagraph();
        else if (xml.Begins("footnoteReference")) cited_.push_back("footnote" + xml.Attribute("id"));
        else if (xml.Begins("endnoteReference")) cited_.push_back("endnote" + xml.Attribute("id"));
        else if (in_run_ && xml.Begins("tab")) Append(text_, cells_ > 0 ? " " : "\t");
        else if (in_run_ && (xml.Begins("br") || xml.Begins("cr"))) EndLine();
        else if (!is_shown_ || is_moved_) return;
        else if (in_text_) AddText(xml.Text());
        else if (xml.Begins("noBreakHyphen")) AddText("-");
    }

    std::string Release() {
        // This is a position in the text that is given away. If it stayed, a later text of just
        // that length would lose its last bytes in AddText.
        struck_end_ = 0;
        return std::exchange(text_, {});
    }

private:
    // Of a run's format.
    bool IsOn(std::string_view value) const {
        // What isn't one of these three words counts as on, an empty value included. Within a
        // former format nothing does, so a strike that was taken back no longer strikes the text.
        return !is_former_ && value != "0" && value != "false" && value != "off";
    }

    // With "~~" as the mark, the struck pieces "one" and " two" first give "~~one~~". The second
    // finds the text still ending at struck_end_, takes the closing mark away and leaves "~~one
    // two~~". If anything was added in between, the lengths differ and a new pair of marks begins.
    void AddText(std::string_view piece) {
        if (!is_struck_) return Append(text_, piece);
        if (!marks_struck_) return;
        // One sentence may come in many pieces.
        if (struck_end_ > 0 && struck_end_ == text_.size()) text_.resize(struck_end_ - kStruck.size());
        else Append(text_, kStruck);
        Append(text_, piece);
        Append(text_, kStruck);
        struck_end_ = text_.size();
    }

    // Within a cell a line break would tear the row apart, as a row is one line.
    void EndLine() { Append(text_, cells_ > 0 ? " " : "\n"); }

    // Notes are looked up when the paragraph ends, by the keys that ReadNotes makes, such as
    // "footnote2". A reference without a note is passed over. The exchange empties the list for
    // the next paragraph.
    void EndParagraph() {
        EndLine();
        for (const std::string& key : std::exchange(cited_, {})) {
            const auto note = notes_.find(key);
            if (note == notes_.end()) continue;
            Append(text_, cells_ > 0 ? boost::replace_all_copy(note->second, "\n", " ") : note->second);
            EndLine();
        }
    }

    // A table within a cell belongs to its line.
    void EndCell() {
        // Counted down first, so that the test below tells whether this cell lies within another
        // one. An outer cell with the paragraphs "a" and "b" stands as "a b " here and becomes "a
        // b" with a tab behind it.
        --cells_;
        while (text_.ends_with(' ')) text_.pop_back();
        Append(text_, cells_ > 0 ? " " : "\t");
    }

    void EndRow() {
        // The row of an inner table is part of the outer row's line, so it ends nothing.
        if (cells_ > 0) return;
        // Only the tab behind the last cell goes. EndCell may also have cut blanks that stood
        // before the row, so row_ is drawn back to the end of the text, beyond which substr would
        // throw.
        if (text_.ends_with('\t')) text_.pop_back();
        // A title above the names fills a single cell.
        row_ = std::min(row_, text_.size());
        // The first row that still has a tab inside after trimming holds the names, such as "Name"
        // and "Price" side by side. It is in the text already, so its opening mark is inserted
        // before it. in_rows_ keeps later rows of the table from being taken for names.
        if (!in_rows_ && base::Trim(std::string_view(text_).substr(row_)).find('\t') != std::string_view::npos) {
            text_.insert(row_, kNamesBegin);
            Append(text_, kRowsBegin);
            in_rows_ = true;
        }
        Append(text_, "\n");
    }

    void EndTable() {
        // An inner table has no marks of its own, and one whose rows all had a single cell was
        // never opened. Clearing in_rows_ lets the next table find its own names.
        if (cells_ > 0 || !in_rows_) return;
        Append(text_, kRowsEnd);
        in_rows_ = false;
    }

    // Kept as a reference, so the map must outlive this object. ReadNotes passes the map that it
    // is still filling: a note can thus cite those that were read before it.
    const Notes& notes_;
    const bool marks_struck_;
    ClauseNumbers numbers_;
    ParagraphFormat format_;
    std::string text_;
    std::size_t struck_end_ = 0;      // of the last text between marks
    std::vector<std::string> cited_;  // in this paragraph
    std::size_t cells_ = 0;           // around this place, one within the other
    std::size_t row_ = 0;             // where it begins
    std::size_t choice_ = 0;          // where the latest one begins
    std::size_t repeated_ = 0;        // such texts around this place
    bool in_rows_ = false;            // below the names of a table's columns
    bool in_run_ = false;
    bool in_text_ = false;
    bool is_shown_ = true;    // the run
    bool is_struck_ = false;  // the run
    bool is_moved_ = false;   // to another place, where it comes again
    bool is_former_ = false;  // a format that somebody has changed
};

// One DocxText serves the notes of a kind, and Release empties it at the end of each. Footnotes
// and endnotes count their ids apart, so the kind is part of the key.
Notes ReadNotes(workspace::ZipArchive& archive, bool marks_struck) {
    Notes notes;
    for (const std::string kind : {"footnote", "endnote"}) {
        const std::string entry = fmt::format("word/{}s.xml", kind);
        if (!archive.Has(entry)) continue;
        workspace::XmlStream xml(archive.Open(entry));
        DocxText text(notes, marks_struck);
        std::string id;
        while (xml.Next()) {
            // The id is kept from here on, as an end tag has no attributes.
            if (xml.Begins(kind)) id = xml.Attribute("id");
            else if (xml.Ends(kind)) notes[kind + id] = base::Trim(text.Release());
            else text.Take(xml);
        }
    }
    return notes;
}

std::string ReadDocx(workspace::ZipArchive& archive, bool marks_struck) {
    // The notes have to be there before the body is read, because their text goes in as soon as a
    // citing paragraph ends.
    const Notes notes = ReadNotes(archive, marks_struck);
    DocxText text(notes, marks_struck, ClauseNumbers(archive));
    workspace::XmlStream xml(archive.Open("word/document.xml"));
    while (xml.Next()) text.Take(xml);
    return text.Release();
}

// Each sheet with rows gives its name on a line, then a line for each row and an empty line. A
// sheet "Prices" with the cells "a" and "b" becomes "Prices", "a", tab, "b" and the empty line. A
// row without cells leaves no line.
std::string ReadWorkbook(std::string_view content) {
    std::string text;
    for (const auto& [name, sheet] : workspace::ReadAllSheets(content, kMaxUnpacked, workspace::Content::Marked)) {
        if (sheet.Rows() == 0) continue;
        Append(text, name + "\n");
        for (std::size_t row = 0; row < sheet.Rows(); ++row)
            for (std::size_t column = 0; column < sheet.Cells(row); ++column) {
                Append(text, sheet.Cell(row, column));
                Append(text, column + 1 < sheet.Cells(row) ? "\t" : "\n");
            }
        Append(text, "\n");
    }
    return text;
}

// The tables of a sheet with the marks of tables.h.
void AddTables(std::string& text, const std::string& title, const workspace::Sheet& sheet) {
    const auto add = [&](std::size_t row) {
        for (std::size_t column = 0; column < sheet.Cells(row); ++column) {
            std::string cell(sheet.Cell(row, column));
            // Tabs and line breaks part cells and rows in the text, so a cell must not hold them
            // itself.
            std::ranges::replace_if(
                cell, [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
            Append(text, column == 0 ? "" : "\t");
            Append(text, cell);
        }
    };
    if (sheet.Rows() == 0) return;
    const std::size_t names = workspace::HeadingRow(sheet);
    // Rows above the names, such as a heading, stay outside the marks as plain lines.
    for (std::size_t row = 0; row < names; ++row) {
        add(row);
        Append(text, "\n");
    }
    // The title of a table belongs to its names.
    const auto begin = [&](std::size_t first, std::size_t last) {
        Append(text, kNamesBegin);
        Append(text, title);
        for (std::size_t row = first; row <= last; ++row) {
            Append(text, row == first ? "" : "\n");
            add(row);
        }
        Append(text, kRowsBegin);
    };
    begin(names, names);
    for (std::size_t row = names + 1; row < sheet.Rows(); ++row) {
        // A further table may begin in the midst of a sheet, with several rows up to its names. If
        // row is 5 and next is 6, both go between the marks of names, and the loop goes on with
        // row 7.
        if (const auto next = workspace::NextHeadingRow(sheet, row)) {
            Append(text, kRowsEnd);
            Append(text, "\n\n");
            begin(row, *next);
            row = *next;
        } else {
            // The line break goes before a row rather than behind it, so that kRowsEnd stands
            // directly behind the last one.
            Append(text, "\n");
            add(row);
        }
    }
    Append(text, kRowsEnd);
    Append(text, "\n\n");
}

std::string ReadShownWorkbook(std::string_view content) {
    std::string text;
    // The name with its line break becomes the title that AddTables repeats in front of the names
    // of every table in the sheet.
    for (const auto& [name, sheet] : workspace::ReadAllSheets(content, kMaxUnpacked, workspace::Content::Shown))
        AddTables(text, name + "\n", sheet);
    return text;
}

// Nothing of a file that isn't written as tables are.
std::string ReadCsv(std::string_view content) try {
    std::string text;
    AddTables(text, "", workspace::ReadCsv(content, workspace::Content::Shown));
    return text;
} catch (const base::Error&) {
    return {};
}

// The limit grows with the file: 1 MB may become 64 + 32 = 96 MB of packed rows. It stays within
// kMaxInFrame, because the result goes back to the server as one message.
std::string ReadRows(const std::string& name, std::string_view content) {
    return workspace::PackSheet(workspace::ReadSheet(name, content),
                                std::min(kMaxText + kMaxRowsPerByte * content.size(), scripts::kMaxInFrame));
}

[[noreturn]] void RefuseKind(std::string_view kind, const std::string& name) {
    base::ThrowInternal(
        fmt::format("file appears to be {}, only text files, PDF, DOCX and XLSX are supported: {}", kind, name),
        base::OnPages("knowledge.wrong_kind"));
}

std::string ReadPlain(const std::string& name, std::string_view content) {
    // Plain letters in UTF-16 have a zero byte each, so a text with such a mark at its start skips
    // the test for zeros. In other content a zero means that it is no text.
    const bool is_wide = content.starts_with("\xFF\xFE") || content.starts_with("\xFE\xFF");  // in UTF-16
    if (!is_wide && content.find('\0') != content.npos) RefuseKind("binary", name);
    if (content.starts_with("{\\rtf")) RefuseKind("RTF", name);  // its text lies between thousands of commands
    return IsHtml(name, content) ? TextOfHtml(base::DecodePage(content)) : base::DecodeText(content);
}

// The first bytes decide, and the name counts only for CSV, for telling HTML and in messages. PDF
// is tried before ZIP. An archive with neither of the two entries isn't refused here but goes on
// to ReadPlain.
std::string Read(const std::string& name, std::string_view content, bool as_shown) {
    if (IsPdf(content)) return ReadPdf(content, false);
    if (content.starts_with("PK\x03\x04")) try {
            workspace::ZipArchive archive(content, kMaxUnpacked);
            if (archive.Has("word/document.xml")) return ReadDocx(archive, !as_shown);
            if (archive.Has("xl/workbook.xml")) return as_shown ? ReadShownWorkbook(content) : ReadWorkbook(content);
        } catch (const base::Error& error) {
            // What unpacks it takes it for a workbook.
            base::Reason reason = base::WholeReasonOf(error);
            if (reason.page == "data_import.damaged") reason = base::OnPages("knowledge.damaged");
            std::string why = boost::replace_first_copy(std::string(error.what()), "the workbook", "the document");
            // The message is fitted to the name: ".xlsx file" becomes ".docx file" for "a.docx",
            // and "document" for a name without an extension.
            const std::string kind = std::filesystem::path(name).extension().native();
            boost::replace_first(why, ".xlsx file", kind.empty() ? "document" : kind + " file");
            base::ThrowInternal(std::move(why), std::move(reason));
        }
    // An empty result stands for a CSV without rows as well as for one that can't be read as a
    // table. Both are then read as plain text.
    std::string text = as_shown && base::Lower(name).ends_with(".csv") ? ReadCsv(content) : std::string();
    return text.empty() ? ReadPlain(name, content) : text;
}

// Of pdftotext.
constexpr const char* kFiles[] = {"/bin", "/usr/bin", "/usr/share/fonts", "/usr/share/poppler", "/etc/fonts"};

}  // namespace

void DocumentReader::WaitForTurn(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    // The wait gives false only when a stop is requested while both places are taken. A stopped
    // request still gets a place that is free. The throw comes before the count goes up, so that
    // no EndTurn is due for it.
    if (!ended_.wait(lock, stop, [this] { return reading_ < kMaxReading; }))
        base::ThrowInternal("the reading of the document was canceled");
    ++reading_;
}

void DocumentReader::EndTurn() {
    {
        const std::lock_guard lock(mutex_);
        --reading_;
    }
    // One place has become free, so one waiting thread is enough. It is woken after the lock is
    // released and needn't wait for that again.
    ended_.notify_one();
}

// Has a worker read the document.
std::string DocumentReader::Ask(std::string_view wanted, std::string_view name, std::string_view content,
                                const std::stop_token& stop) {
    // Asked before a turn is taken. Found out only in the worker, the lack of the program would be
    // reported as a PDF that can't be read.
    if ((wanted == kPages || IsPdf(content)) && !scripts::FindProgram(kPdfReader))
        base::ThrowInternal("PDF files need the program pdftotext, which is in the package poppler-utils");
    WaitForTurn(stop);
    // Gives the place back on every way out, exceptions included. As it is declared ahead of
    // process, it is destroyed after it, and the next reader's turn comes only when this
    // WorkerProcess is gone.
    const struct Turn {
        DocumentReader& reader;
        ~Turn() { reader.EndTurn(); }
    } turn{*this};
    // Set after the turn has come, so that waiting for others doesn't use up the time. The same
    // deadline holds for all the answers together.
    const auto deadline = std::chrono::steady_clock::now() + kTimeout;
    // For a content of 10 MB the worker gets 512 + 3 * 10 = 542 MB, or 1054 MB when rows are
    // wanted.
    const std::int64_t own_memory = wanted == kRows ? 2 * kMaxMemory : kMaxMemory;
    scripts::WorkerProcess process(kArgument, own_memory + kCopies * static_cast<std::int64_t>(content.size()));
    for (const std::string_view text : {wanted, name, content}) process.Send(text);
    const auto receive = [&] { return process.Receive("the reading of the document", deadline, stop); };
    std::string failure = receive();
    if (failure.empty()) return receive();
    // Received in a statement of its own: the order in which the arguments of a call are evaluated
    // isn't fixed, and the code must be taken before the page.
    const std::string code = receive();
    throw base::Failure(code, std::move(failure), base::Reason{.page = receive()});
}

// Each page ends with its mark, so "a", mark, mark gives two pages, the second one empty. Empty
// pages stay in the list, so that the page at index 0 is page 1. What follows the last mark is
// dropped.
std::vector<std::string> DocumentReader::ReadPdfPages(std::string_view content, const std::stop_token& stop) {
    const std::string text = Ask(kPages, {}, content, stop);
    std::vector<std::string> pages;
    std::size_t begin = 0;
    for (std::size_t end = 0; (end = text.find(kPageEnd, begin)) != text.npos; begin = end + 1)
        pages.emplace_back(base::Trim(std::string_view(text).substr(begin, end - begin)));
    return pages;
}

workspace::Sheet DocumentReader::ReadSheet(const std::string& name, std::string_view content,
                                           const std::stop_token& stop) {
    // Reading any other file takes no more than its bytes.
    if (!base::Lower(name).ends_with(".xlsx")) return workspace::ReadSheet(name, content);
    try {
        return workspace::UnpackSheet(Ask(kRows, name, content, stop));
    } catch (const base::Failure&) {
        // Such a failure was reported by the worker itself and has its own page to show. Without
        // this handler the next one would replace that page.
        throw;
    } catch (const base::Error& error) {  // the worker has come to a limit
        throw base::Failure(error.Code(), error.what(), base::OnPages("data_import.too_much"), error.Cause());
    }
}

TextWithTables DocumentReader::ReadAs(std::string_view wanted, const std::string& name, std::string_view content,
                                      const std::stop_token& stop) {
    std::string text = base::ToUtf8(Ask(wanted, name, content, stop));
    std::erase(text, '\0');
    boost::replace_all(text, "\r\n", "\n");
    TextWithTables found = FindTables(base::Trim(text));
    // Trimmed again, so that a document of nothing but blanks counts as one without text.
    if (base::Trim(found.text).empty())
        base::ThrowInternal("the document holds no text; of a scan, upload a version with a text layer",
                            base::OnPages("knowledge.no_text"));
    return found;
}

std::string DocumentReader::Read(const std::string& name, std::string_view content, const std::stop_token& stop) {
    return ReadAs(kText, name, content, stop).text;
}

TextWithTables DocumentReader::ReadShown(const std::string& name, std::string_view content,
                                         const std::stop_token& stop) {
    return ReadAs(kShown, name, content, stop);
}

void ServeAsDocumentReader(std::span<const char* const> arguments) {
    if (!scripts::worker::Begin(arguments, kArgument, {.files = kFiles, .programs = true})) return;
    // Child processes inherit this limit, so pdftotext has it too. As the soft limit equals the
    // hard one, the kernel ends the process with SIGKILL, by which ReadPdf tells it from a damaged
    // file.
    const rlimit limit{.rlim_cur = kMaxCpuSeconds, .rlim_max = kMaxCpuSeconds};
    ::setrlimit(RLIMIT_CPU, &limit);
    // The failure, "" when there is none, and then the text, or the failure's code and what pages show of it.
    try {
        const std::string wanted = scripts::worker::Receive();
        const std::string name = scripts::worker::Receive();
        const std::string content = scripts::worker::Receive();
        const std::string text = wanted == kPages  ? ReadPdf(content, true)
                                 : wanted == kRows ? ReadRows(name, content)
                                                   : ai::Read(name, content, wanted == kShown);
        // Sent only when the text is complete. A failure while reading thus still comes as the
        // first message, where Ask looks for it.
        scripts::worker::Send("");
        scripts::worker::Send(text);
    } catch (const std::exception& error) {
        const auto* const known = dynamic_cast<const base::Error*>(&error);
        scripts::worker::Send(error.what());
        scripts::worker::Send(known ? std::string_view(known->Code()) : base::codes::kInternal);
        scripts::worker::Send(base::WholeReasonOf(error).page);
    }
    ::_exit(0);
}

}  // namespace ai
