#include "workflows/document/expression.h"

#include <algorithm>

#include "base/json/json_structure.h"
#include "base/text/characters.h"
#include "base/text/values.h"

namespace workflows {
namespace {

bool MayStandInside(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           std::string_view("_ \t\n\f\r.-*#()").find(c) != std::string_view::npos;
}

// Whether it begins with a node's id and "output". Behind them come names that people have chosen, such as a table's
// headings.
bool ReadsOutput(std::string_view expression) {
    const std::string_view id = expression.substr(0, expression.find('.'));
    return !id.empty() && id.find_first_of(" \t\n\f\r*#()") == id.npos &&
           expression.substr(id.size()).starts_with(".output.");
}

// The length of the letter or digit beyond ASCII with which a text begins, else 0.
std::size_t LengthOfLetter(std::string_view text) {
    const std::size_t length = text.empty() ? 0 : base::SequenceLength(text);
    return length > 1 && base::IsLetterOrDigit(text.substr(0, length)) ? length : 0;
}

// Where the characters end that may stand between the braces.
std::size_t EndOfExpression(std::string_view text, std::size_t begin) {
    const auto after_ascii = [&](std::size_t at) {
        while (at < text.size() && MayStandInside(text[at])) ++at;
        return at;
    };
    std::size_t end = after_ascii(begin);
    if (!ReadsOutput(base::Trim(text.substr(begin, end - begin)))) return end;
    while (const std::size_t length = LengthOfLetter(text.substr(end))) end = after_ascii(end + length);
    return end;
}

// Whether the text is an object, a list or a string once each expression is replaced by a number.
bool IsJson(const Template& text) {
    std::string filled;
    for (const Template::Piece& piece : text.pieces) filled += piece.isExpression ? "0" : piece.text;
    const std::string_view trimmed = base::Trim(filled);
    if (!trimmed.starts_with('"')) return json::ParseStructure(trimmed).has_value();
    const auto list = json::ParseStructure("[" + std::string(trimmed) + "]");
    return list && list->get_array().size() == 1;
}

}  // namespace

void MarkJsonPlaces(Template& text) {
    if (!text.HasExpressions() || !IsJson(text)) return;
    bool quoted = false;
    for (Template::Piece& piece : text.pieces) {
        if (piece.isExpression) {
            piece.place = quoted ? Template::Place::JsonString : Template::Place::JsonValue;
            continue;
        }
        for (std::size_t at = 0; at < piece.text.size(); ++at) {
            if (piece.text[at] == '\\') ++at;
            else if (piece.text[at] == '"') quoted = !quoted;
        }
    }
}

bool Template::HasExpressions() const {
    return std::any_of(pieces.begin(), pieces.end(), [](const Piece& piece) { return piece.isExpression; });
}

Template ParseTemplate(std::string_view text) {
    Template found;
    std::size_t plain = 0;  // where the current plain piece began
    const auto end_plain = [&](std::size_t end) {
        if (end > plain) found.pieces.push_back({std::string(text.substr(plain, end - plain)), false});
    };
    std::size_t open = text.find("{{");
    while (open != std::string_view::npos) {
        const std::size_t close = EndOfExpression(text, open + 2);
        if (text.substr(close, 2) == "}}") {
            end_plain(open);
            found.pieces.push_back({std::string(base::Trim(text.substr(open + 2, close - open - 2))), true});
            plain = close + 2;
            open = text.find("{{", plain);
        } else {
            // In "{{{a}}" the expression begins at the second brace.
            open = text.find("{{", close - 1);
        }
    }
    end_plain(text.size());
    MarkJsonPlaces(found);
    return found;
}

}  // namespace workflows
