#pragma once

#include "http/message.h"
#include "runs/live/start_request.h"

namespace api {

// The run that has sent a request: nodes that do so, and agents, name theirs in headers.
runs::ParentRun SourceOf(const http::Headers& headers);

}  // namespace api
