/*
 * Parses one syslog message into its fields, whichever of two forms it has, and normalizes the
 * names by which filters refer to facilities and severities. The priority is read first, then the
 * newer form is tried as a whole; if it doesn't match, time, host and program are taken one by one
 * from the front of the remaining text. A part that isn't recognized stays in the text, so parsing
 * never fails.
 */
#include "triggers/listeners/syslog_message.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <array>

#include "base/text/values.h"

namespace triggers {
namespace {

// The position is the facility's number in the priority, so the order must stay.
constexpr std::array kFacilities = {"kern",   "user",      "mail",      "daemon",       "auth",     "syslog",
                                    "lpr",    "news",      "uucp",      "cron",         "authpriv", "ftp",
                                    "ntp",    "log-audit", "log-alert", "clock-daemon", "local0",   "local1",
                                    "local2", "local3",    "local4",    "local5",       "local6",   "local7"};
// Ordered by number too; the size, 8, is also the divisor that splits a priority.
constexpr std::array kSeverities = {"emerg", "alert", "crit", "err", "warning", "notice", "info", "debug"};
// Each name begins at a multiple of 4, on which BeginsWithBsdTime relies.
constexpr std::string_view kMonths = "Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec";
constexpr std::size_t kBsdTimeSize = 15;  // of "Oct 11 22:14:15"
// The place of ">" after three digits, as in "<191>".
constexpr std::size_t kMaxPriorityEnd = 4;

bool IsDigit(char letter) { return letter >= '0' && letter <= '9'; }

// Takes the text before the first blank, which stays in `rest`; nothing when there is none or it comes first.
std::string TakeWord(std::string_view& rest) {
    const auto end = rest.find(' ');
    if (end == std::string_view::npos || end == 0) return {};
    std::string word(rest.substr(0, end));
    rest.remove_prefix(end);
    return word;
}

void SkipBlanks(std::string_view& rest) { rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size())); }

void ReadPriority(std::string_view& rest, SyslogMessage& message) {
    const auto end = rest.find('>');
    // A missing ">" gives npos, which is above the limit too. In either case the text and the
    // message stay as they are.
    if (!rest.starts_with('<') || end > kMaxPriorityEnd) return;
    std::size_t priority = 0;
    for (const char letter : rest.substr(1, end - 1))
        if (IsDigit(letter)) priority = priority * 10 + static_cast<std::size_t>(letter - '0');
    // "<165>" gives 165 / 8 = 20, "local4", and the remainder 5, "notice". "<200>" gives 25, which
    // has no name and becomes "facility25".
    const std::size_t facility = priority / kSeverities.size();
    message.facility = facility < kFacilities.size() ? kFacilities[facility] : fmt::format("facility{}", facility);
    message.severity = kSeverities[priority % kSeverities.size()];
    rest.remove_prefix(end + 1);
}

// "Oct 11 22:14:15" or "Oct  5 01:02:03"
bool BeginsWithBsdTime(std::string_view text) {
    if (text.size() < kBsdTimeSize) return false;
    constexpr std::string_view kForm = "Mmm dd hh:mm:ss";
    for (std::size_t at = 3; at < kBsdTimeSize; ++at) {
        // Only the first digit of the day may be a blank, as in "Oct  5".
        const bool fits = kForm[at] == ' ' || kForm[at] == ':' ? text[at] == kForm[at]
                                                               : IsDigit(text[at]) || (at == 4 && text[at] == ' ');
        if (!fits) return false;
    }
    const auto number = [&](std::size_t at) {
        return (text[at] == ' ' ? 0 : text[at] - '0') * 10 + text[at + 1] - '0';
    };
    // "Oct" is found at 36, a multiple of 4. "an " is found at 1, across two names, and refused.
    const auto month = kMonths.find(text.substr(0, 3));
    return month != std::string_view::npos && month % 4 == 0 && number(4) >= 1 && number(4) <= 31 && number(7) < 24 &&
           number(10) < 60 && number(13) < 60;
}

void ReadTime(std::string_view& rest, SyslogMessage& message) {
    static const re2::RE2 kIsoTime(R"(\d{4}-\d\d-\d\dT\d\d:\d\d\S* )");
    if (BeginsWithBsdTime(rest)) {
        message.timestamp = rest.substr(0, kBsdTimeSize);
        rest.remove_prefix(kBsdTimeSize);
    } else if (re2::StringPiece text(rest.data(), rest.size()); re2::RE2::Consume(&text, kIsoTime)) {
        message.timestamp = TakeWord(rest);
    }
}

// Of RFC 5424: "1 2003-10-11T22:14:15Z host program process kind [data] text", where "-" stands for what isn't known.
// False for another form.
bool ReadNewForm(std::string_view text, SyslogMessage& message) {
    // A "-" leaves its field empty. Quoted values in the data may contain "]", and a byte order
    // mark before the text is dropped. Latin1 matches byte by byte, so text that isn't valid UTF-8
    // fits as well.
    static const re2::RE2 kForm(R"((?s)[1-9]\d{0,2} (?:-|(\d{4}-\d\d-\d\dT\S+)) (?:-|(\S+)) (?:-|(\S+)) \S+ \S+ )"
                                R"((?:-|(?:\[(?:[^\]"]|"(?:[^"\\]|\\.)*")*\])+)(?: (?:\xEF\xBB\xBF)?(.*))?)",
                                re2::RE2::Latin1);
    return re2::RE2::FullMatch(text, kForm, &message.timestamp, &message.hostname, &message.program, &message.message);
}

// "" when the text goes on with the program, as in "su: text".
std::string TakeHost(std::string_view& rest) {
    // Works on a copy, so that a word which is no host stays in `rest` for the program.
    std::string_view text = rest;
    std::string host = TakeWord(text);
    if (host.empty() || host.ends_with(':')) return {};
    rest = text.substr(1);
    return host;
}

}  // namespace

SyslogMessage ParseSyslogMessage(std::string_view text, std::string_view source) {
    // The raw text keeps the priority and the outer blanks, which `rest` loses.
    SyslogMessage message{.rawMessage = std::string(text), .sourceIp = std::string(source)};
    std::string_view rest = base::Trim(text);
    ReadPriority(rest, message);
    if (ReadNewForm(rest, message)) return message;
    ReadTime(rest, message);
    SkipBlanks(rest);
    // A host follows only on a time: "ERROR disk is full" names none.
    const bool has_header = !message.timestamp.empty();
    if (has_header) message.hostname = TakeHost(rest);

    const auto colon = rest.find(':');
    // Without a header the colon must come before the first blank: "su: failed" names a program,
    // "disk full: sda" doesn't.
    if (colon != std::string_view::npos && colon > 0 && (has_header || colon < rest.find(' '))) {
        const auto bracket = rest.find('[');
        // "su[42]: failed" gives "su" and the text "failed"; the bracket remains only in the raw
        // message. Without a bracket, npos makes the colon the end.
        message.program = rest.substr(0, bracket > 0 ? std::min(bracket, colon) : colon);
        rest.remove_prefix(colon + 1);
        SkipBlanks(rest);
    }
    message.message = rest;
    return message;
}

// Gives the spelling that ReadPriority writes, or "" for an unknown name, which NameList relies
// on.
std::string FacilityNamed(std::string_view written) {
    const std::string name = base::Lower(written);
    if (name == "kernel") return "kern";
    if (name == "security") return "auth";
    // Only numbers without a name of their own: "facility25" is known, "facility3" isn't, since
    // messages bear "daemon" for it.
    static const RE2 kOther("facility(2[4-9]|[3-9][0-9]|1[01][0-9]|12[0-7])");
    const bool is_known = std::ranges::find(kFacilities, name) != kFacilities.end() || RE2::FullMatch(name, kOther);
    return is_known ? name : "";
}

// The counterpart for severities: "Warn" becomes "warning", "crit" stays, and an unknown name
// gives "".
std::string SeverityNamed(std::string_view written) {
    static constexpr std::pair<std::string_view, std::string_view> kLong[] = {
        {"emergency", "emerg"}, {"panic", "emerg"},  {"critical", "crit"},      {"error", "err"},
        {"errors", "err"},      {"warn", "warning"}, {"informational", "info"}, {"information", "info"}};
    const std::string name = base::Lower(written);
    for (const auto& [long_name, known] : kLong)
        if (name == long_name) return std::string(known);
    return std::ranges::find(kSeverities, name) != kSeverities.end() ? name : "";
}

}  // namespace triggers
