#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "workflows/document/expression.h"

namespace engine {

// Tells where a value stands in a text that may hold JSON anywhere: `payload={"text": "{{x}}"}`. JSON begins with
// brackets that a quotation mark follows, and ends with the last of them. Reads only what the text's author wrote.
class JsonScanner {
public:
    // A text that lies within a JSON string may also be another language's, such as GraphQL: quotation marks between
    // braces then begin strings, too.
    enum class Kind : std::uint8_t { AnyText, Json, WithinString };

    explicit JsonScanner(Kind kind) : kind_(kind) {}

    void Read(std::string_view text) {
        for (const char c : text) Read(c);
    }
    workflows::Template::Place Place() const;
    // Tells that a value follows. True when a backslash stands before it that has nothing to escape yet.
    bool SkipValue();
    // Of the text that the current string holds, as its reader will see it.
    JsonScanner& Inner() { return *inner_; }

private:
    void Read(char c);

    Kind kind_;
    int open_ = 0;  // brackets that may begin JSON
    int braces_ = 0;
    bool is_json_ = false;
    bool is_string_ = false;
    bool is_escaping_ = false;
    std::unique_ptr<JsonScanner> inner_;
};

}  // namespace engine
