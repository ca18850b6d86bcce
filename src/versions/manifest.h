#pragma once

#include <map>
#include <stop_token>
#include <string>

#include "base/json/json.h"

namespace http {
class Client;
}

namespace versions {

// What the publisher offers: for each platform, such as "linux/amd64", a package, its SHA-256 and a signature.
struct VersionResponse {
    std::string latestVersion;
    std::map<std::string, std::string> download;
    std::map<std::string, std::string> sha256;     // in hexadecimal
    std::map<std::string, std::string> signature;  // Base64

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    static constexpr std::string_view kJsonOptional[] = {"sha256", "signature"};

    bool IsNewer() const;
};
BOOST_DESCRIBE_STRUCT(VersionResponse, (), (latestVersion, download, sha256, signature))

// Throws Error when it can't be had.
VersionResponse GetLatestOnlineVersion(http::Client& client, const std::string& url, std::stop_token stop = {});

// Of this machine.
std::string PlatformKey();

// Whether the publisher has signed this package for this platform. `public_key` is the Base64 of the Ed25519 key.
bool IsSigned(const VersionResponse& manifest, const std::string& platform, const std::string& package,
              const std::string& public_key);

}  // namespace versions
