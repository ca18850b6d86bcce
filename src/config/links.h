#pragma once

#include <string>
#include <string_view>

#include "config/settings.h"

namespace config {

// A link to this server as people reach it: PublicLink(settings, "/v1/user/login").
inline std::string PublicLink(const CmdFlag& settings, std::string_view path) {
    std::string_view host = settings.publicHost;
    while (host.starts_with('/')) host.remove_prefix(1);
    while (host.ends_with('/')) host.remove_suffix(1);
    return std::string(host).append(path);
}

}  // namespace config
