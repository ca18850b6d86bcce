/*
 * Describes a process that shares its database with nobody: the list of the living is itself, and
 * its lease is fresh at all times. Nothing is queried or renewed.
 */
#include "state/membership.h"

#include "base/network/addresses.h"
#include "base/uid.h"

namespace state {
namespace {

class Sole final : public Membership {
public:
    explicit Sole(std::chrono::milliseconds lease) : lease_(lease) {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        // Microseconds since 1970, so a later process gets a higher id as long as the system clock
        // isn't set back.
        self_.id = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
        self_.address = base::GetLocalIpV4();
        self_.nodeNumber = base::NodeNumber(self_.address);
    }

    Member Self() const override { return self_; }
    std::int64_t Id() const override { return self_.id; }
    std::vector<Member> Living() override { return {self_}; }
    bool IsAlone() const override { return true; }
    std::chrono::milliseconds Lease() const override { return lease_; }
    bool HasFreshLease() const override { return true; }

private:
    const std::chrono::milliseconds lease_;
    Member self_;
};

}  // namespace

std::unique_ptr<Membership> SoleMembership(std::chrono::milliseconds lease) { return std::make_unique<Sole>(lease); }

}  // namespace state
