#pragma once

#include "http/message.h"

namespace runs {
struct Execution;
}

namespace api {

// Notes which run has called this one: nodes that send requests, and agents, name theirs in headers.
void TakeSource(const http::Headers& headers, runs::Execution& execution);

}  // namespace api
