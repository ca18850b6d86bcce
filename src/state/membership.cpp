#include "state/membership.h"

#include "base/addresses.h"
#include "base/uid.h"

namespace state {
namespace {

class Sole final : public Membership {
public:
    Sole() {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        self_.id = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
        self_.address = base::GetLocalIpV4();
        self_.nodeNumber = base::NodeNumber(self_.address);
    }

    Member Self() const override { return self_; }
    std::int64_t Id() const override { return self_.id; }
    std::vector<Member> Living() override { return {self_}; }
    bool IsAlone() const override { return true; }
    std::chrono::milliseconds Lease() const override { return std::chrono::seconds(15); }
    bool HasFreshLease() const override { return true; }

private:
    Member self_;
};

}  // namespace

std::unique_ptr<Membership> SoleMembership() { return std::make_unique<Sole>(); }

}  // namespace state
