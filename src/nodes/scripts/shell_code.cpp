#include "nodes/scripts/shell_code.h"

#include <fmt/format.h>

#include <deque>
#include <optional>
#include <utility>

#include "base/error.h"

namespace nodes {
namespace {

// Follows the quotes of a script as far as a variable's place depends on them. Only single quotes and here-documents
// with a quoted end keep the shell from reading a variable.
class Quotes {
public:
    void Read(std::string_view code) {
        for (const char c : code) Read(c);
    }
    bool IsSingle() const { return levels_.back().quote == '\''; }
    bool IsVerbatim() const { return document_ && document_->isQuoted; }

private:
    // Brackets and "`" begin a level of their own, also within quotes when it is "$(".
    struct Level {
        char quote = 0;
        char end = 0;  // what leads back to the level around it
        bool isArithmetic = false;
    };
    struct Document {
        std::string end;
        bool isQuoted = false;
    };

    void Read(char c) {
        if (document_) return ReadDocument(c);
        const char before = std::exchange(last_, c);
        Level& level = levels_.back();
        if (is_comment_) {
            is_comment_ = c != '\n';
        } else if (level.quote == '\'') {
            if (c == '\'') level.quote = 0;
            return;
        } else if (before == '\\') {
            last_ = 0;  // neither this one nor the backslash counts any more
            if (!announced_) return;
        } else if (c == '(' && (before == '$' || level.quote == 0)) {
            levels_.push_back({0, ')', before == '('});
        } else if (c == level.end && level.quote == 0) {
            levels_.pop_back();
        } else if (c == '`') {
            levels_.push_back({0, '`'});
        } else if (c == '"') {
            level.quote = level.quote ? 0 : '"';
        } else if (level.quote == 0) {
            if (c == '\'') level.quote = '\'';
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
                if (!next_.end.empty()) document_ = next_;
            } else if (*announced_ && (c == '\'' || c == '"' || c == '\\')) {
                next_.isQuoted = true;
                levels_.back().quote = 0;
            } else if (*announced_ && (std::isalnum(static_cast<unsigned char>(c)) || c == '_')) {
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
        if (c != '\n') {
            line_ += c;
            return;
        }
        const std::size_t begin = std::min(line_.find_first_not_of('\t'), line_.size());
        if (line_.compare(begin, std::string::npos, document_->end) == 0) document_ = std::nullopt;
        line_.clear();
        last_ = '\n';
    }

    std::deque<Level> levels_{Level()};
    char last_ = 0;
    bool is_comment_ = false;
    std::optional<bool> announced_;  // whether the word that ends the document is still being read
    Document next_;
    std::optional<Document> document_;
    std::string line_;
};

std::string Quoted(std::string_view value) {
    std::string quoted = "'";
    for (const char c : value) {
        if (c == '\'') quoted += "'\\''";
        else if (c != '\0') quoted += c;
    }
    return quoted + "'";
}

}  // namespace

std::string ShellCode(const workflows::Template& code, const std::vector<std::string>& values) {
    std::string assignments;
    std::string script;
    Quotes quotes;
    std::size_t number = 0;
    for (const auto& piece : code.pieces) {
        if (!piece.isExpression) {
            quotes.Read(piece.text);
            script += piece.text;
            continue;
        }
        if (quotes.IsVerbatim())
            throw base::Error(base::codes::kInvalidParams,
                              fmt::format("{{{{{}}}}} stands in a here-document with a quoted end: take the quotes off "
                                          "its first line",
                                          piece.text));
        const std::string name = fmt::format("quenrift_{}", number + 1);
        assignments += name + "=" + Quoted(values.at(number++)) + "\n";
        script += quotes.IsSingle() ? "'\"${" + name + "}\"'" : "${" + name + "}";
    }
    return assignments + script;
}

}  // namespace nodes
