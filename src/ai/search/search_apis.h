#pragma once

#include <memory>

#include "ai/search/search.h"

namespace http {
class Client;
}

namespace ai {

// The two providers with an API. `url` is its base address.
std::unique_ptr<Searcher> NewYuanbaoSearcher(http::Client& client, const std::string& url, const SearchConfig& config);
std::unique_ptr<Searcher> NewDeepseekSearcher(http::Client& client, const std::string& url, const SearchConfig& config);

}  // namespace ai
