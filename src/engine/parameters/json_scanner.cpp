#include "engine/parameters/json_scanner.h"

#include <utility>

namespace engine {

workflows::Template::Place JsonScanner::Place() const {
    using enum workflows::Template::Place;
    if (is_string_) return JsonString;
    return is_json_ ? JsonValue : Text;
}

bool JsonScanner::SkipValue() { return std::exchange(is_escaping_, false); }

void JsonScanner::Read(char c) {
    if (is_string_) {
        if (!std::exchange(is_escaping_, c == '\\' && !is_escaping_)) is_string_ = c != '"';
    } else if (c == '{' || c == '[') {
        ++open_;
    } else if (c == '}' || c == ']') {
        if (open_ > 0) --open_;
        is_json_ = is_json_ && open_ > 0;
    } else if (c == '"') {
        is_json_ = is_string_ = open_ > 0;
    } else if (!is_json_ && std::string_view(" \t\r\n0123456789.,+-").find(c) == std::string_view::npos) {
        open_ = 0;  // numbers may come first: [1, "a"]
    }
}

}  // namespace engine
