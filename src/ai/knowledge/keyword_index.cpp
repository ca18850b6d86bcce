#include "ai/knowledge/keyword_index.h"

#include <fmt/format.h>

#include "ai/knowledge/terms.h"
#include "base/crypto/crypto.h"
#include "base/files/files.h"
#include "base/text/characters.h"

namespace ai {
namespace {

// The base's name is one word to the index, by which it narrows a search.
std::string Named(const std::string& base) { return "base:" + base::MD5(base); }

void RemoveRows(storage::Connection& connection, const std::string& base) {
    const auto rows = connection.List<std::int64_t>("select rowid from chunk where chunk match ?", Named(base));
    for (const std::int64_t row : rows) connection.Execute("delete from chunk where rowid=?", row);
}

}  // namespace

storage::Database& KeywordIndex::Open() {
    const std::lock_guard lock(mutex_);
    if (database_) return *database_;
    base::MakeFolder(file_.parent_path(), 0700);
    auto database = storage::OpenSqlite(file_, storage::Contents::Derived);
    database->Write([](storage::Connection& connection) {
        connection.Execute(
            "create virtual table if not exists chunk using fts5(base, id unindexed, content, "
            "tokenize='unicode61')");
    });
    database_ = std::move(database);
    return *database_;
}

bool KeywordIndex::Has(const std::string& base) {
    return Open().Read([&](storage::Connection& connection) {
        return connection.Value<std::int64_t>("select rowid from chunk where chunk match ? limit 1", Named(base))
            .has_value();
    });
}

void KeywordIndex::Index(const std::string& base, const std::vector<Chunk>& chunks) {
    const std::string name = base::MD5(base);
    Open().Write([&](storage::Connection& connection) {
        RemoveRows(connection, base);
        for (const Chunk& chunk : chunks)
            connection.Execute("insert into chunk(base, id, content) values (?,?,?)", name, chunk.id,
                               base::WithSpreadCharacters(chunk.content));
    });
}

void KeywordIndex::Remove(const std::string& base) {
    Open().Write([&](storage::Connection& connection) { RemoveRows(connection, base); });
}

std::vector<std::int64_t> KeywordIndex::Find(const std::string& base, std::string_view query, std::size_t count) {
    std::string words;
    for (const std::string& term : TermsOf(query))
        words += fmt::format(R"({}"{}")", words.empty() ? "" : " OR ", base::WithSpreadCharacters(term));
    if (words.empty()) return {};
    return Open().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>(
            "select id from chunk where chunk match ? order by bm25(chunk, 0, 0, 1) limit ?",
            fmt::format("{} AND content:({})", Named(base), words), count);
    });
}

}  // namespace ai
