#pragma once

#include <chrono>
#include <cstdint>

#include "engine/node.h"

namespace ai {

// What a node remembers of its conversations, as its settings say: the same ones for each kind of node.
struct MemorySettings {
    explicit MemorySettings(const engine::Settings& settings)
        : isKept(settings.Flag("enable_conversion_history")),
          sumsUp(settings.Flag("enable_memory_compression")),
          maxRows(settings.Integer("chat_history_rounds")),
          age(settings.Integer("chat_history_time") == 0 ? kUsualMinutes : settings.Integer("chat_history_time")) {}

    bool isKept;  // or does each run stand alone?
    bool sumsUp;  // in place of the limits below
    std::int64_t maxRows;
    std::chrono::minutes age;

private:
    static constexpr std::int64_t kUsualMinutes = 60;
};

}  // namespace ai
