#pragma once

#include "base/error.h"

namespace base {

// Something was missing that may be there later, such as room on the disk, and nothing has happened outside yet:
// whoever gets this may do the whole step again.
class NotBegun : public Error {
public:
    explicit NotBegun(std::string message) : Error(codes::kInternal, std::move(message)) {}
};

}  // namespace base
