// A search in the vectors of a large knowledge base, beside reading as many bytes from memory.
//     build/bench_knowledge
// Both take turns, since other work on the machine slows them alike; the quickest tenth tells most.
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <thread>
#include <vector>

#include "ai/knowledge/vectors.h"

namespace {

using Clock = std::chrono::steady_clock;

// Rows times dimension times four bytes: 614,400,000 bytes that a search has to go through.
constexpr std::size_t kRows = 100'000;
constexpr std::size_t kDimension = 1536;
constexpr std::size_t kReaders = 4;  // as many as search

std::uint64_t Sum(const std::uint64_t* begin, const std::uint64_t* end) {
    // Eight independent sums let the processor add several words at a time, so that memory and not
    // the adding sets the pace. Up to seven words at the end would be left out, but each thread's
    // share here, 76,800,000 or 19,200,000 words, divides by eight.
    std::uint64_t sums[8] = {};
    for (; end - begin >= 8; begin += 8)
        for (std::size_t lane = 0; lane < 8; ++lane) sums[lane] += begin[lane];
    std::uint64_t sum = 0;
    for (const std::uint64_t one : sums) sum += one;
    return sum;
}

// Touches every byte.
std::uint64_t ReadAll(const std::vector<float>& numbers, std::size_t readers) {
    const auto* const words = reinterpret_cast<const std::uint64_t*>(numbers.data());
    const std::size_t count = numbers.size() / 2;
    std::vector<std::uint64_t> sums(readers);
    {
        std::vector<std::jthread> threads;
        // Neighbours share a bound, so the parts leave no gap and don't overlap. Each thread
        // writes only its own sum, and the block joins them all before these are added up.
        for (std::size_t at = 0; at < readers; ++at)
            threads.emplace_back(
                [&, at] { sums[at] = Sum(words + count * at / readers, words + count * (at + 1) / readers); });
    }
    std::uint64_t sum = 0;
    for (const std::uint64_t one : sums) sum += one;
    return sum;
}

}  // namespace

int main() {
    std::vector<float> numbers(kRows * kDimension);
    std::uint32_t random = 1;
    for (float& number : numbers) {
        // The fixed seed gives the same numbers each time. The top 24 bits fit a float exactly and
        // land in -0.5 up to, but not including, 0.5: the first value is about -0.264.
        random = random * 1664525 + 1013904223;
        number = static_cast<float>(random >> 8) / float(1 << 24) - 0.5F;
    }
    std::string name = (std::filesystem::temp_directory_path() / "vectors-XXXXXX").string();
    // Its name is removed at once, so the file lasts only as long as the descriptor and leaves
    // nothing behind.
    const base::File file(::mkstemp(name.data()));
    ::unlink(name.c_str());
    const std::string_view bytes(reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(float));
    if (!file.WriteAll(bytes)) return 1;
    // A copy of row 4711 itself, so the nearest row is known beforehand.
    const std::span<const float> wanted(&numbers[kDimension * 4711], kDimension);

    std::uint64_t sum = 0;
    bool found = true;
    struct {
        const char* name;
        std::function<void()> work;
        std::vector<double> times = {};
    } all[] = {
        {"search", [&] { found &= ai::FindNearest(file, bytes.size(), kRows, wanted, 20).front().row == 4711; }},
        {"reading by as many threads", [&] { sum += ReadAll(numbers, kReaders); }},
        {"reading by one thread", [&] { sum += ReadAll(numbers, 1); }},
    };
    for (int round = 0; round < 50; ++round)
        for (auto& one : all) {
            const auto start = Clock::now();
            one.work();
            one.times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
        }
    for (auto& one : all) {
        std::ranges::sort(one.times);
        // Of 50 sorted times these are the sixth and the twenty-sixth.
        fmt::print("{:28} {:8.1f} ms, median {:8.1f} ms\n", one.name, one.times[one.times.size() / 10],
                   one.times[one.times.size() / 2]);
    }
    // Using the sum keeps the compiler from dropping the reads.
    return found && sum != 0 ? 0 : 1;
}
