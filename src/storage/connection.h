#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/time.h"
#include "storage/record.h"

namespace storage {

// A value to bind to a statement. Strings are not copied: they must outlive the call.
using Bound = std::variant<std::monostate, std::int64_t, double, std::string_view, base::Time>;

// One run of one statement. Keep it short-lived: it holds its connection's snapshot.
class Rows {
public:
    virtual ~Rows() = default;
    virtual bool Next() = 0;
    virtual bool IsNull(int column) const = 0;
    virtual std::int64_t Integer(int column) const = 0;
    virtual double Real(int column) const = 0;
    virtual std::string Text(int column) const = 0;
    virtual base::Time Time(int column) const = 0;
};

// Whether the largest tables of a MySQL database are split into one for each week.
struct Splitting {
    bool isOn = false;     // new rows go to weekly tables
    bool isInUse = false;  // it is on, or there are weekly tables from a time when it was
    int partitions = 0;    // of each new weekly table
};

// One snapshot of reads, or one transaction. SQL is the same on both databases: names that are SQL words stand in
// back-quotes, values are bound with `?`. Where people's input decides about a name, take it from a checked list.
class Connection {
public:
    virtual ~Connection() = default;

    // Statements are cached by their text, so that text must not carry values.
    virtual std::unique_ptr<Rows> Run(std::string_view sql, std::span<const Bound> values) = 0;
    // Returns how many rows were changed (on MySQL too: also those that already had the new values).
    virtual std::int64_t Change(std::string_view sql, std::span<const Bound> values) = 0;
    virtual std::int64_t LastId() = 0;
    // For the few things that only one of them can do, such as searching a full-text index.
    virtual bool IsSqlite() const = 0;
    // The splitting of its database.
    virtual Splitting GetSplitting() const { return {}; }

    // Inside a write: `call` follows once the transaction is durable, outside it, and not at all if it fails. A crash
    // may lose the call, so use it only to speed up what periodic polling would find anyway.
    void AfterCommit(std::function<void()> call) { after_commit_.push_back(std::move(call)); }

    template <class... Values>
    std::int64_t Execute(std::string_view sql, const Values&... values) {
        const Bound bound[] = {ToBound(values)..., Bound()};
        return Change(sql, std::span(bound, sizeof...(values)));
    }

    // Whole records: `rest` follows "select <columns> from <table>", for example "where name=? order by id limit ?".
    template <json::Record T, class... Values>
    std::vector<T> Select(std::string_view rest, const Values&... values) {
        std::vector<T> records;
        const Bound bound[] = {ToBound(values)..., Bound()};
        auto rows = Run(SelectSql(TableOf<T>(), rest), std::span(bound, sizeof...(values)));
        while (rows->Next()) records.push_back(ReadRecord<T>(*rows));
        return records;
    }

    // The first matching record.
    template <json::Record T, class... Values>
    std::optional<T> Find(std::string_view rest, const Values&... values) {
        const Bound bound[] = {ToBound(values)..., Bound()};
        auto rows = Run(SelectSql(TableOf<T>(), rest), std::span(bound, sizeof...(values)));
        if (!rows->Next()) return std::nullopt;
        return ReadRecord<T>(*rows);
    }

    // The first column of every row, or of the first one.
    template <class V, class... Values>
    std::vector<V> List(std::string_view sql, const Values&... values) {
        std::vector<V> list;
        const Bound bound[] = {ToBound(values)..., Bound()};
        auto rows = Run(sql, std::span(bound, sizeof...(values)));
        while (rows->Next()) list.push_back(ReadColumn<V>(*rows, 0));
        return list;
    }
    template <class V, class... Values>
    std::optional<V> Value(std::string_view sql, const Values&... values) {
        const Bound bound[] = {ToBound(values)..., Bound()};
        auto rows = Run(sql, std::span(bound, sizeof...(values)));
        if (!rows->Next() || rows->IsNull(0)) return std::nullopt;
        return ReadColumn<V>(*rows, 0);
    }

    // Inserts and returns the new id, which the record then carries too. An id other than 0 is kept.
    template <json::Record T>
    std::int64_t Insert(T& record, std::string_view sql = TableOf<T>().insertSql) {
        Change(sql, NewRow(record));
        if constexpr (requires { record.id; }) {
            if (record.id == 0) record.id = LastId();
            return record.id;
        } else {
            return 0;
        }
    }

    // Inserts a record whose new id nobody asks for. MySQL gets many of them in one statement, at the latest before the
    // next statement of another kind.
    template <json::Record T>
    void Append(T& record, std::string_view sql = TableOf<T>().insertSql) {
        AppendRow(sql, NewRow(record));
    }

    // Only the named columns: Update<Role>("name=?, description=? where id=?", name, description, id).
    template <json::Record T, class... Values>
    std::int64_t Update(std::string_view rest, const Values&... values) {
        if constexpr (requires(T & record) { record.updateAt; })
            return Execute("update `" + TableOf<T>().name + "` set update_at=?, " + std::string(rest), base::Now(),
                           values...);
        else return Execute("update `" + TableOf<T>().name + "` set " + std::string(rest), values...);
    }

    // A whole record, but for what stays (IsStaying): Save(role, "where id=?", id).
    template <json::Record T, class... Values>
    std::int64_t Save(const T& record, std::string_view where, const Values&... values) {
        static const std::string set = "update `" + TableOf<T>().name + "` set " +
                                       (requires { record.updateAt; } ? "update_at=?, " : "") + ChangingColumns<T>() +
                                       " ";
        return Change(set + std::string(where), ChangedValues(record, values...));
    }
    // The values for such a statement.
    template <json::Record T, class... Values>
    static std::vector<Bound> ChangedValues(const T& record, const Values&... values) {
        std::vector<Bound> bound;
        bound.reserve(TableOf<T>().columns.size() + sizeof...(values) + 2);
        if constexpr (requires { record.updateAt; }) bound.emplace_back(base::Now());
        ForEachChanging<T>([&](auto member) { bound.push_back(ToBound(record.*member.pointer)); });
        (bound.push_back(ToBound(values)), ...);
        return bound;
    }

    template <json::Record T, class... Values>
    std::int64_t Delete(std::string_view rest, const Values&... values) {
        return Execute("delete from `" + TableOf<T>().name + "` " + std::string(rest), values...);
    }

    template <json::Record T, class... Values>
    std::int64_t Count(std::string_view rest, const Values&... values) {
        return Value<std::int64_t>("select count(*) from `" + TableOf<T>().name + "` " + std::string(rest), values...)
            .value_or(0);
    }

    static Bound ToBound(bool value) { return std::int64_t(value); }
    template <std::integral T>
    static Bound ToBound(T value) {
        return static_cast<std::int64_t>(value);
    }
    static Bound ToBound(double value) { return value; }
    static Bound ToBound(const std::string& value) { return std::string_view(value); }
    static Bound ToBound(std::string_view value) { return value; }
    static Bound ToBound(const char* value) { return std::string_view(value); }
    static Bound ToBound(base::Time value) { return value; }

    // From a row that has the record's columns in their order.
    template <class T>
    static T ReadRecord(const Rows& rows) {
        T record;
        int column = 0;
        json::ForEachMember<T>([&](auto member) {
            auto& target = record.*member.pointer;
            target = ReadColumn<std::remove_cvref_t<decltype(target)>>(rows, column++);
        });
        return record;
    }

protected:
    // `sql` inserts one row, and ends with its values.
    virtual void AppendRow(std::string_view sql, std::span<const Bound> values) { Change(sql, values); }

private:
    friend class Database;

    // Its texts are the record's.
    template <json::Record T>
    static std::vector<Bound> NewRow(T& record) {
        if constexpr (requires { record.createAt; }) record.createAt = base::Now();
        if constexpr (requires { record.updateAt; }) record.updateAt = base::Now();
        const auto& table = TableOf<T>();
        std::vector<Bound> values;
        values.reserve(table.columns.size());
        json::ForEachMember<T>([&](auto member) { values.push_back(ToBound(record.*member.pointer)); });
        for (std::size_t at = 0; at < values.size(); ++at)
            if (table.columns[at].key && values[at] == Bound(std::int64_t(0))) values[at] = Bound();
        return values;
    }

    static std::string SelectSql(const Table& table, std::string_view rest) {
        return table.selectSql + std::string(rest);
    }

    template <class V>
    static V ReadColumn(const Rows& rows, int column) {
        if constexpr (TypeOf<V>() == Type::Boolean) return rows.Integer(column) != 0;
        else if constexpr (TypeOf<V>() == Type::Integer) return static_cast<V>(rows.Integer(column));
        else if constexpr (TypeOf<V>() == Type::Real) return rows.Real(column);
        else if constexpr (TypeOf<V>() == Type::Time) return rows.Time(column);
        else return rows.Text(column);
    }

    std::vector<std::function<void()>> after_commit_;
};

// A `like` pattern for "contains this text": "where lower(name) like lower(?) escape '!'".
std::string Containing(std::string_view text);

}  // namespace storage
