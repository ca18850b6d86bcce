#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// That one run repeats another. Stored together with the new one, and kept as long as both are.
struct Repetition {
    std::int64_t id = 0;
    std::string uid;
    std::string repeats;   // the run that was started again, which may be a repetition itself
    std::string startKey;  // by which a caller who asks twice gets the same run; the new run's uid if he has none
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Repetition, (), (id, uid, repeats, startKey, createAt))

}  // namespace runs
