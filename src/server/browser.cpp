/*
 * Opens an address only for somebody at the machine: on a desktop, with a terminal for input and
 * output, and not over SSH.
 */
#include "server/browser.h"

#include <unistd.h>

#include <cstdlib>

#include "base/desktop.h"

namespace server {

void OpenBrowser(const std::string& address) {
    if (!base::HasDesktop() || !isatty(STDIN_FILENO) || !isatty(STDOUT_FILENO) || std::getenv("SSH_CONNECTION")) return;
    base::OpenOnDesktop(address);
}

}  // namespace server
