#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

// A setting's text with its expressions filled in, which still tells what the node's author has written out. That
// counts, too, which people keep in the project's environment variables.
struct FilledText {
    // Where the value of an expression begins and ends.
    struct Value {
        std::size_t begin = 0;
        std::size_t end = 0;
    };

    std::string setting;  // its key
    std::string text;
    std::vector<Value> values = {};  // in their order

    bool IsWrittenOut() const { return values.empty(); }
    // How it begins as far as its author has written it out.
    std::string_view Beginning() const;

    // Its parts between these characters, without blanks around them.
    std::vector<FilledText> Split(char separator) const;
    // The texts of the list that it holds, or itself without blanks around it. None when it is empty.
    std::vector<FilledText> Elements() const;

private:
    FilledText Part(std::size_t begin, std::size_t end) const;
};

}  // namespace engine
