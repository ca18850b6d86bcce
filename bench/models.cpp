// How soon a piece of a language model's answer is handed on, by one stream and by many at once, and what that costs
// the "standard" runs beside them. The peer is a program of its own, which writes a piece every 20 ms into each stream.
//     build/bench_models [streams] [seconds]

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <semaphore>
#include <thread>
#include <vector>

#include "ai/bundle.h"
#include "ai/models/completions.h"
#include "ai/models/test_models.h"
#include "base/log/log.h"
#include "three_nodes.h"

namespace {

using Clock = std::chrono::steady_clock;
using Times = std::vector<double>;  // milliseconds

constexpr int kGap = 20;

// A piece starts with the peer's steady clock at sending, in nanoseconds. Both programs must run
// on one machine, where they share that clock; a difference of 3,500,000 becomes 3.5 ms.
double SinceSent(std::string_view piece) {
    long sent = 0;
    std::from_chars(piece.data(), piece.data() + piece.size(), sent);
    return static_cast<double>(Clock::now().time_since_epoch().count() - sent) / 1e6;
}

void Print(const char* what, Times times) {
    // Without times there is no last index to count from, so nothing is printed. Otherwise a part
    // is cut down to an index: of 1000 times the median is at 499 and p99 at 989.
    if (times.empty()) return;
    std::ranges::sort(times);
    const auto at = [&](double part) {
        return times[static_cast<std::size_t>(part * static_cast<double>(times.size() - 1))];
    };
    std::printf("%-32s %7zu: median %6.2f ms, p99 %6.2f ms\n", what, times.size(), at(0.5), at(0.99));
}

// The delays of all pieces.
Times Stream(ai::Completions& completions, ai::TestModels& peer, int streams, int seconds) {
    // One answer per stream is laid ready before any thread asks. Five seconds at a gap of 20 ms
    // make 250 pieces each.
    for (int stream = 0; stream < streams; ++stream)
        peer.Reply(json::Object{{"clock", seconds * 1000 / kGap}, {"gap", kGap}});
    // Each stream has a list of its own, so its callback needs no lock. The outer vector has its
    // full size before the threads start, as they keep references into it; they are joined before
    // the lists are merged.
    std::vector<Times> delays(static_cast<std::size_t>(streams));
    {
        std::vector<std::jthread> threads;
        for (Times& mine : delays)
            threads.emplace_back([&] {
                completions.Complete({.project = "p",
                                      .provider = "openai",
                                      .apiKey = "openai-key",
                                      .messages = {{"user", "Count"}},
                                      .onText = [&](std::string_view piece) { mine.push_back(SinceSent(piece)); }});
            });
    }
    Times all;
    for (const Times& each : delays) all.insert(all.end(), each.begin(), each.end());
    return all;
}

// One after another, as a single caller sees them.
Times Run(server::TestServices& services, const runs::StartRequest& wanted, int seconds) {
    Times times;
    const auto until = Clock::now() + std::chrono::seconds(seconds);
    // The clock is read once per round, for both the limit and the start of the run. A run begun
    // just before the limit is still waited for and counted.
    for (auto began = Clock::now(); began < until; began = Clock::now()) {
        std::binary_semaphore answered(0);
        services.runs.Call(wanted, [&](const runs::Result&) { answered.release(); });
        answered.acquire();
        times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - began).count());
    }
    return times;
}

}  // namespace

int main(int count, char** arguments) {
    const int streams = count > 1 ? std::atoi(arguments[1]) : 200;
    const int seconds = count > 2 ? std::atoi(arguments[2]) : 5;
    base::log::Open({.file = "/dev/null"});
    ai::TestModels peer;
    config::CmdFlag flag;
    // The services are built from this flag, so the peer has to be entered in it first.
    peer.Redirect(flag);
    const storage::TestDatabase home;
    server::TestServices services(home, flag);
    ai::Completions& completions = services.assembly.ai.completions;
    const runs::StartRequest wanted = bench::ThreeNodes(services, runs::kStandard);

    // The two figures taken alone come first, as the measure for the same work done side by side
    // below.
    Print("a piece, one stream", Stream(completions, peer, 1, seconds));
    Print("a standard run, no stream", Run(services, wanted, seconds));
    Times runs;
    // Runs and streams get the same number of seconds, so that they overlap. The thread writes
    // into `runs`, which may be read only after the join.
    std::jthread caller([&] { runs = Run(services, wanted, seconds); });
    const Times pieces = Stream(completions, peer, streams, seconds);
    caller.join();
    Print(("a piece, streams: " + std::to_string(streams)).c_str(), pieces);
    Print("a standard run beside them", runs);
}
