#pragma once

#include "base/cache/ttl_cache.h"
#include "runs/live/observer.h"

namespace chat {

// Leaves an alert for each run that ends as failed, in the transaction that stores its end.
class FailedRuns final : public runs::Observer {
public:
    runs::ClosingWrite Closing(const runs::Run& run) override;
    void Abandoned(storage::Connection& connection, const runs::OpenRun& run, const std::string& reason) override;

private:
    // The projects that wanted no alerts a moment ago. Otherwise each failure of a "fast" run would cost a transaction.
    base::TtlCache uninterested_{10'000, std::chrono::seconds(1)};
};

}  // namespace chat
