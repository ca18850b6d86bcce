#include "workspace/data_tables/cells.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <limits>

#include "base/reason.h"
#include "base/text/values.h"
#include "engine/date_time.h"
#include "engine/number.h"

namespace workspace {
namespace {

constexpr std::size_t kDateLength = std::string_view("2026-03-02").size();
// Beyond it, a number of seconds would lie 30,000 years ahead: it counts milliseconds.
constexpr std::int64_t kMaxSeconds = 1'000'000'000'000;

bool Fits(std::string_view text, std::string_view pattern) {
    if (text.size() != pattern.size()) return false;
    for (std::size_t at = 0; at < text.size(); ++at)
        if (pattern[at] == '0' ? text[at] < '0' || text[at] > '9' : text[at] != pattern[at]) return false;
    return true;
}

std::string_view Cut(std::string_view& text, std::size_t length) {
    const std::string_view front = text.substr(0, length);
    text.remove_prefix(front.size());
    return front;
}

// "2026-03-02 09:05:07.120+01:00" and its shorter forms become "2026-03-02T09:05:07.12+01:00". Without an offset it is
// UTC. Empty when the text is no time.
std::string ShownTime(std::string_view text) {
    std::string shown(Cut(text, kDateLength));
    if (text.empty()) text = " 00:00";
    if (const char separator = Cut(text, 1)[0]; separator != ' ' && separator != 'T') return {};
    const std::string_view minutes = Cut(text, 5);
    if (!Fits(minutes, "00:00")) return {};
    shown.append(" ").append(minutes);
    if (Fits(text.substr(0, 3), ":00")) shown += Cut(text, 3);
    else shown += ":00";
    if (!engine::ParseDateTime(shown)) return {};  // such as "2026-02-30"
    shown[kDateLength] = 'T';
    if (text.starts_with('.')) {
        const std::size_t end = std::min(text.find_first_not_of("0123456789", 1), text.size());
        std::string_view fraction = Cut(text, end);
        while (fraction.ends_with('0') || fraction == ".") fraction.remove_suffix(1);
        shown += fraction;
    }
    if (text.empty() || text == "Z" || text == "+00:00") return shown + 'Z';
    return Fits(text, "+00:00") || Fits(text, "-00:00") ? shown.append(text) : std::string();
}

std::string ShownTime(std::int64_t since_1970) {
    const bool in_seconds = since_1970 >= -kMaxSeconds && since_1970 <= kMaxSeconds;
    const std::chrono::sys_time<std::chrono::milliseconds> time(
        std::chrono::milliseconds(in_seconds ? since_1970 * 1000 : since_1970));
    const auto days = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(days);
    const std::chrono::hh_mm_ss clock(time - days);
    return ShownTime(fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}.{:03}", int(date.year()), unsigned(date.month()),
                                 unsigned(date.day()), clock.hours().count(), clock.minutes().count(),
                                 clock.seconds().count(), clock.subseconds().count()));
}

}  // namespace

storage::Bound ToCell(std::string_view column, const json::Value& value) {
    switch (value.kind()) {
        case boost::json::kind::null: return {};
        case boost::json::kind::bool_: return std::int64_t(value.get_bool());
        case boost::json::kind::int64: return value.get_int64();
        case boost::json::kind::uint64: return static_cast<double>(value.get_uint64());
        case boost::json::kind::double_: return value.get_double();
        case boost::json::kind::string: return std::string_view(value.get_string());
        default: break;
    }
    base::ThrowInternal(fmt::format("column '{}' takes no {}", column, value.is_array() ? "list" : "object"));
}

void CheckKeepsDigits(const storage::Bound& cell) {
    std::string text;
    if (const auto* number = std::get_if<std::int64_t>(&cell)) text = fmt::to_string(*number);
    else if (const auto* typed = std::get_if<std::string_view>(&cell)) text = base::Trim(*typed);
    std::string_view digits = text;
    if (digits.starts_with('-') || digits.starts_with('+')) digits.remove_prefix(1);
    digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
    if (digits.size() <= std::numeric_limits<double>::digits10) return;
    if (digits.find_first_not_of("0123456789") != digits.npos) return;
    // What the column shows may also be written back, though it stands for a number next to it.
    const auto number = engine::ToNumber(digits);
    if (number && (fmt::format("{:.0f}", *number) == digits || json::Text(*number) == digits)) return;
    base::ThrowInvalid(fmt::format("a number column can't keep all digits of {}: use a text column", text),
                       base::OnPages("data_tables.long_number").With("value", text));
}

// SQLite has turned every text that is a number into one where the column's type asks for it, so the text alone tells
// how the cell is stored.
json::Value ShownCell(const storage::Rows& rows, int column, std::string_view type) {
    if (rows.IsNull(column)) return nullptr;
    std::string text = rows.Text(column);
    if (type == "number" && engine::ToNumber(text)) return json::Value(json::Text(rows.Real(column)));
    if (type == "datetime") {
        const auto count = engine::ToInteger(text);
        std::string time = count ? ShownTime(*count) : ShownTime(text);
        if (!time.empty()) text = std::move(time);
    }
    return json::Value(text);
}

std::string RowTime(base::Time time) {
    std::string text = base::Rfc3339(time);
    text[kDateLength] = ' ';
    if (text.ends_with('Z')) text.replace(text.size() - 1, 1, "+00:00");
    return text;
}

std::string ShownRowTime(std::string stored) {
    if (stored.size() > kDateLength) stored[kDateLength] = 'T';
    return stored;
}

base::Time TimeOfCell(std::string_view text) { return base::TimeFromRfc3339(ShownTime(text)); }

}  // namespace workspace
