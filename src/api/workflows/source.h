#pragma once

#include "http/message.h"
#include "runs/live/start_request.h"

namespace api {

struct Caller;

// The run that has sent a request: nodes that do so, and agents, name theirs in headers.
runs::ParentRun SourceOf(const http::Headers& headers);

// Who starts a run by hand with such a request, perhaps through the agent in his chat. "" for a program, and for an
// agent in a run.
std::string StarterOf(const Caller& caller, const http::Headers& headers);

}  // namespace api
