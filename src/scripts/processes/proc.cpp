/*
 * Reads facts about processes and memory from the text files in /proc. Read fetches a whole file,
 * and NumberAt and BytesAt pick numbers out of it. A process can vanish at any time, so a missing
 * text becomes an empty result, a zero or nothing, not an error.
 */
#include "scripts/processes/proc.h"

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <memory>
#include <string>
#include <string_view>

#include "base/files/file.h"

namespace scripts {
namespace {

std::optional<std::string> Read(pid_t process, const char* file) {
    return base::File(::open(fmt::format("/proc/{}/{}", process, file).c_str(), O_RDONLY | O_CLOEXEC)).ReadAll();
}

// The word in this place, counted from 0, as a number.
std::uint64_t NumberAt(std::string_view text, int place) {
    std::size_t at = text.find_first_not_of(' ');
    for (; place > 0; --place) at = text.find_first_not_of(' ', text.find(' ', at));
    std::uint64_t number = 0;
    // A missing word, or one that isn't a number, such as "unlimited", leaves 0.
    if (at < text.size()) std::from_chars(text.data() + at, text.data() + text.size(), number);
    return number;
}

// What stands behind a label as "123 kB".
std::optional<std::int64_t> BytesAt(std::string_view text, std::string_view label) {
    const std::size_t at = text.find(label);
    if (at == std::string_view::npos) return std::nullopt;
    // The label is word 0: "\nPss: 123 kB" gives 123 * 1024 = 125952. The line break in the labels
    // keeps "SwapPss:" from matching.
    return static_cast<std::int64_t>(NumberAt(text.substr(at), 1)) * 1024;
}

}  // namespace

std::vector<Listed> ListProcesses() {
    std::vector<Listed> list;
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir("/proc"), ::closedir);
    if (!folder) return list;
    // Names such as "self" give 0 and are skipped. A listed process may be gone before the caller
    // looks at it.
    while (const dirent* entry = ::readdir(folder.get()))
        if (const auto process = static_cast<pid_t>(NumberAt(entry->d_name, 0)))
            list.push_back({process, entry->d_ino});
    return list;
}

std::optional<ProcessInfo> InfoOf(pid_t process) {
    const std::string text = Read(process, "stat").value_or("");
    // The process name before the fields may hold any character.
    const std::size_t name_end = text.rfind(") ");
    if (name_end == std::string::npos) return std::nullopt;
    // "7 (a) b) S 1 7" leaves "S 1 7". Field 3 is therefore word 0, and field(4) gives the parent,
    // 1.
    const std::string_view fields = std::string_view(text).substr(name_end + 2);
    // As the manual of /proc numbers them.
    const auto field = [&](int number) { return NumberAt(fields, number - 3); };
    // Z and X are processes that have ended but are still listed, for instance until their parent
    // reaps them.
    return ProcessInfo{.parent = static_cast<pid_t>(field(4)),
                       .group = static_cast<pid_t>(field(5)),
                       .start = field(22),
                       .hasEnded = fields.starts_with('Z') || fields.starts_with('X')};
}

std::optional<rlimit> LimitOfLocks(pid_t process) {
    constexpr std::string_view kLabel = "\nMax file locks ";
    const std::string text = Read(process, "limits").value_or("");
    const std::size_t at = text.find(kLabel);
    if (at == std::string::npos) return std::nullopt;
    const std::string_view numbers = std::string_view(text).substr(at + kLabel.size());
    // The soft limit stands before the hard one.
    return rlimit{.rlim_cur = NumberAt(numbers, 0), .rlim_max = NumberAt(numbers, 1)};
}

std::int64_t ResidentMemory(pid_t process) {
    // The second word counts resident pages, not bytes.
    return static_cast<std::int64_t>(NumberAt(Read(process, "statm").value_or(""), 1)) * ::sysconf(_SC_PAGESIZE);
}

std::int64_t ProportionalMemory(pid_t process) {
    // A page shared by four processes counts a quarter for each, so sums over processes don't
    // count it repeatedly. The fallback counts shared pages in full.
    const auto bytes = BytesAt(Read(process, "smaps_rollup").value_or(""), "\nPss:");
    // A process may forbid reading this file.
    return bytes ? *bytes : ResidentMemory(process);
}

std::int64_t AvailableMemory() {
    const base::File file(::open("/proc/meminfo", O_RDONLY | O_CLOEXEC));
    // 0 also when the figure can't be read.
    return BytesAt(file.ReadAll().value_or(""), "\nMemAvailable:").value_or(0);
}

}  // namespace scripts
