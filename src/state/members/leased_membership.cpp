/*
 * Keeps this process's row in the member table alive and watches the rows of the others. The
 * constructor joins on the caller's thread; then one thread renews, looks and waits in turn until
 * it is stopped or refused. It tells other threads the id, the time of the last renewal and
 * whether the process is alone through atomics. Time is judged by each process's own steady clock:
 * a member distrusts its lease after two thirds of it, while others evict it only after seeing its
 * row unchanged for a whole lease, unless a successor has the same folder.
 */
#include "state/members/leased_membership.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/steady_clock.h"
#include "state/broadcast.h"
#include "state/members/member_rows.h"

namespace state {
namespace {

using std::chrono::milliseconds;

constexpr const char* kChangeChannel = "member_change";
// With a lease of 15 s, the thread looks every 500 ms even without news.
constexpr int kPollsPerLease = 30;

milliseconds SinceBoot() { return std::chrono::duration_cast<milliseconds>(base::SteadyNow().time_since_epoch()); }

class Leased final : public Membership {
public:
    Leased(storage::Database& database, std::unique_ptr<storage::Database> own_database, Broadcast& broadcast,
           MemberOptions options)
        : database_(database),
          broadcast_(broadcast),
          options_(std::move(options)),
          rows_(std::move(own_database), options_.lease),
          agreement_(options_.settings) {
        const auto look_now = [this] {
            const std::lock_guard lock(mutex_);
            has_news_ = true;
            news_.notify_one();
        };
        // Subscribed before joining, so that a change during the join is kept in has_news_ for the
        // thread's first wait.
        changes_ = broadcast.Subscribe(
            kChangeChannel, [look_now](const std::string&) { look_now(); }, look_now);
        node_number_ = Join(std::nullopt);
        thread_ = std::jthread([this](const std::stop_token& stop) { Keep(stop); });
    }

    ~Leased() override {
        // Stops and joins the thread first: it uses rows_ too, and could join anew after the
        // removal.
        thread_ = {};
        try {
            rows_.Remove(id_);
            broadcast_.Publish(kChangeChannel, "");
        } catch (const base::Error& error) {
            base::log::Warning("This process stays a member until its lease ends: {}", error.Cause());
        }
    }

    // Needs no lock: the node number is set once, before the thread starts, and joining anew
    // insists on the same one.
    Member Self() const override { return {id_, node_number_, options_.address}; }
    std::int64_t Id() const override { return id_; }
    bool IsAlone() const override { return is_alone_; }
    milliseconds Lease() const override { return options_.lease; }
    bool HasFreshLease() const override { return SinceRenewal() < Lease() * 2 / 3; }

    // A lapsed member lives until it is evicted: after an outage of the database all leases have lapsed.
    std::vector<Member> Living() override {
        std::vector<Member> living;
        for (const ClusterMember& row : database_.Read(
                 [](storage::Connection& connection) { return connection.Select<ClusterMember>("order by id"); }))
            living.push_back({row.id, row.nodeNumber, row.address});
        return living;
    }

private:
    // Far enough back that no lease counts as fresh, but not the minimum, which would overflow in
    // SinceRenewal.
    static constexpr milliseconds kNever = -std::chrono::hours(24 * 365 * 100);

    milliseconds SinceRenewal() const { return SinceBoot() - renewed_at_.load(); }
    // Whether this member has renewed without a gap (an outage) in which another member's lease could have lapsed.
    bool IsUnbroken() const { return unbroken_since_ && SinceRenewal() < Lease() / 2; }

    // Returns the node number.
    int Join(std::optional<int> node_number) {
        // The predecessor in this folder, or this process's own row from a try whose answer was lost.
        for (const ClusterMember& member : rows_.Read().members)
            if (member.folder == folder_) rows_.Remove(member.id);
        // Checked before inserting, so that a known mismatch is refused without adding a row. This
        // also collects the salts that Text reuses.
        RequireAgreement(rows_.Read());
        const ClusterMember wanted{.address = options_.address, .folder = folder_, .settings = agreement_.Text()};
        const milliseconds sent = SinceBoot();
        const std::optional<ClusterMember> row = rows_.Insert(wanted, node_number);
        if (!row)
            throw JoinRefused(
                node_number ? fmt::format("this process was evicted, and its node number {} is taken: start it again",
                                          *node_number)
                            : "all node numbers are taken");
        const MemberRows::Snapshot snapshot = rows_.Read();
        try {
            // Once more, for those that joined at the same time.
            RequireAgreement(snapshot);
        } catch (const JoinRefused&) {
            // id_ isn't set yet, and a constructor that throws runs no destructor, so nothing
            // later would remove this row.
            rows_.Remove(row->id);
            throw;
        }
        // The id goes first: whoever sees a fresh lease again must not pair it with the evicted
        // member's id.
        id_ = row->id;
        renewed_at_ = sent;
        unbroken_since_ = SinceBoot();
        is_alone_ = snapshot.members.size() == 1;
        base::log::Info("joined as member {} with node number {}", row->id, row->nodeNumber);
        broadcast_.Publish(kChangeChannel, "");
        return row->nodeNumber;
    }

    void RequireAgreement(const MemberRows::Snapshot& snapshot) {
        for (const ClusterMember& member : snapshot.members) {
            if (snapshot.HasLapsed(member)) continue;
            if (const auto difference = agreement_.FindDifference(member.settings))
                throw JoinRefused(fmt::format(
                    "the settings don't match those of the process at {} on the same database: {}. Give this process "
                    "the same, or stop all others first",
                    member.address, *difference));
        }
    }

    void Keep(const std::stop_token& stop) {
        for (bool is_failing = false; !stop.stop_requested(); WaitForNews(stop)) {
            try {
                // With a lease of 15 s, a renewal is due after 3 s. When it fails it stays due, so
                // the next round tries again.
                if (SinceRenewal() >= Lease() / 5) Renew();
                Look();
                is_failing = false;
            } catch (const JoinRefused& refusal) {
                if (options_.onRefused) options_.onRefused(refusal);
                return;
            } catch (const std::exception& error) {
                // The others may have been cut off as well. Without a start, Look evicts nobody
                // until a whole lease has passed after the next renewal.
                unbroken_since_.reset();
                const auto* own = dynamic_cast<const base::Error*>(&error);
                if (!std::exchange(is_failing, true))
                    base::log::Error("The lease can't be renewed: {} {}", error.what(), own ? own->Cause() : "");
            }
        }
    }

    void WaitForNews(const std::stop_token& stop) {
        std::unique_lock lock(mutex_);
        // The predicate takes the flag, so news that came during the last round ends the wait at
        // once, and several pieces count as one.
        news_.wait_for(lock, stop, Lease() / kPollsPerLease, [&] { return std::exchange(has_news_, false); });
    }

    void Renew() {
        // The database starts the new lease at some moment after this one.
        const milliseconds sent = SinceBoot();
        if (rows_.Renew(id_)) {
            // Must come before the new time is stored, as it measures the gap since the previous
            // renewal: with a lease of 15 s, 7.5 s or more starts the count anew.
            if (!IsUnbroken()) unbroken_since_ = SinceBoot();
            renewed_at_ = sent;
            return;
        }
        // Ends the lease for readers before the join, which may take long. If the join fails, the
        // next attempt finds kNever here and doesn't repeat the warning.
        if (renewed_at_.exchange(kNever) != kNever) base::log::Warning("Member {} was evicted and joins anew", Id());
        Join(node_number_);
    }

    void Look() {
        const MemberRows::Snapshot snapshot = rows_.Read();
        const milliseconds now = SinceBoot();
        const bool may_evict = IsUnbroken() && now - *unbroken_since_ >= Lease();
        bool is_alone = true;
        // Only members still in the snapshot are carried over, so those that have left are
        // forgotten.
        const std::map<std::int64_t, Sight> before = std::exchange(sights_, {});
        for (const ClusterMember& member : snapshot.members) {
            if (member.id == id_) continue;
            const auto known = before.find(member.id);
            // Any change counts as a renewal, even one to an earlier end. With a lease of 15 s, a
            // row that last changed at 100 s can be evicted from 115 s on.
            const bool has_renewed = known == before.end() || known->second.leaseEnd != member.leaseEnd;
            const Sight& sight = sights_[member.id] = has_renewed ? Sight{member.leaseEnd, now} : known->second;
            if (may_evict && now - sight.since >= Lease() && rows_.Evict(member))
                base::log::Warning("Member {} at {} is evicted: its lease has ended", member.id, member.address);
            else is_alone = false;
        }
        is_alone_ = is_alone;
    }

    storage::Database& database_;
    Broadcast& broadcast_;
    const MemberOptions options_;
    // A random folder matches no other member, so Join then removes only rows of this very
    // process.
    const std::string folder_ = options_.folder.empty() ? base::RandomHex(16) : options_.folder;
    int node_number_ = 0;
    std::atomic<std::int64_t> id_ = 0;
    std::atomic<milliseconds> renewed_at_ = kNever;
    std::atomic<bool> is_alone_ = true;

    // Only for the renewing thread.
    MemberRows rows_;
    Agreement agreement_;
    std::optional<milliseconds> unbroken_since_;
    // Since when each other member has had this end of its lease. Somebody may set the clock of the database's machine,
    // so a lease counts as lapsed when it wasn't renewed for as long as it lasts.
    struct Sight {
        std::int64_t leaseEnd = 0;
        milliseconds since{};
    };
    std::map<std::int64_t, Sight> sights_;

    std::mutex mutex_;
    std::condition_variable_any news_;
    bool has_news_ = false;
    // Declared after the mutex and the condition that its callback uses, so it is destroyed before
    // them.
    Subscription changes_;
    std::jthread thread_;
};

}  // namespace

std::unique_ptr<Membership> LeasedMembership(storage::Database& database,
                                             std::unique_ptr<storage::Database> own_database, Broadcast& broadcast,
                                             MemberOptions options) {
    return std::make_unique<Leased>(database, std::move(own_database), broadcast, std::move(options));
}

}  // namespace state
