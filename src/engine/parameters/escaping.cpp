#include "engine/parameters/escaping.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <span>
#include <utility>

#include "base/error.h"
#include "base/json/json_structure.h"
#include "base/text/values.h"
#include "engine/parameters/json_scanner.h"
#include "engine/parameters/xml_values.h"

namespace engine {
namespace {

using workflows::Template;
using Pieces = std::span<const Template::Piece>;

constexpr auto kNowhere = std::string_view::npos;

// What stands beside an expression: a text, or another value.
std::string_view Beside(const Template& text, std::size_t at) {
    if (at >= text.pieces.size()) return {};
    return text.pieces[at].isExpression ? "0" : std::string_view(text.pieces[at].text);
}

bool IsJson(const Template& text) {
    return std::ranges::any_of(text.pieces, [](const auto& piece) { return piece.place != Template::Place::Text; });
}

// Whether JSON lacks a member's value or an element between these parts.
bool LacksValue(std::string_view before, std::string_view after) {
    before = base::Trim(before);
    after = base::Trim(after);
    if (before.ends_with('[')) return after.starts_with(',');
    return (before.ends_with(':') || before.ends_with(',')) && after.find_first_of(",]}") == 0;
}

bool IsOneJsonValue(const std::string& value) {
    const auto list = json::ParseStructure("[" + value + "]");
    return list && list->get_array().size() == 1;
}

std::string InJsonString(std::string_view value) {
    std::string text;
    for (const char c : value) {
        switch (c) {
            case '\\': text += "\\\\"; break;
            case '"': text += "\\\""; break;
            case '\n': text += "\\n"; break;
            case '\r': text += "\\r"; break;
            case '\t': text += "\\t"; break;
            case '\b': text += "\\b"; break;
            case '\f': text += "\\f"; break;
            case '\0': break;
            default:
                if (static_cast<unsigned char>(c) < ' ') text += fmt::format("\\u{:04x}", int{c});
                else text += c;
        }
    }
    return text;
}

// An array's string knows no "\n".
std::string InArrayString(std::string_view value) {
    std::string text;
    for (const char c : value) {
        if (c == '\\' || c == '"') text += '\\';
        if (c != '\0') text += c;
    }
    return text;
}

// The author has left out the quotes, so a number, an object and a list stay what they are. Any other text becomes a
// string.
std::string AsJsonValue(const std::string& value) {
    return IsOneJsonValue(value) ? value : '"' + InJsonString(value) + '"';
}

// Without a quotation mark or a brace, "[{{x}}]" may be a list or a text in brackets. Words fit both.
bool MayBePlain(const Template& text) {
    return std::ranges::all_of(text.pieces, [](const Template::Piece& piece) {
        return piece.isExpression || piece.text.find_first_of("\"{") == kNowhere;
    });
}
bool IsWord(std::string_view value) { return value.find_first_of("\"\\,:[]{}") == kNowhere; }

void AppendPercentEncoded(std::string& url, std::string_view value, std::string_view kept = {}) {
    for (const char c : value) {
        const bool is_unreserved = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                                   std::string_view("-._~").find(c) != kNowhere;
        if (is_unreserved || kept.find(c) != kNowhere) url += c;
        else if (c != '\0') url += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
}

// Whether the author has written no more of the host in the pieces that are still to come.
bool EndsHost(Pieces rest) {
    const auto written = std::ranges::find(rest, false, &Template::Piece::isExpression);
    return written == rest.end() || written->text.find_first_of("/?#") == 0;
}

enum class UrlPart { Beginning, Host, Path, WholeQuery, Query };

// Where a value stands that follows `url` and is followed by `rest`.
UrlPart PartOf(std::string_view url, std::string_view value, Pieces rest) {
    if (url.empty()) return UrlPart::Beginning;
    if (const auto query = url.find_first_of("?#"); query != kNowhere) {
        const bool is_whole = url.substr(query) == "?" && (rest.empty() || rest.front().text.starts_with('#'));
        return is_whole ? UrlPart::WholeQuery : UrlPart::Query;
    }
    const auto scheme = url.find("://");
    const std::size_t host = scheme == kNowhere ? 0 : scheme + 3;
    if (url.find('/', host) != kNowhere) return UrlPart::Path;
    if (!EndsHost(rest)) return UrlPart::Host;
    if (host == url.size()) return UrlPart::Beginning;
    return value.starts_with('/') ? UrlPart::Path : UrlPart::Host;
}

// Whether the path has a segment ".." that touches the characters from `begin` to `end`.
bool LeadsUp(std::string_view url, std::size_t begin, std::size_t end) {
    const std::size_t from = url.rfind('/', begin);
    const std::string segments = std::string(url.substr(from, url.find_first_of("/?#", end) - from)) + '/';
    return segments.find("/../") != kNowhere;
}

std::string FillUrl(const Template& text, const std::vector<std::string>& values) {
    struct InPath {
        std::string_view expression;
        std::size_t begin;
        std::size_t end;
    };
    std::vector<InPath> in_path;
    std::string url;
    auto next = values.begin();
    for (Pieces rest = text.pieces; !rest.empty();) {
        const Template::Piece& piece = rest.front();
        rest = rest.subspan(1);
        if (!piece.isExpression) {
            url += piece.text;
            continue;
        }
        const std::string_view value = base::WithoutLineBreak(*next++);
        const std::size_t begin = url.size();
        switch (PartOf(url, value, rest)) {
            case UrlPart::Beginning: url += value; break;
            case UrlPart::Host: AppendPercentEncoded(url, value, ":[]"); break;
            case UrlPart::Path:
                AppendPercentEncoded(url, value, "/");
                in_path.push_back({piece.text, begin, url.size()});
                break;
            case UrlPart::WholeQuery:
                for (const char c : value) url += c == '#' ? std::string_view("%23") : std::string_view(&c, 1);
                break;
            case UrlPart::Query: AppendPercentEncoded(url, value); break;
        }
    }
    // Checked only now: a value may also form such a segment together with the text next to it.
    for (const auto& [expression, begin, end] : in_path)
        if (LeadsUp(url, begin, end))
            throw base::Error(base::codes::kInvalidParams,
                              fmt::format("the value of {{{{{}}}}} puts \"..\" into the address's path", expression));
    return url;
}

// Whether the expression at `at` is all that stands between two "&". Its author passes finished pairs there.
bool IsWholePair(const Template& text, std::size_t at) {
    const std::string before = (at <= 1 ? "&" : "") + std::string(Beside(text, at - 1));
    const std::string after = std::string(Beside(text, at + 1)) + (at + 2 >= text.pieces.size() ? "&" : "");
    return base::Trim(before).ends_with('&') && base::Trim(after).starts_with('&');
}

// As an earlier step has encoded it, which was the only way for a long time.
bool IsPercentEncoded(const std::string& value) {
    static const re2::RE2 encoded("(?:[\\w.~+-]|%[0-9A-Fa-f]{2})+");
    return value.find('%') != kNowhere && re2::RE2::FullMatch(value, encoded);
}

std::vector<std::string> WriteFormValues(const Template& text, std::vector<std::string> values) {
    auto value = values.begin();
    for (std::size_t at = 0; at < text.pieces.size(); ++at) {
        if (!text.pieces[at].isExpression) continue;
        if (!IsWholePair(text, at) && !IsPercentEncoded(*value))
            AppendPercentEncoded(*value, std::exchange(*value, {}));
        ++value;
    }
    return values;
}

}  // namespace

std::vector<std::string> WriteValues(const Template& text, std::vector<std::string> values, Notation notation) {
    const bool is_array = notation == Notation::PostgresArray;
    const bool may_be_plain = MayBePlain(text);
    JsonScanner scanner(IsJson(text) ? JsonScanner::Kind::Json : JsonScanner::Kind::AnyText);
    auto value = values.begin();
    for (std::size_t at = 0; at < text.pieces.size(); ++at) {
        const Template::Piece& piece = text.pieces[at];
        if (!piece.isExpression) {
            scanner.Read(piece.text);
            continue;
        }
        // A string may hold JSON that has strings of its own: {"content": "{\"text\": \"{{x}}\"}"}. In each of them, a
        // backslash before the value is literal: "C:\{{x}}".
        std::vector<std::string_view> strings;
        JsonScanner* place = &scanner;
        for (; place->Place() == Template::Place::JsonString; place = &place->Inner())
            strings.push_back(place->SkipValue() ? "\\" : "");
        if (place->Place() == Template::Place::JsonValue) {
            if (value->empty()) *value = LacksValue(Beside(text, at - 1), Beside(text, at + 1)) ? "null" : "";
            else if (is_array && strings.empty()) *value = '"' + InArrayString(*value) + '"';
            else if (!may_be_plain || !IsWord(*value)) *value = AsJsonValue(*value);
        }
        for (; !strings.empty(); strings.pop_back())
            *value = fmt::format("{}{}", strings.back(),
                                 is_array && strings.size() == 1 ? InArrayString(*value) : InJsonString(*value));
        ++value;
    }
    return values;
}

std::string FillText(const Template& text, std::vector<std::string> values, std::string_view escaping) {
    if (escaping == "url") return FillUrl(text, values);
    if (escaping != "none") values = WriteValues(text, std::move(values));
    // Many services take JSON under any Content-Type.
    if (escaping == "form" && !IsJson(text)) values = WriteFormValues(text, std::move(values));
    if (escaping == "xml" && !IsJson(text)) values = WriteXmlValues(text, std::move(values));
    std::string filled;
    auto next = values.begin();
    for (const Template::Piece& piece : text.pieces) filled += piece.isExpression ? *next++ : piece.text;
    return filled;
}

std::string_view EscapingFor(std::string_view content_type) {
    const std::string type = base::Lower(base::Trim(content_type.substr(0, content_type.find(';'))));
    if (type == "application/x-www-form-urlencoded") return "form";
    return type == "text/xml" || type == "application/xml" || type.ends_with("+xml") ? "xml" : "";
}

}  // namespace engine
