#pragma once

#include <string>

#include "base/error.h"

namespace state {

// Redis is out of reach. Nothing is wrong with the call itself, and it may succeed later.
class Unavailable : public base::Error {
public:
    explicit Unavailable(std::string cause)
        : base::Error(base::codes::kInternal, "Redis unavailable", std::move(cause)) {}
};

}  // namespace state
