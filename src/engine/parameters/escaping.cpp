#include "engine/parameters/escaping.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/error.h"
#include "base/json/json_structure.h"
#include "base/text/values.h"

namespace engine {
namespace {

using workflows::Template;
using Pieces = std::span<const Template::Piece>;

constexpr auto kNowhere = std::string_view::npos;

// Keeps a value inside the quotes that its author has put around the expression, and JSON valid: there an apostrophe
// has no escape, and an object or a list needs no quotes.
void AppendEscaped(std::string& text, std::string_view value, Template::Place place) {
    if (place == Template::Place::JsonValue && json::ParseStructure(value)) {
        text += value;
        return;
    }
    const bool is_json = place == Template::Place::JsonString;
    for (const char c : value) {
        switch (c) {
            case '\\': text += "\\\\"; break;
            case '"': text += "\\\""; break;
            case '\'': text += is_json ? "'" : "\\'"; break;
            case '\n': text += "\\n"; break;
            case '\r': text += "\\r"; break;
            case '\t': text += "\\t"; break;
            case '\b': text += "\\b"; break;
            case '\f': text += "\\f"; break;
            case '\0': break;
            default:
                if (is_json && static_cast<unsigned char>(c) < ' ') text += fmt::format("\\u{:04x}", int{c});
                else text += c;
        }
    }
}

// Whether JSON lacks a member's value or an element between these parts.
bool LacksValue(std::string_view before, std::string_view after) {
    before = base::Trim(before);
    after = base::Trim(after);
    if (before.ends_with('[')) return after.starts_with(',');
    return (before.ends_with(':') || before.ends_with(',')) && after.find_first_of(",]}") == 0;
}

// JSON that isn't one object or list: a single string, or several objects with a line each.
bool ResemblesJson(const Template& text) {
    std::string filled;
    for (const Template::Piece& piece : text.pieces) filled += piece.isExpression ? "0" : piece.text;
    const std::string_view trimmed = base::Trim(filled);
    const auto first = trimmed.find_first_not_of("[{ \t\r\n");
    if (first == kNowhere || trimmed[first] != '"') return false;
    return first > 0 || json::ParseStructure(fmt::format("{{\"\":{}}}", trimmed));
}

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
        const std::string& value = *next++;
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

}  // namespace

std::string FillText(const Template& text, const std::vector<std::string>& values, std::string_view escaping) {
    if (escaping == "url") return FillUrl(text, values);
    const bool resembles_json = escaping == "json" && ResemblesJson(text);
    std::string filled;
    auto next = values.begin();
    for (Pieces rest = text.pieces; !rest.empty();) {
        const Template::Piece& piece = rest.front();
        rest = rest.subspan(1);
        if (!piece.isExpression) {
            filled += piece.text;
            continue;
        }
        const std::string& value = *next++;
        const bool is_json_value = piece.place == Template::Place::JsonValue;
        if (escaping == "none") filled += value;
        else if (is_json_value && value.empty() && LacksValue(filled, rest.front().text)) filled += "null";
        else if (escaping != "json" || piece.place != Template::Place::Text) AppendEscaped(filled, value, piece.place);
        else if (resembles_json) AppendEscaped(filled, value, Template::Place::JsonString);
        else filled += value;
    }
    return filled;
}

}  // namespace engine
