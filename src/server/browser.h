#pragma once

#include <string>

namespace server {

// Shows the address in the default browser when the server was started from a terminal of a desktop, else does nothing.
void OpenBrowser(const std::string& address);

}  // namespace server
