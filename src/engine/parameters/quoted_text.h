#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "workflows/document/expression.h"

namespace engine {

// A text within the quotes of code, such as `curl -d '{"name": "{{x}}"}'`, as the code's program will see it. Whoever
// reads the code puts it together, so that values keep JSON valid there, too, before they are made safe for the code.
class QuotedText {
public:
    void Add(char written);
    // The value stays where it is until `End`, which may change it.
    void AddValue(std::string& value);
    // Whether there is nothing but one value so far.
    bool IsOneValue() const { return text_.IsWhole(); }
    // Gives the whole text, and begins a new one. Only PostgreSQL knows arrays.
    std::string End(bool may_be_array = false);

private:
    workflows::Template text_;
    std::vector<std::string*> values_;
};

}  // namespace engine
