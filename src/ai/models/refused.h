#pragma once

#include <string>

#include "ai/models/model_error.h"

namespace ai {

// What to throw when a provider has answered with an error: `POST "address": 429 body`, without the address's query and
// the key, which some providers repeat.
ModelError Refused(const std::string& address, int status, const std::string& body, const std::string& api_key,
                   const std::string& model);

}  // namespace ai
