/*
 * Finds processes by a variable in their environment, kills them and measures their memory, all
 * through /proc. FindMarked scans the processes, and both EndMarked and EndOrphans choose from its
 * list by the mark's value. A server's mark joins the identity of its folder with its process id,
 * which lets a later server in that folder tell whether the one that started a process still
 * lives.
 */
#include "scripts/marks.h"

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <csignal>
#include <memory>

namespace scripts {
namespace {

// What a file of /proc says, or "" when its process is gone. Longer texts are cut.
std::string_view ReadProc(pid_t process, const char* file, std::string& buffer) {
    const int opened = ::open(fmt::format("/proc/{}/{}", process, file).c_str(), O_RDONLY | O_CLOEXEC);
    if (opened < 0) return {};
    std::size_t size = 0;
    // One read may return less than is there. The size of the buffer is the limit, and the
    // returned view points into it, so the next call with the same buffer overwrites the text.
    while (size < buffer.size()) {
        const ssize_t count = ::read(opened, buffer.data() + size, buffer.size() - size);
        if (count <= 0) break;
        size += static_cast<std::size_t>(count);
    }
    ::close(opened);
    return std::string_view(buffer).substr(0, size);
}

// Entries are separated by zero bytes, and the name must fill an entry up to its "=". Looking for
// AB in "XAB=1", "AB=2" skips the first hit, which follows an X, and gives "2". A last entry
// without a closing zero is taken to its end.
std::string_view MarkIn(std::string_view environment, std::string_view variable) {
    for (std::size_t at = environment.find(variable); at != std::string_view::npos;
         at = environment.find(variable, at + 1)) {
        const std::size_t value = at + variable.size();
        if ((at == 0 || environment[at - 1] == '\0') && value < environment.size() && environment[value] == '=')
            return environment.substr(value + 1, environment.find('\0', value) - value - 1);
    }
    return {};
}

// Skips blanks and reads digits up to the first other character; 0 when there is no number.
std::int64_t NumberAfter(std::string_view text, std::size_t at) {
    at = text.find_first_not_of(" \t", at);
    std::int64_t number = 0;
    if (at < text.size()) std::from_chars(text.data() + at, text.data() + text.size(), number);
    return number;
}

// Containers and other servers have folders of the same name.
std::string HomeOf(const std::filesystem::path& folder) {
    struct stat status {};
    ::stat(folder.c_str(), &status);
    // The closing dash keeps one folder's prefix from matching another's: "8-13-" doesn't begin
    // "8-131-77".
    return fmt::format("{}-{}-", status.st_dev, status.st_ino);
}

}  // namespace

std::vector<Marked> FindMarked(std::string_view variable) {
    std::vector<Marked> found;
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir("/proc"), ::closedir);
    if (!folder) return found;
    std::string buffer(std::size_t(64) << 10, '\0');
    while (const dirent* entry = ::readdir(folder.get())) {
        const std::string_view name = entry->d_name;
        pid_t process = 0;
        std::from_chars(name.data(), name.data() + name.size(), process);
        // Names that don't start with a number leave 0 here, which drops the entries of /proc that
        // are no processes.
        if (process <= 0) continue;
        const std::string_view mark = MarkIn(ReadProc(process, "environ", buffer), variable);
        // The mark is copied because the next process reuses the buffer.
        if (!mark.empty()) found.push_back({process, std::string(mark)});
    }
    return found;
}

void EndMarked(std::string_view mark) {
    // One that multiplies may be faster than a single look.
    for (int looks = 0; looks < 1000; ++looks) {
        bool found = false;
        // Only a signal that was delivered counts as found, so processes that are already gone
        // don't prolong the loop. Another look follows each kill, since a process may have started
        // a child after the list was made.
        for (const Marked& marked : FindMarked())
            if (marked.mark == mark) found |= ::kill(marked.process, SIGKILL) == 0;
        if (!found) return;
        ::usleep(200);
    }
}

std::string ServerMark(const std::filesystem::path& folder) { return HomeOf(folder) + std::to_string(::getpid()); }

void EndOrphans(const std::filesystem::path& folder) {
    const std::string home = HomeOf(folder);
    for (const Marked& marked : FindMarked(kServerVariable)) {
        if (!marked.mark.starts_with(home)) continue;
        const auto server = static_cast<pid_t>(NumberAfter(marked.mark, home.size()));
        // Signal 0 only tests whether the process exists. Just ESRCH proves that the server is
        // gone; a refusal for lack of rights means that it lives.
        if (::kill(server, 0) != 0 && errno == ESRCH) ::kill(marked.process, SIGKILL);
    }
}

std::int64_t ResidentMemory(pid_t process) {
    std::string buffer(256, '\0');
    const std::string_view text = ReadProc(process, "statm", buffer);
    const std::size_t second = text.find(' ');
    // The second field counts resident pages: "5000 1200 300" gives 1200, which is 4915200 bytes
    // with pages of 4096.
    return second == std::string_view::npos ? 0 : NumberAfter(text, second) * ::sysconf(_SC_PAGESIZE);
}

std::int64_t ProportionalMemory(pid_t process) {
    std::string buffer(4096, '\0');
    const std::string_view text = ReadProc(process, "smaps_rollup", buffer);
    // The line break in the label keeps "SwapPss:" from matching. The value is in kB, so 812 gives
    // 831488 bytes.
    constexpr std::string_view kLabel = "\nPss:";
    const std::size_t label = text.find(kLabel);
    return label == std::string_view::npos ? 0 : NumberAfter(text, label + kLabel.size()) * 1024;
}

}  // namespace scripts
