/*
 * Turns numbers, amounts and dates as people write them into plain text that programs can read.
 * WayIn translates a setting into the flag `way`, which PlainNumber and PlainDate take to choose
 * between the two conventions. ReadAmount only parts the currency from the number and leaves the
 * separators in it, so the number still needs PlainNumber. Text that doesn't fit gives an empty
 * result instead of an error; only a setting with an unknown value throws.
 */
#include "workspace/data_tables/notation.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <utility>

#include "base/error.h"
#include "engine/number.h"

namespace workspace {
namespace {

constexpr std::size_t kGroup = 3;  // digits

// "1.234.567" without its points. "" unless they part thousands.
std::string WithoutSeparators(std::string_view digits, std::string_view separator) {
    // The first group has one to three digits and no zero in front, and each later one exactly
    // three. "12.34" leaves ".34" over and is refused, as is "0.123", which is more likely a
    // fraction.
    std::string plain(digits.substr(0, digits.find(separator)));
    if (plain.empty() || plain.size() > kGroup || plain[0] == '0') return {};
    digits.remove_prefix(plain.size());
    while (digits.starts_with(separator) && digits.size() >= separator.size() + kGroup) {
        plain += digits.substr(separator.size(), kGroup);
        digits.remove_prefix(separator.size() + kGroup);
    }
    const bool is_number = digits.empty() && plain.find_first_not_of("0123456789") == plain.npos;
    return is_number ? plain : std::string();
}

}  // namespace

std::optional<bool> Convention::WayIn(const Notation& notation) const {
    const std::string& said = notation.*chosen;
    if (said.empty()) return std::nullopt;
    if (said != first && said != second)
        base::ThrowInvalid(fmt::format("{} must be '{}' or '{}'", member, first, second));
    return said == first;
}

std::string PlainNumber(std::string_view text, bool way) {
    const char decimal_sign = way ? ',' : '.';
    // In the first way, "-1.234,50" is cut into "-1.234" and ",50"; the sign is set aside, "1.234"
    // becomes "1234", and the parts make "-1234.50".
    std::string_view whole = text.substr(0, text.find(decimal_sign));
    const std::string_view rest = text.substr(whole.size());
    std::string plain;
    if (whole.starts_with('-') || whole.starts_with('+')) {
        plain = whole.substr(0, 1);
        whole.remove_prefix(1);
    }
    // Declared outside the loop, since `whole` points into it afterwards.
    std::string joined;
    for (const std::string_view separator :
         {way ? "." : ",", " ", "\u00A0", "\u202F", "'", "’"})  // two of them keep a line together
        if (whole.find(separator) != whole.npos) {
            // Only the first separator found is taken out, so a mixture such as "1 234'567" is
            // refused.
            joined = WithoutSeparators(whole, separator);
            if (joined.empty()) return {};
            whole = joined;
            break;
        }
    plain += whole;
    if (!rest.empty()) plain.append(".").append(rest.substr(1));
    return engine::ToNumber(plain) ? plain : std::string();
}

std::optional<Amount> ReadAmount(std::string_view text) {
    // The editor has the same for what is pasted.
    static const std::string kCurrency =
        R"(((?:US|HK|NT|MX|[ACRS])?\p{Sc}|zł|Kč|kr\.?|Ft|р\.|руб\.?|元|)"
        "AED|ARS|AUD|BGN|BRL|CAD|CHF|CLP|CNY|COP|CZK|DKK|EGP|EUR|GBP|HKD|HUF|IDR|ILS|INR|ISK|JPY|KRW|KZT|MXN|MYR|"
        "NOK|NZD|PLN|RMB|RON|RUB|SAR|SEK|SGD|THB|TRY|TWD|UAH|USD|VND|ZAR)?";
    static const std::string kBlanks = R"([\s\x{A0}\x{202F}]*)";
    static const RE2 kPattern(fmt::format(
        R"(([-(]?){0}{1}{0}([-(]?){0}(\d(?:[\d.,'’\s\x{{A0}}\x{{202F}}]*\d)?)?{0}{1}{0}\)?)", kBlanks, kCurrency));
    std::string outer, before, inner, number, behind;
    if (!RE2::FullMatch(text, kPattern, &outer, &before, &inner, &number, &behind)) return std::nullopt;
    const std::string sign = outer + inner;
    // The currency stands on exactly one side, there is at most one sign, and an opening bracket
    // needs its closing one. "(USD 5)" passes and becomes "-5" below.
    if (before.empty() == behind.empty() || sign.size() > 1 || (sign == "(") != text.ends_with(')'))
        return std::nullopt;
    // So they write nothing at all.
    if (number.empty()) return sign == "-" ? std::optional(Amount{before + behind, "0"}) : std::nullopt;
    return Amount{before + behind, (sign.empty() ? "" : "-") + number};
}

std::string PlainDate(std::string_view text, bool way) {
    static const RE2 kPattern(
        R"((\d{1,2})([-/.])(\d{1,2})[-/.](\d{4})(?:,?\s+(\d{1,2})(:\d{2}(?::\d{2})?)(?:[\s\x{202F}]*([AaPp])[Mm])?)?)");
    constexpr int kMonths = 12;
    constexpr int kDays = 31;
    if (text.size() > 4 && text[4] == '-') return {};  // as most are, which saves the match
    int day = 0;
    int month = 0;
    std::string separator, year, hour, minutes, half;
    if (!RE2::FullMatch(text, kPattern, &day, &separator, &month, &year, &hour, &minutes, &half)) return {};
    // Nobody puts points behind a month.
    if (!way && separator != ".") std::swap(day, month);
    // This also shows that a way doesn't fit: "2/13/2026" would have month 13 in the first way and
    // gives "", but is "2026-02-13" in the second.
    if (month < 1 || month > kMonths || day < 1 || day > kDays) return {};
    std::string plain = fmt::format("{}-{:02}-{:02}", year, month, day);
    if (hour.empty()) return plain;
    int hours = std::stoi(hour);
    // The remainder makes 12 AM hour 0 and 12 PM hour 12, while 2 PM becomes 14.
    if (!half.empty()) hours = hours % 12 + (half == "P" || half == "p" ? 12 : 0);
    return plain + fmt::format(" {:02}{}", hours, minutes);
}

}  // namespace workspace
