#include "ai/search/engines.h"

#include <algorithm>
#include <span>

#include "base/embedded.h"

// src/ai/search/services.json
std::span<const base::EmbeddedFile> SearchServiceFile();

namespace ai {

const std::vector<SearchEngine>& SearchEngines() {
    static const std::vector<SearchEngine> engines = [] {
        auto all = json::To<std::vector<SearchEngine>>(json::Parse(SearchServiceFile().front().bytes));
        std::erase_if(all, [](const SearchEngine& service) { return service.path.empty(); });
        return all;
    }();
    return engines;
}

const SearchEngine* FindSearchEngine(std::string_view key) {
    const auto found = std::ranges::find(SearchEngines(), key, &SearchEngine::key);
    return found == SearchEngines().end() ? nullptr : &*found;
}

}  // namespace ai
