#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <thread>

#include "base/error.h"
#include "base/files/file.h"
#include "base/json/json.h"
#include "scripts/processes/child.h"
#include "scripts/processes/resource_watchdog.h"
#include "scripts/scratch.h"

namespace scripts {
class Runner;
}

namespace ai {

// A running Chromium without a screen and with an empty profile. Whatever a page makes of it, it reaches no more than a
// script. It is driven through sockets without a name, so it opens no port, and ends when they close. Thread-safe.
class DevTools {
public:
    // `program` is the browser to prefer; "": as installed. Throws Error when it doesn't start.
    DevTools(scripts::Runner& runner, const std::string& program);
    ~DevTools();
    DevTools(const DevTools&) = delete;

    // What a wait depends on.
    struct Limits {
        std::chrono::steady_clock::time_point deadline;
        std::stop_token stop;
    };

    // The browser's own refusal of a command.
    struct Refused : base::Error {
        using base::Error::Error;
    };

    // Sends a command, and returns its result. Throws Refused, or another Error when the browser has ended or takes too
    // long.
    // `session` names a page.
    json::Object Call(const char* method, json::Object parameters, const Limits& limits,
                      const std::string& session = {});
    // Whether it has ended, or has said nothing for long although it was asked.
    bool IsLost();

private:
    void Read();
    void SetEnded();
    void Take(std::string_view message);

    std::optional<scripts::Scratch> profile_;
    base::File commands_;
    base::File answers_;
    scripts::ProcessTracker tracker_;
    std::optional<scripts::Child> child_;
    scripts::ResourceWatchdog watchdog_;
    std::optional<scripts::ResourceWatchdog::Hold> hold_;

    std::mutex write_mutex_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::int64_t last_id_ = 0;
    std::map<std::int64_t, std::optional<json::Object>> calls_;  // that wait, with their answers
    std::optional<std::chrono::steady_clock::time_point> silent_since_;
    std::atomic<bool> ended_ = false;
    std::thread reader_;
};

}  // namespace ai
