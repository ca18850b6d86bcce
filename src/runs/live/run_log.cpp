/*
 * Writes run log lines at enabled levels, reusing the local address looked up on the first call.
 */
#include "runs/live/run_log.h"

#include "base/network/addresses.h"

namespace runs {

void WriteRunLine(base::log::Level level, std::string_view uid, std::string_view text) {
    static const std::string local_ip = base::GetLocalIpV4();
    if (base::log::Enabled(level)) base::log::Write(level, fmt::format("[{}] [{}] ## {}", uid, text, local_ip));
}

}  // namespace runs
