#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/files/files.h"
#include "base/json/json.h"

namespace engine {

// What a text becomes whose expressions all have the same value. A text that is refused has no result.
struct EscapingCase {
    std::string text;
    std::string value;
    std::string result;
    bool isRefused = false;
};

// The cases for one kind of text, which the editor's tests read, too.
inline std::vector<EscapingCase> EscapingCases(std::string_view kind) {
    constexpr const char* kFile = "src/engine/parameters/escaping_cases.json";
    const auto file = base::ReadFile(kFile);
    if (!file) {
        ADD_FAILURE() << "run the tests from the folder that holds " << kFile;
        return {};
    }
    std::vector<EscapingCase> cases;
    const json::Value all = json::Parse(*file);
    for (const json::Value& one : all.at(kind).as_array())
        cases.push_back({.text = json::To<std::string>(one.at(0)),
                         .value = json::To<std::string>(one.at(1)),
                         .result = one.at(2).is_null() ? "" : json::To<std::string>(one.at(2)),
                         .isRefused = one.at(2).is_null()});
    return cases;
}

}  // namespace engine
