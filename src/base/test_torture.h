#pragma once

#include <cstdlib>
#include <iostream>
#include <random>
#include <string_view>

namespace base {

// The factor for time limits in tests: a sanitiser makes the program about that much slower.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr int kSlowdown = 10;
#else
inline constexpr int kSlowdown = 1;
#endif

inline bool IsLongTorture() {
    const char* wish = std::getenv("QUENRIFT_TORTURE");
    return wish && std::string_view(wish) == "long";
}

// How many times as long a random test runs in `./test deep`.
inline int TortureFactor() { return IsLongTorture() ? 15 : 1; }

// What a random test draws from: the same in every quick run, new in a long one, which shows the seed.
inline std::mt19937 TortureRandom() {
    unsigned seed = 1;
    if (IsLongTorture()) {
        seed = std::random_device()();
        std::cerr << "seed " << seed << std::endl;
    }
    return std::mt19937(seed);
}

}  // namespace base
