#include "nodes/code/filled_code.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/error.h"
#include "base/text/values.h"
#include "nodes/code/quote_scanner.h"
#include "nodes/code/shell_code.h"

namespace nodes {
namespace {

using Kind = Place::Kind;
using scripts::Language;

constexpr std::string_view kEndsQuotes = "would end the quotes around it";

[[noreturn]] void Refuse(std::string_view expression, std::string_view reason) {
    throw base::Error(base::codes::kInvalidParams,
                      fmt::format("the value of {{{{{}}}}} {}, so it could run as code: put the expression between "
                                  "ordinary quotes, or hand it over as a parameter",
                                  expression, reason));
}

// Whether the value is empty, a number, a boolean, or a list of these.
bool IsPlain(std::string_view value) {
    static const RE2 single(R"(|[-+]?\d+(\.\d+)?([eE][-+]?\d+)?|[Tt]rue|[Ff]alse|null|nil|None)");
    if (!value.starts_with('[')) return RE2::FullMatch(value, single);
    try {
        return value.find_first_of("\"{") == std::string_view::npos && json::Parse(value).is_array();
    } catch (const base::Error&) {
        return false;
    }
}

// Every special character becomes a numeric escape, not only those that would end these quotes: if the scanner has
// mistaken the kind of quotes, the script then fails instead of running injected code.
void AppendText(std::string& script, std::string_view value, Language language) {
    // In PHP it could lengthen the name of a variable before it, or be the end of a here-document.
    bool hides = language == Language::Php && !script.ends_with('[');
    for (const unsigned char c : value) {
        const bool is_harmless = c >= 0x80 || std::isalnum(c) ||
                                 std::string_view(" .,:@_-").find(static_cast<char>(c)) != std::string_view::npos;
        if (is_harmless && !hides) script += static_cast<char>(c);
        else if (language == Language::Lua) fmt::format_to(std::back_inserter(script), "\\{:03}", c);
        else fmt::format_to(std::back_inserter(script), "\\x{:02x}", c);
        hides = false;
    }
}

void AppendSimple(std::string& script, std::string_view value) {
    for (const char c : value) {
        if (c == '\'' || c == '\\') script += '\\';
        script += c;
    }
}

// How a value is written that stands outside quotes.
using WriteBare = std::string (*)(Language language, std::string_view expression, std::string_view value);

std::string BareInScript(Language language, std::string_view expression, std::string_view value) {
    value = base::Trim(value);
    if (!IsPlain(value)) Refuse(expression, "is no number and stands outside quotes");
    if (language == Language::Python && value == "true") return "True";
    if (language == Language::Python && value == "false") return "False";
    return std::string(value);
}

std::string BareInCondition(Language language, std::string_view /*expression*/, std::string_view value) {
    static const RE2 literal(R"(-?\d+(\.\d+)?([eE][-+]?\d+)?|true|false)");
    if (value.empty()) return "nil";
    if (RE2::FullMatch(base::Trim(value), literal)) return std::string(base::Trim(value));
    // The parentheses let a method follow, as in {{name}}:lower().
    std::string string = "(\"";
    AppendText(string, value, language);
    return string + "\")";
}

// A value that had to go in as it is.
struct Pasted {
    std::string_view expression;
    Place place;
    std::size_t begin;
    std::size_t end;

    // Also together with what stands before and after it.
    bool Spells(std::string_view script, std::string_view sign) const {
        if (sign.empty()) return false;
        const std::size_t reach = sign.size() - 1;
        return script.substr(0, end + reach).find(sign, begin - std::min(reach, begin - place.begin)) !=
               std::string_view::npos;
    }
    bool Escapes(std::string_view script) const {
        return Spells(script, place.end) || Spells(script, place.hole) || (place.isOneLine && Spells(script, "\n")) ||
               (place.hasEscapes && script.substr(begin, end - begin).ends_with('\\'));
    }
};

// The values as JSON needs them that the script holds between quotes.
std::vector<std::string> KeepJson(Language language, const workflows::Template& code, std::vector<std::string> values) {
    std::string script;
    QuoteScanner scanner(language);
    auto value = values.begin();
    for (const auto& piece : code.pieces) {
        const std::size_t begin = script.size();
        script += piece.isExpression ? "0" : piece.text;
        if (piece.isExpression) scanner.Add(*value++);
        else scanner.Read(script, begin);
    }
    scanner.Finish();
    return values;
}

std::string Fill(Language language, const workflows::Template& code, std::vector<std::string> values,
                 WriteBare write_bare) {
    values = KeepJson(language, code, std::move(values));
    std::string script;
    QuoteScanner scanner(language);
    std::vector<Pasted> pasted;
    std::size_t number = 0;
    for (const auto& piece : code.pieces) {
        const std::size_t begin = script.size();
        if (!piece.isExpression) {
            script += piece.text;
            scanner.Read(script, begin);
            continue;
        }
        std::string& value = values[number++];
        std::erase(value, '\0');
        const Place& place = scanner.Current();
        // In "C:\{{folder}}" the backslash is literal.
        const bool is_escaped = scanner.SkipValue();
        if (is_escaped && place.kind != Kind::Verbatim) script += '\\';
        else if (is_escaped && value.empty()) Refuse(piece.text, kEndsQuotes);
        switch (place.kind) {
            case Kind::Comment: script += ' '; break;
            case Kind::Text: AppendText(script, value, language); break;
            case Kind::Simple: AppendSimple(script, value); break;
            case Kind::Verbatim:
                script += value;
                pasted.push_back({piece.text, place, begin, script.size()});
                break;
            case Kind::Code:
                // Two minus signs mean something else.
                if (script.ends_with('-')) script += ' ';
                script += write_bare(language, piece.text, value);
        }
    }
    for (const Pasted& one : pasted)
        if (one.Escapes(script)) Refuse(one.expression, kEndsQuotes);
    return script;
}

}  // namespace

std::string FilledCode(Language language, const workflows::Template& code, std::vector<std::string> values) {
    return language == Language::Shell ? ShellCode(code, std::move(values))
                                       : Fill(language, code, std::move(values), BareInScript);
}

std::string FilledCondition(const workflows::Template& expression, std::vector<std::string> values) {
    for (std::string& value : values) value.resize(base::WithoutLineBreak(value).size());
    return Fill(Language::Lua, expression, std::move(values), BareInCondition);
}

}  // namespace nodes
