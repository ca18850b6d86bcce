/*
 * Compares the member names of an agent's JSON body, in lower case, with those that a route knows,
 * and refuses the first unknown one.
 */
#include "api/agents/known_members.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/error.h"
#include "base/json/json.h"
#include "base/text/values.h"

namespace api {

void CheckMembers(const Caller& caller, const http::Request& request, const std::vector<std::string>& taken,
                  const std::vector<std::string>& shown) {
    // For other callers the body is not even parsed here.
    if (!caller.IsAgent()) return;
    const std::vector<std::string> versions{"version", "currentVersion"};
    const json::Value body = json::Parse(request.body);
    for (const auto& [key, value] : body.as_object()) {
        const auto is_key = [name = base::Lower(key)](const std::string& known) { return base::Lower(known) == name; };
        // "Version" passes like "version". The refusal lists `taken` alone, although members from
        // `shown` and the versions pass, too.
        if (std::ranges::none_of(taken, is_key) && std::ranges::none_of(shown, is_key) &&
            std::ranges::none_of(versions, is_key))
            base::ThrowInvalid(fmt::format("there is no member \"{}\", only these: {}", std::string_view(key),
                                           fmt::join(taken, ", ")));
    }
}

}  // namespace api
