#pragma once

#include <string>
#include <vector>

#include "api/frame/caller.h"
#include "http/message.h"

namespace api {

// Refuses a member that an agent has made up, as a tool refuses such an argument: what it stands for would be missing
// from something that was made all the same. `taken` are the members that count; `shown` are others that the agent has
// read, and may send back.
void CheckMembers(const Caller& caller, const http::Request& request, const std::vector<std::string>& taken,
                  const std::vector<std::string>& shown);

}  // namespace api
