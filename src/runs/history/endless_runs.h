#pragma once

#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

#include "runs/live/observer.h"
#include "storage/database.h"

namespace runs {

// A run in an endless loop has stored up to a million steps when it is ended, and a schedule would fill the disk with
// them. Only the first and the last passes of each node stay. What a crash or an outage leaves goes with the run.
class EndlessRuns final : public Observer {
public:
    static constexpr int kKept = 100;

    explicit EndlessRuns(storage::Databases& databases) : databases_(databases) {}

    void Closed(Run& run) override;
    // Shortens those that have ended since, a few passes at a time, so that new runs never wait for it.
    void Shorten(const std::stop_token& stop);

private:
    // All passes of a node but the first and the last ones.
    struct Range {
        std::string project;
        std::string uid;
        std::string node;
        int begin = 0;
        int end = 0;
    };
    void Delete(const Range& passes, const std::stop_token& stop);

    storage::Databases& databases_;
    std::mutex mutex_;
    std::vector<Range> ended_;
};

}  // namespace runs
