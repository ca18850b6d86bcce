/*
 * Measures this machine's load through Linux's /proc and statvfs. Memory and disk are figures of
 * the moment, but processor load is the difference between two readings of growing counters, so
 * Local keeps the last reading from call to call.
 */
#include "state/node_list.h"

#include <sys/statvfs.h>

#include <fstream>
#include <limits>
#include <mutex>
#include <utility>

#include "base/network/addresses.h"

namespace state {
namespace {

// A whole of 0 occurs when a file can't be read, or when no tick has passed between two calls.
double Percent(double part, double whole) { return whole > 0 ? 100 * part / whole : 0; }

MemoryFigures ReadMemory() {
    MemoryFigures memory;
    std::ifstream file("/proc/meminfo");
    std::string name;
    // Takes the name and the number and skips the rest of the line, which holds the unit.
    for (double kibibytes = 0; file >> name >> kibibytes; file.ignore(std::numeric_limits<int>::max(), '\n')) {
        if (name == "MemTotal:") memory.total = kibibytes * 1024;
        if (name == "MemAvailable:") memory.available = kibibytes * 1024;
    }
    memory.used = memory.total - memory.available;
    memory.usedPercent = Percent(memory.used, memory.total);
    return memory;
}

struct CpuTicks {
    double busy = 0;
    double all = 0;
};

CpuTicks ReadCpuTicks() {
    std::string name;
    double user = 0, nice = 0, system = 0, idle = 0, io_wait = 0, irq = 0, soft_irq = 0, steal = 0;
    std::ifstream("/proc/stat") >> name >> user >> nice >> system >> idle >> io_wait >> irq >> soft_irq >> steal;
    // Waiting for input or output counts as idle time.
    const double busy = user + nice + system + irq + soft_irq + steal;
    return {busy, busy + idle + io_wait};
}

double ReadDiskPercent() {
    struct statvfs disk {};
    if (statvfs(".", &disk) != 0) return 0;
    const auto used = static_cast<double>(disk.f_blocks - disk.f_bfree);
    // Blocks reserved for root count as neither used nor available: of 100 blocks with 20 free and
    // 15 available, 80 / 95 gives 84.2 percent.
    return Percent(used, used + static_cast<double>(disk.f_bavail));
}

class Local final : public NodeList {
public:
    std::vector<NodeInfo> GetNodeList() override {
        const std::lock_guard lock(mutex_);
        // From 100 busy of 1000 ticks to 150 of 1200 is 50 / 200, so 25 percent. The first call
        // compares with zeros and gives the mean since boot.
        const CpuTicks before = std::exchange(ticks_, ReadCpuTicks());
        return {{.ip = base::GetLocalIpV4(),
                 .memory = ReadMemory(),
                 .cpuPercent = Percent(ticks_.busy - before.busy, ticks_.all - before.all),
                 .diskPercent = ReadDiskPercent()}};
    }

private:
    std::mutex mutex_;
    CpuTicks ticks_;
};

}  // namespace

std::unique_ptr<NodeList> LocalNodeList() { return std::make_unique<Local>(); }

}  // namespace state
