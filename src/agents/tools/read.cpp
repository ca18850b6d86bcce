/*
 * Registers the "read" tool, which turns a file into text for the model. Read fetches the bytes,
 * picks an extractor by extension and then by leading bytes, and passes the text to Window, which
 * cuts out the wanted lines. For PDF and DOCX the line numbers count the extracted text with its
 * heading, not anything in the file itself. A base::Error from a reader goes through Explained, so
 * the message says which step failed.
 */
#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/arguments.h"
#include "agents/tools/files.h"
#include "ai/knowledge/document_text.h"
#include "base/error.h"
#include "base/files/image.h"
#include "base/text/encoding.h"
#include "base/text/old_encodings.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// Runs the reader and hands its result on. Only a base::Error gets the prefix; other exceptions
// pass through unchanged.
template <class Reader>
auto Explained(const char* what, const Reader& reader) {
    try {
        return reader();
    } catch (const base::Error& error) {
        base::ThrowInternal(what + std::string(error.what()));
    }
}

std::string ReadPDF(ai::DocumentReader& documents, const fs::path& path, const std::string& content,
                    const std::stop_token& stop) {
    const auto pages = Explained("can't read the PDF: ", [&] { return documents.ReadPdfPages(content, stop); });
    // This also holds for a PDF with no pages at all, since all_of is true for an empty range. One
    // page with text is enough to go on, and the empty ones then still get their heading, so page
    // numbers stay right.
    if (std::ranges::all_of(pages, &std::string::empty))
        base::ThrowInternal(
            "the PDF holds no text. It may be a scan: ask for a version with a text layer, or for pictures of its "
            "pages "
            "in the chat");
    std::string text = fmt::format("PDF: {} ({} pages)\n\n", path.filename().native(), pages.size());
    for (std::size_t page = 0; page < pages.size(); ++page)
        text += fmt::format("=== page {} ===\n{}\n\n", page + 1, pages[page]);
    return text;
}

std::string ReadDOCX(ai::DocumentReader& documents, const fs::path& path, const std::string& content,
                     const std::stop_token& stop) {
    return fmt::format("DOCX: {}\n\n", path.filename().native()) +
           Explained("can't read the DOCX file: ", [&] { return documents.Read(path.filename(), content, stop); });
}

// Of a workbook, or of another document that its name doesn't tell.
std::string ReadPacked(ai::DocumentReader& documents, const fs::path& path, const std::string& content,
                       const std::stop_token& stop) {
    return Explained("can't read the file: ", [&] { return documents.Read(path.filename(), content, stop); });
}

std::string ReadText(const std::string& content) {
    // Asked before the search for NUL bytes: many picture formats hold such bytes, and the model
    // would get the less helpful refusal below.
    if (base::IsImageFile(content))
        base::ThrowInternal("this is a picture, of which read shows nothing: a picture can be sent in the chat");
    // UTF-16 stores plain Latin letters with a zero byte each, so a text with this mark must be
    // spared the NUL check.
    const bool is_wide = content.starts_with("\xFF\xFE") || content.starts_with("\xFE\xFF");  // in UTF-16
    if (!is_wide && content.find('\0') != content.npos)
        base::ThrowInternal("this is no text file: use a command that knows its format");
    return base::IsUtf8(content) ? content : base::DecodeText(content);
}

// An agent can find out by itself which reading is right, once it knows that there are others.
std::string NoteOnEncoding(const std::string& content) {
    // The first guess is the one named as used, the rest are alternatives. Three guesses A, B and
    // C give "read as A, but may be in B or C". With one guess or none the loop adds nothing, and
    // the return comes before guesses[0] is touched.
    const std::vector<base::Reading> guesses = base::GuessesFor(content);
    std::string others;
    for (std::size_t at = 1; at < guesses.size(); ++at) others += (at > 1 ? " or " : "") + guesses[at].encoding;
    if (others.empty()) return {};
    return fmt::format("\n\n[The file doesn't name its encoding. It is read as {}, but may be in {}.]",
                       guesses[0].encoding, others);
}

// The lines from `offset` on, the first of which is 1, and at most `limit`. Without either, the whole text.
std::string Window(std::string content, std::int64_t offset, std::int64_t limit) {
    if (offset <= 0 && limit <= 0) return content;
    // A break at the very end opens one more, empty line: "a\nb\n" has 3 lines, so offset 3 gives
    // an empty text and offset 4 is refused.
    const std::int64_t lines = std::ranges::count(content, '\n') + 1;
    const std::int64_t first = std::max<std::int64_t>(offset, 1);
    if (first > lines)
        base::ThrowInternal(fmt::format("offset {} is beyond end of file ({} lines total)", offset, lines));
    std::size_t begin = 0;
    // Steps over first - 1 breaks. They exist because first is at most lines, so find can't fail
    // here.
    for (std::int64_t line = 1; line < first; ++line) begin = content.find('\n', begin) + 1;
    if (limit <= 0 || limit > lines - first) return content.substr(begin);
    std::size_t end = begin;
    for (std::int64_t line = 0; line < limit; ++line) end = content.find('\n', end) + 1;
    // The break that ends the last wanted line is left out.
    return content.substr(begin, end - 1 - begin);
}

ToolResult Read(ai::DocumentReader& documents, const ToolContext& context, const ToolCall& call) {
    // Read out here because the result needs it again after the file has been handled.
    const std::int64_t offset = IntArg(call, "offset");
    ToolResult result = RunOnFile({"Read File", "read", false}, context, call, [&](const fs::path& path) {
        const auto content = Explained("can't read the file: ", [&] { return ReadToolFile(path); });
        if (!content) base::ThrowInternal("file not exist: " + path.native());
        // Lower case, so that "A.PDF" is taken for a PDF as well.
        const std::string extension = base::Lower(path.extension().native());
        std::string text;
        std::string note;
        // The names are tried before the signature: a DOCX file is itself a ZIP archive, and would
        // otherwise go to ReadPacked and lose its heading.
        if (extension == ".pdf") {
            text = ReadPDF(documents, path, *content, context.stop);
        } else if (extension == ".docx") {
            text = ReadDOCX(documents, path, *content, context.stop);
        } else if (content->starts_with("PK\x03\x04")) {
            text = ReadPacked(documents, path, *content, context.stop);
        } else {
            text = ReadText(*content);
            // Guessed from the raw bytes, since the decoded text no longer shows what the encoding
            // was.
            note = NoteOnEncoding(*content);
        }
        // The note is added behind the window, so a limit can't cut it off and it shifts no line
        // numbers.
        return Window(std::move(text), offset, IntArg(call, "limit")) + note;
    });
    // The same lower bound as in Window, so the number agrees with the first line returned.
    result.firstLine = std::max<std::int64_t>(offset, 1);
    return result;
}

}  // namespace

void AddRead(Tools& tools, const BuiltinServices& services) {
    // The handler keeps a reference to the document reader, which must therefore outlive the
    // registered tool.
    tools.Register(
        {.name = "read",
         .display = "read",
         .description =
             "Read a file: text, PDF, DOCX or XLSX. Paths are absolute, or relative to the working directory. What it "
             "returns stays in the conversation and is paid for again with each further step: of a large file, read "
             "only the lines that you need, by offset and limit.",
         .params = {{"path", true},
                    {"offset", false, "", "The first line to read, from 1"},
                    {"limit", false, "", "Number of lines"}},
         .run = [&documents = services.documents](const ToolContext& context, const ToolCall& call) {
             return Read(documents, context, call);
         }});
}

}  // namespace agents
