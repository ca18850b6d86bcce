#pragma once

#include <algorithm>
#include <string>

#include "accounts/page.h"
#include "storage/database.h"

namespace accounts {

// A page, newest first, of what lies in any of the databases: a person's tasks of all projects. `where` starts with
// "where" and narrows the rows. The record's table has unique ids.
template <json::Record T, class... Values>
Page<T> PageOfAll(storage::Databases& databases, const std::string& where, std::int64_t limit, std::int64_t offset,
                  const Values&... values) {
    limit = PageLimit(limit);
    offset = PageOffset(offset);
    const auto all = databases.All();
    const bool is_alone = all.size() == 1;
    Page<T> page;
    for (storage::Database* database : all) {
        database->Read([&](storage::Connection& connection) {
            page.total += connection.Count<T>(where, values...);
            auto rows = connection.Select<T>(where + " order by create_at desc, id desc limit ? offset ?", values...,
                                             is_alone ? limit : limit + offset, is_alone ? offset : 0);
            std::ranges::move(rows, std::back_inserter(page.list));
        });
    }
    if (is_alone) return page;
    std::ranges::stable_sort(page.list, std::ranges::greater(), &T::createAt);
    page.list.erase(page.list.begin(), page.list.begin() + std::min<std::int64_t>(offset, std::ssize(page.list)));
    if (std::ssize(page.list) > limit) page.list.resize(limit);
    return page;
}

}  // namespace accounts
