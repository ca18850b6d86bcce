/*
 * Fetches the publisher's version manifest and decides from it whether there is something to
 * install and whether a downloaded package may be used. GetLatestOnlineVersion yields the
 * manifest, IsNewer compares it with the running version, PlatformKey picks this machine's
 * entries, and IsSigned checks the package's bytes against them.
 */
#include "versions/manifest.h"

#include <fmt/format.h>
#include <sys/utsname.h>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "http/client/client.h"
#include "versions/version.h"

namespace versions {

bool VersionResponse::IsNewer() const {
    // A manifest without a version offers nothing. Parts compare as numbers, so v2.10.0 is newer
    // than v2.9.0.
    return !latestVersion.empty() && CompareVersions(latestVersion, CurrentVersion()) > 0;
}

VersionResponse GetLatestOnlineVersion(http::Client& client, const std::string& url, std::stop_token stop) {
    if (url.empty()) base::ThrowInternal("UpgradeManifestUrl isn't set", base::OnPages("system.no_address"));
    const http::Response response =
        client.Send({.url = url, .timeLimit = std::chrono::seconds(5), .sizeLimit = 1 << 20, .stop = std::move(stop)});
    if (response.status != 200) base::ThrowInternal(fmt::format("no version manifest: status {}", response.status));
    try {
        return json::To<VersionResponse>(json::Parse(response.body));
    } catch (const base::Error& error) {
        base::ThrowInternal(fmt::format("no version manifest: {}", error.what()));
    }
}

std::string PlatformKey() {
    utsname system{};
    ::uname(&system);
    const std::string_view machine = system.machine;
    // For example, "Linux" on "x86_64" gives "linux/amd64"; a machine without a translation keeps
    // its own name.
    return base::Lower(system.sysname) + "/" +
           std::string(machine == "x86_64"    ? "amd64"
                       : machine == "aarch64" ? "arm64"
                                              : machine);
}

bool IsSigned(const VersionResponse& manifest, const std::string& platform, const std::string& package,
              const std::string& public_key) {
    const auto digest = manifest.sha256.find(platform);
    const auto signature = manifest.signature.find(platform);
    // Without a key, a digest or a signature the answer is no.
    if (public_key.empty() || digest == manifest.sha256.end() || signature == manifest.signature.end()) return false;
    if (base::Sha256(package) != base::Lower(digest->second)) return false;
    try {
        // The signed text joins version, platform and digest, so a signature for one release or
        // platform doesn't pass for another.
        return base::IsEd25519Signature(
            base::FromBase64(public_key),
            fmt::format("{}\n{}\n{}", manifest.latestVersion, platform, base::Lower(digest->second)),
            base::FromBase64(signature->second));
    } catch (const base::Error&) {
        return false;
    }
}

}  // namespace versions
