#pragma once

#include <string>

namespace base {

// Whether this process was started on a desktop.
bool HasDesktop();

// Shows an address or a folder in the desktop's program for it. False when that can't be started.
bool OpenOnDesktop(const std::string& address);

}  // namespace base
