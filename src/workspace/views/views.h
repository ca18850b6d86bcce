#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace workspace {

// The mails and the pages that people see outside the editor, written in Mustache. Whoever runs the server may replace
// one by a file of the same name in its folder "views".
class Views {
public:
    explicit Views(std::filesystem::path folder) : folder_(std::move(folder)) {}

    // Fills in texts, lists of texts, and lists of objects that hold texts. An empty one counts as missing. "{{Name}}"
    // escapes a text as HTML.
    std::string Fill(std::string_view name, const json::Object& values) const;

private:
    std::string Read(std::string_view name) const;

    const std::filesystem::path folder_;
};

}  // namespace workspace
