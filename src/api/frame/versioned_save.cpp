#include "api/frame/versioned_save.h"

#include "base/changed.h"
#include "base/crypto/crypto.h"
#include "base/json/sort_keys.h"
#include "state/cache.h"
#include "state/unavailable.h"

namespace api {
namespace {

// Pages stay open over a weekend.
constexpr std::int64_t kAuthorSeconds = 7 * 24 * 3600;

// A version is a digest of what is stored, and other projects may store the same.
std::string AuthorKey(const Caller& caller, const std::string& version) {
    return "Author#" + caller.project + "#" + version;
}

}  // namespace

std::string DigestOf(json::Value content) {
    json::SortKeys(content);
    return base::Sha256(json::Text(content));
}

void VersionedSave::RememberAuthor(const std::string& version) const try {
    state_.cache->SetCacheValue(AuthorKey(caller_, version), caller_.user, kAuthorSeconds);
} catch (const state::Unavailable&) {
    // It is stored all the same.
}

void VersionedSave::Compare(const std::string& version, const std::string& wanted, const std::string& stored) const {
    if (stored == version || stored == wanted) return;
    std::string author;
    try {
        author = state_.cache->GetCacheValueString(AuthorKey(caller_, stored)).value_or("");
    } catch (const state::Unavailable&) {
        // It has changed all the same.
    }
    base::ThrowChanged(author);
}

}  // namespace api
