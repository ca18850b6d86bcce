#include "http/client/own_server.h"

#include "base/error.h"
#include "base/network/addresses.h"
#include "base/text/values.h"
#include "config/links.h"
#include "http/client/client.h"

namespace http {
namespace {

std::string_view WithoutDot(std::string_view host) {
    if (host.ends_with('.')) host.remove_suffix(1);
    return host;
}

// By the address that people use. A proxy behind it tells its servers apart by name, and perhaps by folder.
std::optional<std::string> PathBehindPublicHost(const config::CmdFlag& settings, const Destination& to) {
    Destination own;
    try {
        own = DestinationOf(config::PublicLink(settings, "/"));
    } catch (const base::Error&) {
        return std::nullopt;  // the setting is no address
    }
    const bool is_own = to.port == own.port && base::SameIgnoringCase(WithoutDot(to.host), WithoutDot(own.host)) &&
                        to.path.starts_with(own.path);
    return is_own ? std::optional(to.path.substr(own.path.size() - 1)) : std::nullopt;
}

}  // namespace

std::optional<std::string> PathOnThisServer(const config::CmdFlag& settings, const std::string& url) {
    const Destination to = DestinationOf(url);
    if (auto path = PathBehindPublicHost(settings, to)) return path;
    return to.port == settings.port && base::LeadsHere(to.host) ? std::optional(to.path) : std::nullopt;
}

}  // namespace http
