// How many runs of three nodes the engines bring to their end in a second. "fast" ones are started by as many threads
// as the machine has cores, "standard" ones by 64 callers who each wait for the end of theirs before they start the
// next.
//     build/bench_runs [seconds]

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <semaphore>
#include <thread>
#include <vector>

#include "base/log/log.h"
#include "three_nodes.h"

namespace {

using Clock = std::chrono::steady_clock;

void Measure(server::TestServices& services, std::string_view engine, unsigned callers, std::chrono::seconds duration) {
    const runs::StartRequest wanted = bench::ThreeNodes(services, engine);
    std::atomic<long> ended = 0;
    std::atomic<long> wrong = 0;
    const auto until = Clock::now() + duration;
    {
        std::vector<std::jthread> threads;
        for (unsigned caller = 0; caller < callers; ++caller)
            threads.emplace_back([&] {
                std::binary_semaphore answered(0);
                while (Clock::now() < until) {
                    services.runs.Call(wanted, [&](const runs::Result& run) {
                        if (run.output != bench::kOutput) ++wrong;
                        ++ended;
                        answered.release();
                    });
                    answered.acquire();
                }
            });
    }
    std::printf("%-8s %3u callers: %8.0f runs/s%s\n", std::string(engine).c_str(), callers,
                static_cast<double>(ended) / static_cast<double>(duration.count()), wrong ? "  WRONG RESULTS" : "");
}

}  // namespace

int main(int count, char** arguments) {
    const std::chrono::seconds duration(count > 1 ? std::atoi(arguments[1]) : 3);
    base::log::Open({.file = "/dev/null"});
    const storage::TestDatabase home;
    server::TestServices services(home);
    Measure(services, runs::kFast, std::thread::hardware_concurrency(), duration);
    Measure(services, runs::kStandard, 1, duration);
    Measure(services, runs::kStandard, 64, duration);
}
