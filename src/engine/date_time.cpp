/*
 * Turns a written time into a UTC second and a fraction. ParseDateTime asks Reader for one piece
 * after another, from the year to the zone, without checking in between: a failure is remembered,
 * and the test at the end rejects the text as a whole. The calls must follow the order of the
 * text, because each piece taken shortens what is left.
 */
#include "engine/date_time.h"

namespace engine {
namespace {

// Reads a text from left to right. What doesn't fit makes everything after it fail too.
class Reader {
public:
    explicit Reader(std::string_view text) : rest_(text) {}

    bool Ended() const { return rest_.empty(); }
    bool Failed() const { return failed_; }

    bool Takes(char wanted) {
        if (!rest_.starts_with(wanted)) return false;
        rest_.remove_prefix(1);
        return true;
    }
    void Expect(char wanted) { failed_ = !Takes(wanted) || failed_; }

    int Digits(int min, int max) {
        int number = 0;
        int count = 0;
        // Digits beyond `max` are left for the next check: "20260-03-02" gives the year 2026, and
        // the expected '-' then meets "0" and fails.
        for (; count < max && NextIsDigit(); ++count) number = 10 * number + TakeDigit();
        failed_ = failed_ || count < min;
        return number;
    }

    // Digits beyond the ninth don't count.
    std::chrono::nanoseconds Fraction() {
        failed_ = failed_ || !NextIsDigit();
        std::int64_t fraction = 0;
        // ".12" gives 100,000,000 + 20,000,000 nanoseconds. After nine digits `unit` is 0, so
        // further ones are consumed but add nothing.
        for (std::int64_t unit = 100'000'000; NextIsDigit(); unit /= 10) fraction += unit * TakeDigit();
        return std::chrono::nanoseconds(fraction);
    }

    // What a zone is ahead of UTC: "Z", "+01:00" or nothing.
    std::chrono::minutes Zone() {
        const bool is_ahead = Takes('+');
        if (!is_ahead && !Takes('-')) {
            Takes('Z');
            return {};
        }
        const std::chrono::hours hours(Digits(2, 2));
        Expect(':');
        const std::chrono::minutes minutes(Digits(2, 2));
        return is_ahead ? hours + minutes : -(hours + minutes);
    }

private:
    bool NextIsDigit() const { return !rest_.empty() && rest_.front() >= '0' && rest_.front() <= '9'; }
    int TakeDigit() {
        // Call it only after NextIsDigit: front() of an empty view is undefined.
        const int digit = rest_.front() - '0';
        rest_.remove_prefix(1);
        return digit;
    }

    std::string_view rest_;
    bool failed_ = false;
};

}  // namespace

std::optional<DateTime> ParseDateTime(std::string_view text) {
    Reader reader(text);
    const std::chrono::year year(reader.Digits(4, 4));
    reader.Expect('-');
    const std::chrono::month month(static_cast<unsigned>(reader.Digits(2, 2)));
    reader.Expect('-');
    const std::chrono::day day(static_cast<unsigned>(reader.Digits(2, 2)));
    // After a blank no zone is read, so the "Z" of "2026-03-02 00:00:00Z" is left over and the
    // text is rejected.
    const bool may_have_zone = reader.Takes('T');
    if (!may_have_zone) reader.Expect(' ');
    const int hour = reader.Digits(1, 2);
    reader.Expect(':');
    const int minute = reader.Digits(2, 2);
    reader.Expect(':');
    const int second = reader.Digits(2, 2);
    std::chrono::nanoseconds fraction{0};
    if (reader.Takes('.')) fraction = reader.Fraction();
    const std::chrono::minutes ahead = may_have_zone ? reader.Zone() : std::chrono::minutes(0);

    const std::chrono::year_month_day date(year, month, day);
    if (reader.Failed() || !reader.Ended() || !date.ok() || hour > 23 || minute > 59 || second > 59)
        return std::nullopt;
    // What is ahead of UTC is subtracted: 00:30 at +01:00 becomes 23:30 of the day before.
    return DateTime{std::chrono::sys_days(date) + std::chrono::hours(hour) + std::chrono::minutes(minute) +
                        std::chrono::seconds(second) - ahead,
                    fraction};
}

}  // namespace engine
