/*
 * Writes a value as JSON over several lines. Append calls itself for what objects and lists hold,
 * one level deeper each time, and AppendList puts each item on a line of its own and then indents
 * the closing bracket.
 */
#include "base/json/indented.h"

namespace json {
namespace {

constexpr std::size_t kIndent = 2;

void Append(std::string& text, const Value& value, std::size_t depth);

// `append` adds one item without what separates it from others.
template <class List, class AppendItem>
void AppendList(std::string& text, const List& list, std::size_t depth, const AppendItem& append) {
    const char* separator = "";
    for (const auto& item : list) {
        // At depth 1 the items stand behind 4 spaces and the closing bracket behind 2.
        text.append(separator).append("\n").append((depth + 1) * kIndent, ' ');
        append(item);
        separator = ",";
    }
    text.append("\n").append(depth * kIndent, ' ');
}

void Append(std::string& text, const Value& value, std::size_t depth) {
    if (const Object* const object = value.if_object(); object && !object->empty()) {
        text += '{';
        AppendList(text, *object, depth, [&](const auto& member) {
            // Text quotes and escapes the key.
            text.append(Text(Value(member.key()))).append(": ");
            Append(text, member.value(), depth + 1);
        });
        text += '}';
    } else if (const Array* const array = value.if_array(); array && !array->empty()) {
        text += '[';
        AppendList(text, *array, depth, [&](const Value& item) { Append(text, item, depth + 1); });
        text += ']';
    } else {
        // Empty objects and lists come here too and stay on one line, as {} and [].
        text += Text(value);
    }
}

}  // namespace

std::string IndentedText(const Value& value) {
    std::string text;
    Append(text, value, 0);
    text += '\n';
    return text;
}

}  // namespace json
