#pragma once

#include <string_view>

#include "workflows/document/expression.h"

namespace engine {

// Tells where a value stands in a text that may hold JSON anywhere: `payload={"text": "{{x}}"}`. JSON begins with
// brackets that a quotation mark follows, and ends with the last of them. Reads only what the text's author wrote.
class JsonScanner {
public:
    void Read(std::string_view text) {
        for (const char c : text) Read(c);
    }
    workflows::Template::Place Place() const;
    // Tells that a value follows. True when a backslash stands before it that has nothing to escape yet.
    bool SkipValue();

private:
    void Read(char c);

    int open_ = 0;  // brackets
    bool is_json_ = false;
    bool is_string_ = false;
    bool is_escaping_ = false;
};

}  // namespace engine
