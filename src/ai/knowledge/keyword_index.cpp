/*
 * Keeps the chunks of all bases in one FTS5 table of SQLite, where a column with the digest of the
 * base's name tells them apart. Work on the database goes through Use, which opens the file when
 * it is first needed, shares it among threads and replaces it when it is damaged. Find turns a
 * question into quoted words and numbers, and FindWords ranks the rows: those with a rare number
 * first, then the others by bm25.
 */
#include "ai/knowledge/keyword_index.h"

#include <fmt/ranges.h>

#include <boost/algorithm/string/join.hpp>

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

#include "ai/knowledge/terms.h"
#include "base/crypto/crypto.h"
#include "base/files/files.h"
#include "base/text/characters.h"

namespace ai {
namespace {

// The base's name is one word to the index, by which it narrows a search.
std::string Column(const std::string& digest) { return "base:" + digest; }
std::string Named(const std::string& base) { return Column(base::MD5(base)); }

// The tokenizer parts words only at characters that are neither letters nor digits. That is why
// contents and the terms of a question both pass through WithSpreadCharacters; a change to one
// side alone would lose matches.
void Prepare(storage::Database& database) {
    database.Write([](storage::Connection& connection) {
        connection.Execute(
            "create virtual table if not exists chunk using fts5(base, id unindexed, content, "
            "tokenize='unicode61')");
    });
}

// A base without chunks has no row and so counts as missing each time.
bool Has(storage::Database& database, const std::string& base) {
    return database.Read([&](storage::Connection& connection) {
        return connection.Value<std::int64_t>("select rowid from chunk where chunk match ? limit 1", Named(base))
            .has_value();
    });
}

void RemoveRows(storage::Connection& connection, const std::string& named) {
    const auto rows = connection.List<std::int64_t>("select rowid from chunk where chunk match ?", named);
    for (const std::int64_t row : rows) connection.Execute("delete from chunk where rowid=?", row);
}

void Replace(storage::Database& database, const std::string& base, const std::vector<Chunk>& chunks) {
    const std::string name = base::MD5(base);
    database.Write([&](storage::Connection& connection) {
        RemoveRows(connection, Named(base));
        for (const Chunk& chunk : chunks)
            connection.Execute("insert into chunk(base, id, content) values (?,?,?)", name, chunk.id,
                               base::WithSpreadCharacters(chunk.content));
    });
}

// How much of the question a row holds.
struct Held {
    std::size_t words = 0;
    std::int64_t numbers = 0;
    // Set by a word that few chunks hold. It tells only along with a third of the question's
    // words: one of three is enough, one of four is not.
    bool hasRareWord = false;

    // A question about something else often shares one word with a base, such as "cost".
    bool IsTelling(std::size_t all) const { return words == all || numbers > 0 || (hasRareWord && words * 3 >= all); }
};

// Collects candidates in `best` and what they hold in `held`. Those found by numbers come on top
// of `count`, so the result may be longer than that.
std::vector<WordMatch> FindWords(storage::Connection& connection, const std::string& base,
                                 const std::vector<std::string>& words, const std::vector<std::string>& numbers,
                                 std::size_t count) {
    constexpr std::int64_t kRare = 6;       // one passage in so many
    constexpr std::int64_t kHardlyAny = 3;  // a row may stand in two, and be mentioned elsewhere

    const auto rows_with = [&](const std::string& some) {
        return connection.List<std::int64_t>("select rowid from chunk where chunk match ?",
                                             fmt::format("{} AND content:({})", base, some));
    };
    const auto chunks =
        connection.Value<std::int64_t>("select count(*) from chunk where chunk match ?", base).value_or(0);
    std::map<std::int64_t, Held> held;
    std::vector<std::int64_t> best;
    for (const std::string& number : numbers) {
        const auto rows = rows_with(number);
        // Skips a number that too many rows hold to tell them apart: more than 3 among 40 chunks,
        // more than 2 among 4, more than 1 in a tiny base.
        if (std::ssize(rows) > std::clamp<std::int64_t>(chunks / 2, 1, kHardlyAny)) continue;
        for (const std::int64_t row : rows)
            if (++held[row].numbers == 1) best.push_back(row);
    }
    // The weights let only the content count. bm25 gives better rows lower values, so the
    // ascending order puts the best first. Rows that a number has already brought in keep their
    // earlier place.
    for (const std::int64_t row : connection.List<std::int64_t>(
             "select rowid from chunk where chunk match ? order by bm25(chunk, 0, 0, 1) limit ?",
             fmt::format("{} AND content:({})", base, boost::join(words, " OR ")), count))
        if (held.try_emplace(row).second) best.push_back(row);
    for (const std::string& word : words) {
        const auto rows = rows_with(word);
        // Up to 6 rows of 40 chunks; below 12 chunks, a single one.
        const bool is_rare = std::ssize(rows) <= std::max<std::int64_t>(chunks / kRare, 1);
        for (const std::int64_t row : rows)
            if (const auto found = held.find(row); found != held.end()) {
                ++found->second.words;
                found->second.hasRareWord |= is_rare;
            }
    }
    std::vector<WordMatch> matches;
    for (const std::int64_t row : best)
        matches.push_back({connection.Value<std::int64_t>("select id from chunk where rowid=?", row).value_or(0),
                           held[row].IsTelling(words.size()), held[row].numbers});
    return matches;
}

}  // namespace

// Returns with the shared lock held and the database open. A shared lock can't be turned into an
// exclusive one, so it is given up first, and another thread may open the database in between:
// hence the second look and the loop.
std::shared_lock<std::shared_mutex> KeywordIndex::Open() {
    while (true) {
        std::shared_lock held(mutex_);
        if (database_) return held;
        held.unlock();
        const std::lock_guard alone(mutex_);
        if (database_) continue;
        base::MakeFolder(file_.parent_path(), 0700);
        database_ = storage::OpenDerived(file_, Prepare);
    }
}

// On a damaged file, `work` runs again with a new one.
template <class Work>
auto KeywordIndex::Use(Work&& work) {
    // The shared lock has to end with this block, since the handler takes the same mutex alone and
    // would otherwise wait for itself.
    try {
        const auto held = Open();
        return work(*database_);
    } catch (const storage::Damaged& damage) {
        const std::lock_guard alone(mutex_);
        database_.reset();
        database_ = storage::MakeDerivedAnew(file_, Prepare, damage);
    }
    const auto held = Open();
    return work(*database_);
}

void KeywordIndex::Index(const std::string& base, const std::vector<Chunk>& chunks) {
    Use([&](storage::Database& database) { Replace(database, base, chunks); });
}

void KeywordIndex::Remove(const std::string& base) {
    Use([&](storage::Database& database) {
        database.Write([&](storage::Connection& connection) { RemoveRows(connection, Named(base)); });
    });
}

void KeywordIndex::KeepOnly(const std::vector<std::string>& bases) {
    std::error_code missing;
    if (!std::filesystem::exists(file_, missing)) return;
    std::set<std::string> kept;
    for (const std::string& base : bases) kept.insert(base::MD5(base));
    Use([&](storage::Database& database) {
        // The column holds digests already, so Column is right here, and Named would hash them
        // once more.
        for (const std::string& digest : database.Read([](storage::Connection& connection) {
                 return connection.List<std::string>("select distinct base from chunk");
             }))
            if (!kept.contains(digest))
                database.Write([&](storage::Connection& connection) { RemoveRows(connection, Column(digest)); });
        // A command to FTS5 in the form of an insertion: it merges the whole index, which drops
        // the entries of deleted rows.
        database.Write([](storage::Connection& connection) {
            connection.Execute("insert into chunk(chunk) values ('optimize')");
        });
    });
}

std::vector<WordMatch> KeywordIndex::Find(const std::string& base, std::string_view query, std::size_t count,
                                          const std::function<std::vector<Chunk>()>& chunks) {
    // In quotes, a word such as NEAR or OR is text to FTS5 and no operator.
    const auto quoted = [](const std::string& text) { return fmt::format("\"{}\"", text); };
    std::vector<std::string> words;
    for (const std::string& term : TermsOf(query)) words.push_back(quoted(base::WithSpreadCharacters(term)));
    if (words.empty()) return {};
    std::vector<std::string> numbers;
    for (const std::vector<std::string>& ways : NumbersIn(query))
        numbers.push_back(fmt::format("{}", fmt::join(ways | std::views::transform(quoted), " OR ")));
    return Use([&](storage::Database& database) {
        // Done within Use, so that after damage the second run finds the new file empty and fills
        // in this base again.
        if (!Has(database, base)) Replace(database, base, chunks());
        return database.Read(
            [&](storage::Connection& connection) { return FindWords(connection, Named(base), words, numbers, count); });
    });
}

}  // namespace ai
