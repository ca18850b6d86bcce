/*
 * Follows a text character by character to tell whether the next position is in a JSON string, at
 * a JSON value or in plain text. A string's unescaped characters go to an inner scanner, which
 * follows JSON inside the string the same way.
 */
#include "engine/parameters/json_scanner.h"

#include <utility>

namespace engine {

workflows::Template::Place JsonScanner::Place() const {
    using enum workflows::Template::Place;
    if (is_string_) return JsonString;
    return is_json_ || kind_ == Kind::Json ? JsonValue : Text;
}

bool JsonScanner::SkipValue() {
    if (!std::exchange(is_escaping_, false)) return false;
    inner_->Read('\\');
    return true;
}

void JsonScanner::Read(char c) {
    if (is_string_) {
        const bool is_blank = is_escaping_ && std::string_view("nrt").find(c) != std::string_view::npos;
        // A backslash is held back until its successor is known: \" passes on a quotation mark, \n
        // a blank.
        if (std::exchange(is_escaping_, c == '\\' && !is_escaping_)) inner_->Read(is_blank ? ' ' : c);
        else if (c == '"') is_string_ = false;
        else if (c != '\\') inner_->Read(c);
    } else if (c == '{' || c == '[') {
        ++open_;
        if (c == '{') ++braces_;
    } else if (c == '}' || c == ']') {
        if (open_ > 0) --open_;
        if (c == '}' && braces_ > 0) --braces_;
        is_json_ = is_json_ && open_ > 0;
    } else if (c == '"') {
        is_json_ = open_ > 0;
        // Within a string, an open brace suffices even after unquoted words have reset open_, as
        // in {a: "b"}.
        is_string_ = is_json_ || kind_ == Kind::Json || (kind_ == Kind::WithinString && braces_ > 0);
        if (is_string_) inner_ = std::make_unique<JsonScanner>(Kind::WithinString);
    } else if (!is_json_ && std::string_view(" \t\r\n0123456789.,+-").find(c) == std::string_view::npos) {
        // In [note "x"] the word shows that the bracket didn't begin JSON.
        open_ = 0;  // numbers may come first: [1, "a"]
    }
}

}  // namespace engine
