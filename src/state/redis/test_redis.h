/*
 * Helps tests that talk to a Redis server: it polls for an outcome that arrives late, times a
 * piece of work, and takes the server's address from the environment.
 */
#pragma once

#include <gtest/gtest.h>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "state/redis/redis_connection.h"
#include "storage/test_relay.h"

namespace state {

using namespace std::chrono_literals;
using Link = storage::TestRelay::State;

template <class Condition>
bool Eventually(Condition condition, std::chrono::milliseconds limit = 10s) {
    // The condition is tried before the clock, so one that already holds never sleeps.
    for (const auto end = std::chrono::steady_clock::now() + limit; !condition(); std::this_thread::sleep_for(2ms))
        if (std::chrono::steady_clock::now() > end) return false;
    return true;
}

template <class Work>
std::chrono::milliseconds TimeOf(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
}

inline RedisAddress TestRedisAddress() {
    std::vector<std::string> parts;
    boost::split(parts, std::string(std::getenv("QUENRIFT_TEST_REDIS")), boost::is_any_of(":"));
    // For example "localhost:6379:word" gives host, port and password; with fewer than three parts
    // `at` throws.
    return {parts.at(0), parts.at(1), parts.at(2)};
}

}  // namespace state
