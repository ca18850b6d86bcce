#pragma once

namespace server {

// From here on a fatal signal or an exception that nobody caught writes the stack to logs/panic_<minute>.log and ends
// the process with code 1.
void GuardAgainstPanic();

}  // namespace server
