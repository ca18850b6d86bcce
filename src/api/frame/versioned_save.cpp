#include "api/frame/versioned_save.h"

#include "base/changed.h"
#include "base/crypto/crypto.h"
#include "base/json/sort_keys.h"

namespace api {

std::string DigestOf(json::Value content) {
    json::SortKeys(content);
    return base::Sha256(json::Text(content));
}

void VersionedSave::Compare(const std::string& version, const std::string& wanted, const std::string& stored) {
    if (stored != version && stored != wanted) base::ThrowChanged();
}

}  // namespace api
