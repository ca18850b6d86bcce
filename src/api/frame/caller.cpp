/*
 * Decides whether a caller may write and words texts and errors in the caller's language, for
 * which `catalogues` must be set first.
 */
#include "api/frame/caller.h"

#include "accounts/projects/project.h"
#include "config/catalogues.h"

namespace api {

// An owner may write whatever the membership's word says, even when it is empty.
bool Caller::MayWrite() const { return OwnsProject() || accounts::permissions::AllowWriting(projectPermission); }

std::string Caller::Text(std::string_view key) const { return std::string(catalogues->Text(lang, key)); }

std::string Caller::Text(std::string_view key, std::string_view value) const {
    return catalogues->Text(lang, key, value);
}

base::Error Caller::Refusal(std::string_view code, std::string_view key, std::string cause) const {
    return base::Error(code, Text(key), std::move(cause));
}

base::Error Caller::InvalidRequest(const std::string& cause) const {
    return base::Error(base::codes::kInvalidParams, Text("invalid_request_param") + ": " + cause);
}

}  // namespace api
