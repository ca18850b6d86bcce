#pragma once

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// How a record maps to its table. A record is described once: its struct with a BOOST_DESCRIBE_STRUCT line and
//     static storage::Layout Table();
// beside the members. Column names follow from the member names (isSystem becomes is_system), column types from the
// member types: bool, int, std::int64_t, double, std::string, base::Time. A member `id` is the automatic key. Members
// `createAt` and `updateAt` are kept by the store: set on insert, and `updateAt` on every update.
namespace storage {

enum class Type { Boolean, Integer, Real, Text, Time };

struct Column {
    std::string name;
    Type type = Type::Text;
    int length = 0;    // longest text in characters; 0: no limit
    bool key = false;  // the automatic number
};

struct Index {
    std::string name;
    std::vector<std::string> columns;
    bool unique = false;
    bool sparse = false;
};

// SQLite's full-text index of one column, in the database that `Database::FullTexts` gives. Its name is the table's
// with
// "_fts". It keeps no copy of the texts, and rows join and leave it by statements of their own; the columns beside the
// text narrow a search.
struct FullText {
    std::string text;
    std::vector<std::string> beside;

    // Words are also indexed by their prefix of exactly this many characters.
    static constexpr int kPrefixLength = 3;
};

// What the record's struct cannot say by itself.
struct Layout {
    struct Length {
        std::string_view column;
        int characters;
    };
    std::string table;
    std::vector<Length> lengths = {};
    std::vector<std::string> indexed = {};  // columns with a plain index of their own
    // The same for texts that most rows don't have: on SQLite the index leaves these rows out. A query says that it
    // doesn't look for them: "where token=? and token<>''".
    std::vector<std::string> sparselyIndexed = {};
    std::vector<Index> indexes = {};  // names are unique in the whole database
    std::optional<FullText> fullText = {};
    // Ids that people and links know without their project: no two databases of an installation give the same one.
    bool uniqueIds = false;
};

inline Index Unique(std::string name, std::vector<std::string> columns) {
    return {std::move(name), std::move(columns), true};
}

struct Table {
    std::string name;
    std::vector<Column> columns;
    std::vector<Index> indexes;
    std::optional<FullText> fullText;
    bool uniqueIds = false;
    std::int64_t firstId = 0;  // of a new table on MySQL; 0: it counts from 1
    // The beginnings of "select all columns" and the whole "insert a row", made once.
    std::string selectSql = {};
    std::string insertSql = {};
    // MySQL spreads the rows of a new table over so many partitions by this column. Every unique index includes it.
    std::string partitionColumn = {};
    int partitions = 0;
};

template <class T>
constexpr Type TypeOf() {
    if constexpr (std::is_same_v<T, bool>) return Type::Boolean;
    else if constexpr (std::is_integral_v<T>) return Type::Integer;
    else if constexpr (std::is_same_v<T, double>) return Type::Real;
    else if constexpr (std::is_same_v<T, base::Time>) return Type::Time;
    else {
        static_assert(std::is_same_v<T, std::string>, "a record's members are plain values");
        return Type::Text;
    }
}

// Joins what the struct and its layout say; throws std::logic_error when they don't fit together. Texts in a unique
// index need a length, because MySQL cannot compare longer ones there.
Table MakeTable(Layout layout, std::vector<Column> columns);
// A table of the same form whose name, and those of its indexes, end in `suffix`.
Table WithSuffix(Table table, std::string_view suffix);
// Throws std::logic_error when two indexes share a name, which SQLite refuses.
void CheckIndexNames(const std::vector<Table>& tables);

template <json::Record T>
const Table& TableOf() {
    static const Table table = [] {
        std::vector<Column> columns;
        json::ForEachMember<T>([&](auto member) {
            using Member = std::remove_cvref_t<decltype(std::declval<T>().*member.pointer)>;
            columns.push_back({.name = json::SnakeCase(member.name), .type = TypeOf<Member>()});
        });
        return MakeTable(T::Table(), std::move(columns));
    }();
    return table;
}

template <class T>
consteval bool HasMember(std::string_view name) {
    bool has = false;
    json::ForEachMember<T>([&](auto member) { has = has || member.name == name; });
    return has;
}

// Whether a save of a record leaves this member as it is: its id, the times that the store keeps, and what
// `T::kStaying` names. All else is written anew.
template <class T>
consteval bool IsStaying(std::string_view member) {
    if (member == "id" || member == "createAt" || member == "updateAt") return true;
    if constexpr (requires { T::kStaying; }) {
        for (const std::string_view name : T::kStaying) {
            if (!HasMember<T>(name)) throw std::logic_error("kStaying names what isn't a member");
            if (name == member) return true;
        }
    }
    return false;
}

template <class T, class Visitor>
void ForEachChanging(Visitor&& visitor) {
    json::ForEachMember<T>([&](auto member) {
        if constexpr (!IsStaying<T>(member.name)) visitor(member);
    });
}

// "`name`=?, `is_open`=?"
template <class T>
const std::string& ChangingColumns() {
    static const std::string columns = [] {
        std::string list;
        ForEachChanging<T>([&](auto member) {
            list.append(list.empty() ? "`" : ", `").append(json::SnakeCase(member.name)).append("`=?");
        });
        return list;
    }();
    return columns;
}

}  // namespace storage
