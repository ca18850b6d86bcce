// Preloaded into a server, changes what it sees of its machine, as the file that MACHINE_STATE names says at the
// moment.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdint>
#include <cstdlib>
#include <ctime>

namespace {

// The file's bytes are used as they lie, so whoever writes it must put three 64-bit integers
// there, 24 bytes, in this order.
struct State {
    std::int64_t clock;   // seconds by which somebody has set the clock forward
    std::int64_t isFull;  // the disk takes no new files
    std::int64_t hangs;   // nothing reaches the disk
};
// Volatile, because another process changes the content while this one runs. While it is null,
// nothing is altered.
const volatile State* state = nullptr;

__attribute__((constructor)) void Begin() {
    const char* path = std::getenv("MACHINE_STATE");
    // This calls the open() below, which passes the call on because state is still null.
    const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
    // Shared, so later writes to the file show up here. The mapping outlasts the closing of the
    // file.
    void* content = file < 0 ? MAP_FAILED : mmap(nullptr, sizeof(State), PROT_READ, MAP_SHARED, file, 0);
    if (content != MAP_FAILED) state = static_cast<const volatile State*>(content);
    if (file >= 0) close(file);
    // The programs that the server starts see the real machine.
    unsetenv("LD_PRELOAD");
}

int Open(const char* name, const char* path, int flags, mode_t mode) {
    // Only creating a new file fails; one that exists can still be opened, even with O_CREAT.
    if ((flags & O_CREAT) && state && state->isFull && access(path, F_OK) != 0) {
        errno = ENOSPC;
        return -1;
    }
    // RTLD_NEXT finds the function that this library hides. Calling it by its name would end up
    // here again.
    return reinterpret_cast<int (*)(const char*, int, ...)>(dlsym(RTLD_NEXT, name))(path, flags, mode);
}

void WaitForDisk() {
    while (state && state->hangs) usleep(10'000);
}

mode_t ModeOf(int flags, va_list rest) { return flags & (O_CREAT | O_TMPFILE) ? va_arg(rest, mode_t) : 0; }

}  // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept {
    // The system call avoids calling this very function. Only the real-time clocks are shifted:
    // the monotonic one doesn't jump when somebody sets the time, so waits keep their length.
    const long result = syscall(SYS_clock_gettime, clock, time);
    if (result == 0 && state && (clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE))
        time->tv_sec += state->clock;
    return static_cast<int>(result);
}

int gettimeofday(timeval* time, void*) noexcept {
    timespec now{};
    // Goes through the function above, so the shift is added exactly once.
    clock_gettime(CLOCK_REALTIME, &now);
    *time = {now.tv_sec, now.tv_nsec / 1000};
    return 0;
}

std::time_t time(std::time_t* result) noexcept {
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    if (result) *result = now.tv_sec;
    return now.tv_sec;
}

int fdatasync(int file) {
    // Blocks for as long as hangs is set, looking again every 10 ms, and then really syncs.
    WaitForDisk();
    return static_cast<int>(syscall(SYS_fdatasync, file));
}

int fsync(int file) {
    WaitForDisk();
    return static_cast<int>(syscall(SYS_fsync, file));
}

int open(const char* path, int flags, ...) {
    va_list rest;
    va_start(rest, flags);
    const mode_t mode = ModeOf(flags, rest);
    va_end(rest);
    return Open("open", path, flags, mode);
}

// Programs built for large files may call this name instead of open(), so both are covered.
int open64(const char* path, int flags, ...) {
    va_list rest;
    va_start(rest, flags);
    const mode_t mode = ModeOf(flags, rest);
    va_end(rest);
    return Open("open64", path, flags, mode);
}

int statvfs(const char* path, struct statvfs* disk) noexcept {
    const int result = reinterpret_cast<decltype(&statvfs)>(dlsym(RTLD_NEXT, "statvfs"))(path, disk);
    // Only the blocks open to ordinary users become 0; the other numbers stay real.
    if (result == 0 && state && state->isFull) disk->f_bavail = 0;
    return result;
}

}  // extern "C"
