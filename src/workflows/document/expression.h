#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace workflows {

// A parameter's text, cut into plain pieces and the expressions between double braces. Blanks around an expression
// don't belong to it.
struct Template {
    // The context of an expression. A text counts as JSON when it parses as an object, a list or a string once each
    // expression is replaced by a number.
    enum class Place { Text, JsonString, JsonValue };
    struct Piece {
        std::string text;
        bool isExpression = false;
        Place place = Place::Text;
    };
    std::vector<Piece> pieces;

    bool HasExpressions() const;
    // One expression and nothing else: its value stays unescaped.
    bool IsWhole() const { return pieces.size() == 1 && pieces[0].isExpression; }
};

Template ParseTemplate(std::string_view text);

// Sets the expressions' places, in a template that was put together otherwise.
void MarkJsonPlaces(Template& text);

}  // namespace workflows
