#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "runs/records/run_signal.h"
#include "storage/database.h"

namespace runs {

// What each workflow has seen so far. Only digests are kept, until nothing else is left of the workflow. `first_run` is
// the asking run's `SharedId`: what a run has added, its repetitions take over, since they are to do with it what that
// one didn't.
class SeenData final : public accounts::DataOwner {
public:
    explicit SeenData(storage::Databases& databases) : databases_(databases) {}

    // True when the workflow has not seen `data` before; of concurrent callers exactly one gets true. `seen_by`
    // identifies the caller, so that it gets the same result when it asks again after a crash.
    bool Add(std::int64_t workflow_id, std::string_view data, const InstanceKey& seen_by,
             std::string_view first_run = {});
    // The same for each of many, in a few transactions. Whatever else `seen_by` had added before a crash and doesn't
    // find any more becomes new again, for whoever finds it next.
    std::vector<bool> AddAll(std::int64_t workflow_id, std::span<const std::string> data, const InstanceKey& seen_by,
                             std::string_view first_run = {});
    // The run that has seen `data`; "" when none has.
    std::string RunThatSaw(std::int64_t workflow_id, std::string_view data);

    void ForgetRest(const std::stop_token& stop) override;

private:
    bool IsKnown(std::int64_t workflow_id);
    void Forget(std::int64_t workflow_id, const std::stop_token& stop);
    bool AddDigest(std::int64_t workflow_id, const std::string& md5, const std::string& seen_by);

    storage::Databases& databases_;
};

}  // namespace runs
