#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace ai {

// A search engine that the browser asks, as services.json beside this file describes it.
struct SearchEngine {
    std::string key;
    std::string name;
    bool requiresIntl = false;  // can't be reached from within China
    std::string path;           // of a search, up to the keyword
    std::string results;        // the CSS selector of one result
    std::string latinName;      // for readers of other scripts than Chinese
};
BOOST_DESCRIBE_STRUCT(SearchEngine, (), (key, name, requiresIntl, path, results, latinName))

const std::vector<SearchEngine>& SearchEngines();
// nullptr for an unknown one.
const SearchEngine* FindSearchEngine(std::string_view key);

}  // namespace ai
