/*
 * Decides who holds a named lock by reading its row, working out the queue that follows from a
 * member's wish, and writing that back only if the row is still as it was read. SettleLock repeats
 * TrySettle until a write succeeds or none is needed. No lock is kept on the row between reading
 * and writing; the conditions in Store and the unique index behind Create detect a concurrent
 * change instead.
 */
#include "state/members/lock_rows.h"

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/text/utf8.h"
#include "state/members/records.h"

namespace state {
namespace {

using Line = std::vector<std::int64_t>;
using Want = LockWish::Want;

bool Contains(const Line& line, std::int64_t member) { return std::ranges::find(line, member) != line.end(); }

// The holder and those waiting become one line: member 7 with [8,9] waiting gives 7, 8, 9.
Line LineOf(const DatabaseLock& row) {
    Line line = row.waiting.empty() ? Line() : json::To<Line>(json::Parse(row.waiting));
    line.insert(line.begin(), row.member);
    return line;
}

Line Apply(const LockWish& wish, Line line, const Line& living) {
    std::erase_if(line, [&](std::int64_t member) { return !Contains(living, member); });
    const bool is_first = !line.empty() && line.front() == wish.member;
    if (wish.want == Want::Nothing || (is_first && wish.hasHadTurn) || (!is_first && wish.want == Want::IfFree))
        std::erase(line, wish.member);
    const bool joins = wish.want == Want::Turn || (wish.want == Want::IfFree && line.empty());
    // A member that was itself evicted can't join, or the lock would go to an id that no longer
    // lives.
    if (joins && Contains(living, wish.member) && !Contains(line, wish.member)) line.push_back(wish.member);
    return line;
}

// False when another member has changed the row since it was read.
bool Store(storage::Connection& connection, const DatabaseLock& row, const Line& line) {
    // The old member and waiting list are in the condition, so a row changed meanwhile matches
    // nothing and the caller starts again.
    if (line.empty())
        return connection.Delete<DatabaseLock>("where id=? and `member`=? and waiting=?", row.id, row.member,
                                               row.waiting) == 1;
    const std::string waiting = line.size() == 1 ? "" : json::Text(json::ToValue(Line(line.begin() + 1, line.end())));
    return connection.Update<DatabaseLock>("`member`=?, waiting=? where id=? and `member`=? and waiting=?",
                                           line.front(), waiting, row.id, row.member, row.waiting) == 1;
}

// Reached only when the line was empty and the wisher becomes its first, hence the member. If two
// members find no row, the unique resource lets one insert; the other gets false and then reads
// that row.
bool Create(storage::Connection& connection, const std::string& resource, const LockWish& wish) {
    DatabaseLock row{.resource = resource,
                     .description = wish.name.substr(0, DatabaseLock::kDescriptionLength),
                     .member = wish.member};
    try {
        connection.Insert(row);
        return true;
    } catch (const storage::DuplicateKey&) {
        return false;
    }
}

// Nothing when another member has changed the row concurrently.
std::optional<LockOutcome> TrySettle(storage::Connection& connection, const std::string& resource,
                                     const LockWish& wish) {
    // The row first: a member that is in it and not among those read afterwards has ended permanently.
    const auto row = connection.Find<DatabaseLock>("where resource=?", resource);
    const Line before = row ? LineOf(*row) : Line();
    const Line after = Apply(wish, before, connection.List<std::int64_t>("select id from cluster_member"));
    const bool is_held = !after.empty() && after.front() == wish.member;
    // The holder writes even an unchanged row, and so waits for a release of its own whose commit is still under way.
    if (after == before && !is_held) return LockOutcome{};
    if (!(row ? Store(connection, *row, after) : Create(connection, resource, wish))) return std::nullopt;
    return LockOutcome{.isHeld = is_held,
                       .isHandedOver = row && !is_held && !after.empty() && after.front() != row->member};
}

}  // namespace

std::string LockResource(const std::string& name) {
    // Only a digest has the full length, so no name can be mistaken for one.
    if (name.size() < DatabaseLock::kResourceLength && base::IsUtf8(name)) return name;
    // A name of 31 bytes is kept; one of 32 bytes, or one that isn't UTF-8, becomes 32 hex digits.
    return base::HmacSha256Hex(name, "lock").substr(0, DatabaseLock::kResourceLength);
}

// Each attempt is a new transaction, so it sees what the competing member has committed.
LockOutcome SettleLock(storage::Database& database, const std::string& resource, const LockWish& wish) {
    for (;;)
        if (const auto outcome =
                database.Write([&](storage::Connection& connection) { return TrySettle(connection, resource, wish); },
                               storage::Isolation::ReadCommitted))
            return *outcome;
}

// Nothing also when the holder is dead, even if others wait: the row names the next one only after
// somebody settles it.
std::optional<std::int64_t> ReadLockHolder(storage::Database& database, const std::string& resource) {
    return database.Read([&](storage::Connection& connection) {
        return connection.Value<std::int64_t>(
            "select `member` from database_lock where resource=? and `member` in (select id from cluster_member)",
            resource);
    });
}

// Locks for which the member merely waits are not among them.
std::vector<std::string> ReadOwnAndOrphanedLocks(storage::Database& database, std::int64_t member) {
    return database.Read([&](storage::Connection& connection) {
        return connection.List<std::string>(
            "select resource from database_lock where `member`=? or `member` not in (select id from cluster_member)",
            member);
    });
}

}  // namespace state
