#include "runs/history/search.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cctype>
#include <functional>
#include <ranges>

#include "base/reason.h"
#include "base/text/characters.h"
#include "storage/phrase.h"

namespace runs {
namespace {

// Texts are scanned for as long as at least one in this many matches, after an initial number that may all miss.
constexpr std::size_t kReadForOne = 4;
constexpr std::size_t kReadAtLeast = 1000;
// So few runs are read to the last one: the index would collect the words of all other projects and workflows, too.
constexpr std::int64_t kFew = 10'000;

// SQLite's index passes over what stands around words.
std::string_view WithoutMarksAround(std::string_view text) {
    const auto is_mark = [](char byte) {
        return (byte & 0x80) == 0 && !std::isalnum(static_cast<unsigned char>(byte));
    };
    while (!text.empty() && is_mark(text.front())) text.remove_prefix(1);
    while (!text.empty() && is_mark(text.back())) text.remove_suffix(1);
    return text;
}

// It lies in a file of its own, which can't always be used.
bool HasIndex(storage::Connection& connection) {
    return connection.Value<std::int64_t>("select count(*) from pragma_table_info('execution_fts')") > 0;
}

// Gets rows, newest first, until it returns false.
using Take = std::function<bool(std::int64_t id)>;

void ForEachRow(const Selection& selection, std::int64_t last, const std::string& pattern, const Take& take) {
    for (const auto& stretch : selection.Stretches())
        if (stretch.first <= last)
            for (const std::int64_t id : selection.Rows(stretch, pattern))
                if (id <= last && !take(id)) return;
}

// The index answers in the order of the rows. It also knows the columns that narrow the search; the rows themselves are
// checked last.
void ForEachHit(const Selection& selection, std::int64_t last, const std::string& words, const Take& take) {
    const ExecutionFilter& filter = selection.Filter();
    // A uuid is five words to the index, and the first is quicker to find than all in a row.
    const std::string project = filter.project.substr(0, filter.project.find('-'));
    std::string match = fmt::format(R"(search_text:{} AND project:"{}")", words, project);
    if (const std::int64_t id = filter.with.workflowId; id > 0) match += fmt::format(R"( AND workflow_id:"{}")", id);
    if (const auto& statuses = selection.Statuses(); statuses.size() < std::size(kRunStatuses))
        match += fmt::format(R"( AND status:("{}"))", fmt::join(statuses | std::views::transform(Text), R"(" OR ")"));
    const std::int64_t first = selection.Stretches().back().first;
    WhereClause where = selection.Between(first, last);
    where.values.insert(where.values.begin(), {match, first, last});
    const auto rows = selection.Connection().Run(fmt::format("select id from (select rowid hit from execution_fts "
                                                             "where execution_fts match ? and rowid between ? and ?) "
                                                             "cross join execution on id=hit {} order by hit desc",
                                                             where.sql),
                                                 where.values);
    while (rows->Next() && take(rows->Integer(0))) {
    }
}

// For a prefix that isn't indexed, the index first collects all runs with such a word: quick for a rare prefix, slow
// for a common one. But a common one is soon found in the texts themselves, so these are scanned first.
void ForEachWithPhrase(const Selection& selection, const std::string& keyword, const Take& take) {
    storage::Connection& connection = selection.Connection();
    storage::Phrase phrase(keyword);
    const std::int64_t runs = selection.Count();
    std::size_t allowed = runs <= kFew ? static_cast<std::size_t>(runs) : kReadAtLeast;
    std::optional<std::int64_t> given_up;  // at this row
    const Take read = [&](std::int64_t id) {
        if (allowed-- == 0) {
            given_up = id;
            return false;
        }
        if (!phrase.IsIn(connection.Value<std::string>("select search_text from execution where id=?", id).value()))
            return true;
        allowed += kReadForOne;
        return take(id);
    };

    // The very newest have no text yet.
    const auto last = std::min(selection.Stretches().front().last,
                               connection.Value<std::int64_t>("select max(id) from execution_fts_docsize").value_or(0));
    if (const std::string listed = phrase.Listed(); listed.empty()) ForEachRow(selection, last, "", read);
    else ForEachHit(selection, last, listed, read);
    if (given_up) ForEachHit(selection, *given_up, fmt::format(R"("{}"*)", keyword), take);
}

}  // namespace

std::vector<std::int64_t> Search(const RunTables& tables, const ExecutionFilter& filter, std::size_t wanted) {
    const Selection selection(tables, filter);
    if (selection.Stretches().empty()) return {};
    std::vector<std::int64_t> found;
    const Take take = [&](std::int64_t id) {
        found.push_back(id);
        return found.size() < wanted;
    };
    if (!tables.Connection().IsSqlite()) {
        const std::string_view words = WithoutMarksAround(filter.keyword);
        if (!words.empty())
            ForEachRow(selection, selection.Stretches().front().last, storage::Containing(base::Composed(words)), take);
        return found;
    }
    if (!HasIndex(tables.Connection()))
        base::ThrowInternal("runs can't be searched by their words at the moment",
                            base::OnPages("executions.no_search"));
    const std::string words = base::WithSpreadCharacters(filter.keyword);
    ForEachWithPhrase(selection, words, take);
    if (words == filter.keyword || found.size() >= wanted) return found;
    // Texts that an earlier version stored have these characters in one piece.
    ForEachWithPhrase(selection, filter.keyword, take);
    std::ranges::sort(found, std::greater());
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

}  // namespace runs
