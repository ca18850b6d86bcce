#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace ai {

// How a project searches the web.
struct WebSearchSetting {
    std::int64_t id = 0;
    std::string project;
    std::string provider;
    std::string yuanbaoApiKey;  // encrypted, like the next one
    std::string deepseekApiKey;
    bool fallbackBrowser = true;  // when the provider fails
    std::string yuanbaoOptions;   // JSON, or ""
    std::string deepseekOptions;
    std::string browserOptions;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"project"};
};
BOOST_DESCRIBE_STRUCT(WebSearchSetting, (),
                      (id, project, provider, yuanbaoApiKey, deepseekApiKey, fallbackBrowser, yuanbaoOptions,
                       deepseekOptions, browserOptions, createAt, updateAt))

// The searches of a project with one provider on one day.
struct WebSearchUsage {
    std::int64_t id = 0;
    std::string project;
    std::string provider;
    std::string date;  // "2026-03-02", local
    std::int64_t success = 0;
    std::int64_t fail = 0;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WebSearchUsage, (), (id, project, provider, date, success, fail, updateAt))

}  // namespace ai
