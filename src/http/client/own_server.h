#pragma once

#include <optional>
#include <string>

namespace config {
struct CmdFlag;
}

namespace http {

// The path on this very server to which an address leads; nothing for another server. What counts is where the address
// leads, not how it is written. It may ask a name server, and wait. Throws Error for what is no address.
std::optional<std::string> PathOnThisServer(const config::CmdFlag& settings, const std::string& url);

}  // namespace http
