#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "workflows/document/expression.h"

// How a value enters a text: it never changes the shape of what the text's author wrote, and otherwise arrives as it
// is. escaping_cases.json shows it for every kind of text, and binds the editor's preview and all kinds of code, too.
namespace engine {

// A text with the values of its expressions, one for each in their order, written as `escaping` says: see
// workflows::NodeSetting and EscapingFor. Throws Error for a value that would lead an address out of its path.
std::string FillText(const workflows::Template& text, std::vector<std::string> values, std::string_view escaping);

// How values are written into a body with this Content-Type. "form": percent-encoded, except for finished pairs. "xml":
// with entities, except for elements. "": as into any other text.
std::string_view EscapingFor(std::string_view content_type);

// PostgreSQL writes an array as {"a", "b"}, in whose strings a backslash only keeps the next character as it is.
enum class Notation : std::uint8_t { Json, PostgresArray };

// The values as they are written into a text that may hold JSON, or is an array. It stays valid and gets no further
// members.
std::vector<std::string> WriteValues(const workflows::Template& text, std::vector<std::string> values,
                                     Notation notation = Notation::Json);

}  // namespace engine
