#include "engine/parameters/xml_values.h"

#include <expat.h>
#include <fmt/format.h>
#include <re2/re2.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <memory>
#include <string_view>

namespace engine {
namespace {

constexpr std::string_view kCdataEnd = "]]>";

// What ends the tag, comment or CDATA section in which a value behind `written` stands; "" when it stands in none.
// `end` is the same for the beginning of `written`.
std::string_view OpenMarkup(std::string_view end, std::string_view written) {
    constexpr std::pair<std::string_view, std::string_view> kMarkup[] = {
        {"<![CDATA[", kCdataEnd}, {"<!--", "-->"}, {"<", ">"}};
    while (true) {
        const auto at = written.find(end.empty() ? "<" : end);
        if (at == written.npos) return end;
        written.remove_prefix(at);
        if (end.empty()) {
            const auto* const markup =
                std::ranges::find_if(kMarkup, [&](const auto& each) { return written.starts_with(each.first); });
            written.remove_prefix(markup->first.size());
            end = markup->second;
        } else {
            written.remove_prefix(end.size());
            end = {};
        }
    }
}

// Whether it is well-formed within an element, and has elements or CDATA sections of its own. Strangers write such
// values, and Expat takes no longer for many attributes: libxml2 would compare each with all others.
bool HoldsMarkup(const std::string& value) {
    if (value.find('<') == value.npos) return false;
    const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser(XML_ParserCreate("UTF-8"), XML_ParserFree);
    if (!parser) throw std::bad_alloc();
    int elements = 0;
    XML_SetUserData(parser.get(), &elements);
    XML_SetStartElementHandler(parser.get(),
                               [](void* count, const XML_Char*, const XML_Char**) { ++*static_cast<int*>(count); });
    XML_SetStartCdataSectionHandler(parser.get(), [](void* count) { ++*static_cast<int*>(count); });
    const std::string element = fmt::format("<x>{}</x>", value);
    return XML_Parse(parser.get(), element.data(), static_cast<int>(element.size()), XML_TRUE) == XML_STATUS_OK &&
           elements > 1;
}

// XML can't hold other control characters, not even as entities.
bool FitsXml(char c) { return static_cast<unsigned char>(c) >= ' ' || c == '\t' || c == '\n' || c == '\r'; }

// As an earlier step has written it, which was the only way for a long time.
bool HasEntities(std::string_view value) {
    static const re2::RE2 written("(?:[^&<>\"']|&(?:#\\d+|#x[\\da-fA-F]+|amp|lt|gt|quot|apos);)+");
    return value.find('&') != value.npos && re2::RE2::FullMatch(re2::StringPiece(value.data(), value.size()), written);
}

std::string AsText(std::string_view value) {
    if (HasEntities(value)) return std::string(value);
    std::string text;
    for (const char c : value) {
        switch (c) {
            case '&': text += "&amp;"; break;
            case '<': text += "&lt;"; break;
            case '>': text += "&gt;"; break;
            case '"': text += "&quot;"; break;
            case '\'': text += "&apos;"; break;
            default:
                if (FitsXml(c)) text += c;
        }
    }
    return text;
}

// A CDATA section knows no entities. An end within the value is spread over two sections.
std::string InCdata(std::string value) {
    std::erase_if(value, [](char c) { return !FitsXml(c); });
    boost::replace_all(value, kCdataEnd, "]]]]><![CDATA[>");
    return value;
}

}  // namespace

std::vector<std::string> WriteXmlValues(const workflows::Template& text, std::vector<std::string> values) {
    std::string_view end;
    auto value = values.begin();
    for (const auto& piece : text.pieces) {
        if (!piece.isExpression) {
            end = OpenMarkup(end, piece.text);
            continue;
        }
        // A document begins with markup, so a value at its beginning is some.
        const bool is_markup = &piece == text.pieces.data() || (end.empty() && HoldsMarkup(*value));
        if (end == kCdataEnd) *value = InCdata(std::move(*value));
        else if (!is_markup) *value = AsText(*value);
        ++value;
    }
    return values;
}

}  // namespace engine
