#include "nodes/code/shell_code.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <deque>
#include <optional>
#include <utility>

#include "base/error.h"
#include "engine/parameters/quoted_text.h"

namespace nodes {
namespace {

// Tracks the quoting state of a script, as far as it decides how a variable reference is written, and the words that
// its programs will see.
class Quotes {
public:
    void Read(std::string_view code) {
        for (const char c : code) Read(c);
    }
    void Add(std::string& value) {
        Level& level = levels_.back();
        if (!level.document && Pending() == '\\') level.word.Add('\\');
        last_ = '_';
        if (level.document) level.document->line += '$';
        (level.document ? level.document->text : level.word).AddValue(value);
    }
    void Finish() {
        for (Level& level : levels_) {
            level.word.End();
            if (level.document) level.document->text.End();
        }
    }
    bool IsSingle() const { return !levels_.back().document && levels_.back().quote == '\''; }
    bool IsDouble() const { return levels_.back().document || levels_.back().quote == '"'; }
    bool IsVerbatim() const { return levels_.back().document && levels_.back().document->isQuoted; }
    bool IsArithmetic() const { return !levels_.back().document && !is_comment_ && levels_.back().isArithmetic; }
    // The last character when it would combine with what follows: "$" or a backslash. Else 0.
    char Pending() const { return !IsSingle() && (last_ == '$' || last_ == '\\') ? last_ : 0; }

private:
    struct Document {
        std::string end;
        bool isQuoted = false;
        engine::QuotedText text;
        std::string line;
    };
    // Brackets and "`" begin a level of their own, also within quotes and here-documents when it is "$(".
    struct Level {
        char quote = 0;
        char end = 0;  // what leads back to the level around it
        bool isSubstitution = false;
        bool isArithmetic = false;
        engine::QuotedText word;
        std::optional<Document> document;  // that is being read
    };

    void Read(char c) {
        Level& level = levels_.back();
        if (level.document) return ReadDocument(c);
        const char before = std::exchange(last_, c);
        if (is_comment_) {
            is_comment_ = c != '\n';
            if (is_comment_) return;
        } else if (level.quote == '\'') {
            if (c == '\'') level.quote = 0;
            else level.word.Add(c);
            return;
        } else if (before == '\\') {
            last_ = 0;  // neither this one nor the backslash counts any more
            if (level.quote && std::string_view("\"\\$`").find(c) == std::string_view::npos) level.word.Add('\\');
            level.word.Add(c);
            if (!announced_) return;
        } else if (c == '$' && before == '$') {
            last_ = '_';  // "$$" is the process id
        } else if (c == '(' && (before == '$' || level.quote == 0)) {
            const bool is_arithmetic =
                before == '(' ? level.isSubstitution || level.isArithmetic : before != '$' && level.isArithmetic;
            levels_.push_back({0, ')', before == '$', is_arithmetic});
        } else if (c == level.end && level.quote == 0) {
            level.word.End();
            levels_.pop_back();
        } else if (c == '`') {
            levels_.push_back({0, '`'});
        } else if (c == '"') {
            level.quote = level.quote ? 0 : '"';
        } else if (level.quote) {
            if (c != '\\') level.word.Add(c);
        } else {
            if (c == '\'') level.quote = '\'';
            else if (std::string_view(" \t\n;&|<>").find(c) != std::string_view::npos) level.word.End();
            else if (c != '\\') level.word.Add(c);
            if (c == '#' && (before == 0 || std::string_view(" \t\n;(&|").find(before) != std::string_view::npos))
                is_comment_ = true;
        }
        ReadStart(c, before);
    }

    // "<<END", "<<-END" and "<<'END'" announce a here-document, which begins with the next line.
    void ReadStart(char c, char before) {
        if (announced_) {
            if (c == '\n') {
                announced_ = std::nullopt;
                if (!next_.end.empty()) levels_.back().document = std::move(next_);
            } else if (*announced_ && (c == '\'' || c == '"' || c == '\\')) {
                next_.isQuoted = true;
                levels_.back().quote = 0;
            } else if (*announced_ && (std::isalnum(static_cast<unsigned char>(c)) || c == '_' ||
                                       (!next_.end.empty() && (c == '-' || c == '.')))) {
                next_.end += c;
            } else if (!next_.end.empty()) {
                announced_ = false;
            }
        } else if (c == '<' && before == '<' && levels_.back().quote == 0 && !levels_.back().isArithmetic) {
            announced_ = true;
            next_ = {};
        }
    }

    void ReadDocument(char c) {
        std::optional<Document>& document = levels_.back().document;
        document->text.Add(c);
        std::string& line = document->line;
        if (c != '\n') {
            const char before = std::exchange(last_, last_ == '\\' ? 0 : c);
            line += c;
            if (document->isQuoted || before == '\\') return;
            if (c == '(' && before == '$') levels_.push_back({.end = ')', .isSubstitution = true});
            else if (c == '`') levels_.push_back({.end = '`'});
            return;
        }
        last_ = '\n';
        const std::size_t begin = std::min(line.find_first_not_of('\t'), line.size());
        const bool is_end = line.compare(begin, std::string::npos, document->end) == 0;
        line.clear();
        if (!is_end) return;
        document->text.End();
        document = std::nullopt;
    }

    std::deque<Level> levels_{Level()};
    char last_ = 0;
    bool is_comment_ = false;
    std::optional<bool> announced_;  // whether the word that ends the document is still being read
    Document next_;
};

std::string Quoted(std::string_view value) {
    std::string quoted = "'";
    for (const char c : value) {
        if (c == '\'') quoted += "'\\''";
        else if (c != '\0') quoted += c;
    }
    return quoted + "'";
}

[[noreturn]] void Refuse(std::string_view expression, std::string_view reason) {
    throw base::Error(base::codes::kInvalidParams, fmt::format("{{{{{}}}}} {}", expression, reason));
}

std::string NameOf(std::size_t number) { return fmt::format("quenrift_{}", number); }

// Without quotes the shell would apply word splitting and globbing to the value.
std::string Reference(const std::string& name, const Quotes& quotes) {
    const std::string variable = "${" + name + "}";
    if (quotes.IsSingle()) return "'\"" + variable + "\"'";
    return quotes.IsDouble() || quotes.IsArithmetic() ? variable : '"' + variable + '"';
}

}  // namespace

std::string ShellCode(const workflows::Template& code, std::vector<std::string> values) {
    static const RE2 whole_number(R"(\s*[-+]?\d*\s*)");
    std::string script;
    Quotes quotes;
    std::size_t number = 0;
    for (const auto& piece : code.pieces) {
        if (!piece.isExpression) {
            quotes.Read(piece.text);
            script += piece.text;
            continue;
        }
        std::string& value = values.at(number++);
        if (quotes.IsVerbatim())
            Refuse(piece.text, "stands in a here-document with a quoted end: take the quotes off its first line");
        // In arithmetic the shell evaluates assignments, and some shells even commands.
        if (quotes.IsArithmetic() && !RE2::FullMatch(value, whole_number))
            Refuse(piece.text, "stands in a calculation, but its value is no whole number");
        // In "${{price}}" and "C:\{{folder}}" the "$" or backslash is literal.
        if (quotes.Pending()) script.insert(script.size() - 1, "\\");
        script += Reference(NameOf(number), quotes);
        quotes.Add(value);
    }
    quotes.Finish();
    // Not on lines of their own, which would shift the numbers in the shell's messages.
    std::string assignments;
    for (std::size_t at = 0; at < number; ++at) assignments += NameOf(at + 1) + "=" + Quoted(values[at]) + "; ";
    return assignments + script;
}

}  // namespace nodes
