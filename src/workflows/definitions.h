#pragma once

#include <cstddef>
#include <list>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

#include "workflows/document/definition.h"
#include "workflows/workflows.h"

namespace workflows {

// Before the digest of a version, this stands for its document wherever a run keeps one.
inline constexpr std::string_view kByDigest = "md5#";

// The documents that runs use, parsed once and shared. An LRU cache limited by memory; an evicted definition lives on
// while runs hold it.
class Definitions {
public:
    Definitions(Workflows& workflows, const NodeTypes& types, std::size_t max_bytes = std::size_t(64) << 20)
        : workflows_(workflows), types_(types), max_bytes_(max_bytes) {}

    // `apps` is what the run's row has: "md5#" and a digest, or the document's own text. Throws Error with a text for
    // the workflow's author.
    DefinitionPtr Get(std::string_view apps);
    const NodeTypes& Types() const { return types_; }

private:
    struct Entry {
        std::string apps;
        DefinitionPtr definition;
        std::size_t bytes;
    };
    DefinitionPtr Find(std::string_view apps);
    DefinitionPtr Keep(std::string_view apps, DefinitionPtr definition);

    Workflows& workflows_;
    const NodeTypes& types_;
    const std::size_t max_bytes_;
    std::mutex mutex_;
    std::list<Entry> entries_;  // most recently used first
    std::unordered_map<std::string_view, std::list<Entry>::iterator> by_apps_;
    std::size_t bytes_ = 0;
};

}  // namespace workflows
