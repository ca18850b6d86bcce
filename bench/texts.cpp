// What the helpers for texts from outside take for the worst texts we know, and for four times as much. Where the time
// grows much more than that, a stranger can keep the server busy.
//     bench_texts [kilobytes]
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <string>

#include "base/text/characters.h"
#include "base/text/search.h"

namespace {

using Clock = std::chrono::steady_clock;

std::string Repeated(std::string_view part, std::size_t size) {
    std::string text;
    while (text.size() < size) text += part;
    return text;
}

// Nearly the text's beginning, at each of its places.
std::string Nearly(std::string text, std::size_t different) {
    text[different] = 'b';
    return text;
}

const struct {
    const char* what;
    void (*work)(std::size_t size);
} kCases[] = {
    {"Composed, accents in the wrong order", [](std::size_t size) { base::Composed(Repeated("\u0301\u0323", size)); }},
    {"Composed, accents that are two", [](std::size_t size) { base::Composed(Repeated("\u0f73", size)); }},
    {"Composed, usual text", [](std::size_t size) { base::Composed(Repeated("U\u0308bersicht ", size)); }},
    {"ComposedPlainly, accents in the wrong order",
     [](std::size_t size) { base::ComposedPlainly(Repeated("\u0301\uff9e", size)); }},
    {"WithSpreadCharacters", [](std::size_t size) { base::WithSpreadCharacters(Repeated("姓\u0301\u0323", size)); }},
    {"LowerUnicode", [](std::size_t size) { base::LowerUnicode(Repeated("Ü", size)); }},
    {"Find, half as long a text that differs at its beginning",
     [](std::size_t size) { base::Find(Repeated("a", size), Nearly(Repeated("a", size / 2), 0)); }},
    {"Find, one that differs in its middle",
     [](std::size_t size) { base::Find(Repeated("a", size), Nearly(Repeated("a", size / 2), size / 4)); }},
    {"Find, one that differs at its end",
     [](std::size_t size) { base::Find(Repeated("a", size), Nearly(Repeated("a", size / 2), size / 2 - 1)); }},
    {"FindAll, half as long a text that is everywhere",
     [](std::size_t size) { base::FindAll(Repeated("a", size), Repeated("a", size / 2)); }},
    {"Find, a short one", [](std::size_t size) { base::Find(Repeated("a", size), Nearly(Repeated("a", 200), 0)); }},
};

// The shortest of some tries, as others may use the machine.
double Milliseconds(void (*work)(std::size_t size), std::size_t size) {
    double shortest = 1e9;
    for (int round = 0; round < 5; ++round) {
        const auto start = Clock::now();
        work(size);
        shortest = std::min(shortest, std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
    return shortest;
}

}  // namespace

int main(int count, char** arguments) {
    const std::size_t size = (count > 1 ? std::strtoul(arguments[1], nullptr, 10) : 250) * 1000;
    fmt::print("{:57} {:>5} KB {:>5} KB\n", "milliseconds for", size / 1000, 4 * size / 1000);
    for (const auto& [what, work] : kCases) {
        const double once = Milliseconds(work, size);
        const double four = Milliseconds(work, 4 * size);
        fmt::print("{:57} {:8.2f} {:8.2f}  {:4.1f} times\n", what, once, four, four / once);
    }
}
