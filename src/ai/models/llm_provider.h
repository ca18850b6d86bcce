#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace ai {

// Which models of one provider a project uses.
struct LLMProvider {
    std::int64_t id = 0;
    std::string project;
    std::string provider;
    std::string defaultModel;
    std::string visionModel;
    std::string fastModel;
    std::int64_t maxOutputTokens = 0;  // 0: the model's own limit
    base::Time createAt;
    base::Time updateAt;  // the newest row names the project's provider

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"project", "provider"};
};
BOOST_DESCRIBE_STRUCT(LLMProvider, (),
                      (id, project, provider, defaultModel, visionModel, fastModel, maxOutputTokens, createAt,
                       updateAt))

}  // namespace ai
