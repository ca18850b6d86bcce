/*
 * Reads the parameters of a chat command from a message such as "report -n 2 -s hello".
 * GetParsedFlagFromCmdInput starts from the defaults, walks through the words and overwrites a
 * value for each flag it knows, with TakeValue picking the words and ReadParameter turning them
 * into JSON by type. Input that calls for help is thrown as a type of its own, which NeedsHelp
 * tells from other errors. DefaultOf also serves to check parameters when a workflow is saved.
 */
#include "chat/commands/bot_flags.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/text/booleans.h"
#include "chat/commands/words.h"

namespace chat {
namespace {

constexpr std::string_view kParseError = "parse error";
constexpr std::string_view kOutOfRange = "value out of range";

// A separate type so that NeedsHelp can catch it apart from the other errors.
class HelpRequested final : public base::Error {
public:
    explicit HelpRequested(std::string message = "flag: help requested")
        : Error(base::codes::kInvalidParams, std::move(message)) {}
};

[[noreturn]] void Refuse(std::string message) { base::ThrowInvalid(std::move(message)); }

// Underscores may stand between the digits of a number.
std::string Digits(std::string_view text) {
    // Letters count as well, for hexadecimal digits and for marks: "0x_ff" and "1_000" pass, while
    // "_1", "1_" and "1__0" are refused.
    const auto is_digit = [&](std::size_t at) { return at < text.size() && std::isalnum(text[at]) != 0; };
    std::string digits;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '_') digits += text[at];
        else if (at == 0 || !is_digit(at - 1) || !is_digit(at + 1)) Refuse(std::string(kParseError));
    }
    return digits;
}

bool TakeSign(std::string_view& text) {
    if (!text.starts_with('-') && !text.starts_with('+')) return false;
    const bool is_negative = text.front() == '-';
    text.remove_prefix(1);
    return is_negative;
}

std::int64_t ReadInteger(std::string_view text) {
    const bool is_negative = TakeSign(text);
    const std::string digits = Digits(text);
    std::string_view rest = digits;
    int base = 10;
    // A single "0" stays decimal. "0x1f" is 31 and "0b101" is 5, while "0o17" and "017" are both
    // octal and give 15. Setting the bit 0x20 makes the mark lower case, so "0X1F" works too.
    if (rest.size() > 1 && rest.front() == '0') {
        const char mark = static_cast<char>(rest[1] | 0x20);
        base = mark == 'x' ? 16 : mark == 'b' ? 2 : 8;
        rest.remove_prefix(mark == 'x' || mark == 'b' || mark == 'o' ? 2 : 1);
    }
    // Unsigned, so that a second sign as in "--5" is a parse error and the size of the lowest
    // number still fits.
    std::uint64_t number = 0;
    const auto [end, failure] = std::from_chars(rest.data(), rest.data() + rest.size(), number, base);
    if (failure == std::errc::result_out_of_range) Refuse(std::string(kOutOfRange));
    if (failure != std::errc() || end != rest.data() + rest.size()) Refuse(std::string(kParseError));
    // The negative side reaches one further: 9223372036854775808 is allowed only behind a minus.
    if (number > std::uint64_t(std::numeric_limits<std::int64_t>::max()) + (is_negative ? 1 : 0))
        Refuse(std::string(kOutOfRange));
    // Subtracting without a sign wraps around instead of overflowing, which also gives the lowest
    // number correctly.
    return static_cast<std::int64_t>(is_negative ? 0 - number : number);
}

// JSON has no endless numbers, so words for them are no number here.
double ReadFloat(std::string_view text) {
    const bool is_negative = TakeSign(text);
    const std::string digits = Digits(text);
    std::string_view rest = digits;
    const bool is_hexadecimal = rest.starts_with("0x") || rest.starts_with("0X");
    // from_chars wants hexadecimal digits without their 0x.
    if (is_hexadecimal) rest.remove_prefix(2);
    double number = 0;
    const auto [end, failure] = std::from_chars(rest.data(), rest.data() + rest.size(), number,
                                                is_hexadecimal ? std::chars_format::hex : std::chars_format::general);
    if (failure == std::errc::result_out_of_range) Refuse(std::string(kOutOfRange));
    // Unlike the unsigned reading above, from_chars takes a minus here, so a second sign must be
    // refused by hand. The earlier tests have already caught an empty text, so front() has a
    // character to look at.
    if (failure != std::errc() || end != rest.data() + rest.size() || rest.front() == '-' || !std::isfinite(number))
        Refuse(std::string(kParseError));
    return is_negative ? -number : number;
}

// A single "-" is plain text. "-5" passes for a flag, yet "-n -5" works, because TakeValue does
// not ask this about the first word behind a flag.
bool IsFlag(const Argument& word) { return word.text.size() > 1 && word.text.front() == '-'; }

// A flag as it is written: -n, --n or -n=2.
struct Written {
    std::string_view name;
    std::optional<std::string> value;
};

Written ReadFlag(std::string_view word) {
    // The word must begin with a dash. Only the first = divides: "--n=a=b" has the name "n" and
    // the value "a=b". "---x" keeps a dash in its name, which the caller refuses.
    word.remove_prefix(word.starts_with("--") ? 2 : 1);
    const std::size_t sign = word.find('=');
    if (sign == word.npos) return {word, std::nullopt};
    return {word.substr(0, sign), std::string(word.substr(sign + 1))};
}

// Takes the value from the words behind the flag unless it was given with it. Nothing when there is none.
std::optional<std::string> TakeValue(const ChatBotParameter& flag, std::optional<std::string> given,
                                     const std::vector<Argument>& words, std::size_t& at) {
    // Moves at to the last word it has used, so the caller's loop goes on behind the value.
    const auto has_next = [&] { return at + 1 < words.size(); };
    // A Boolean takes the next word only if it reads as one: "-v no" uses both words, "-v hello"
    // leaves "hello" alone.
    const bool takes_next = !given && has_next() && (flag.type != "Boolean" || base::ReadBoolean(words[at + 1].text));
    if (takes_next) given = words[++at].text;
    // Few people think of quotes.
    if (given && flag.type == "String" && !words[at].isQuoted)
        while (has_next() && !IsFlag(words[at + 1])) given->append(" ").append(words[++at].text);
    return given;
}

json::Value ReadValue(const ChatBotParameter& flag, const std::optional<std::string>& text) {
    const bool is_boolean = flag.type == "Boolean";
    // A Boolean flag that stands alone means true; other types need a value.
    if (!text && is_boolean) return true;
    const std::string name = "-" + flag.short_;
    if (!text) throw UnfitParameter(name, "flag needs an argument: " + name);
    try {
        return ReadParameter(flag.type, *text);
    } catch (const base::Error& error) {
        throw UnfitParameter(name + " " + *text,
                             fmt::format("invalid {} \"{}\" for {}{}: {}", is_boolean ? "boolean value" : "value",
                                         *text, is_boolean ? "" : "flag ", name, error.what()));
    }
}

}  // namespace

json::Value ReadParameter(std::string_view type, std::string_view text) {
    if (type == "String") return json::Value(text);
    if (type == "Integer") return ReadInteger(text);
    if (type == "Float") return ReadFloat(text);
    if (type == "Boolean") {
        if (const auto value = base::ReadBoolean(text)) return *value;
        Refuse(std::string(kParseError));
    }
    Refuse(fmt::format("Invalid cmd parameter type:{}", type));
}

json::Value DefaultOf(const ChatBotParameter& parameter) {
    const std::string& text = parameter.defaultValue;
    // Read even if a default is given, so an unknown type is refused in any case.
    json::Value empty = ReadParameter(parameter.type, parameter.type == "String" ? "" : "0");
    if (text.empty()) return empty;
    try {
        return ReadParameter(parameter.type, text);
    } catch (const base::Error& error) {
        Refuse(fmt::format("invalid default value \"{}\" for flag -{}: {}", text, parameter.short_, error.what()));
    }
}

json::Object GetParsedFlagFromCmdInput(std::string_view text, const ChatBot& command) {
    const std::vector<std::string_view> first = WordsOf(text);
    // Without its own command word in front, a message yields no values at all, not even the
    // defaults.
    if (first.empty() || CommandWord(first.front()) != command.keyword) return {};
    const std::vector<Argument> words = ArgumentsOf(text);
    const std::vector<ChatBotParameter> parameters = ParametersOf(command);
    json::Object values;
    // Puts in each parameter first, so flags that people leave out still have a value.
    for (const ChatBotParameter& parameter : parameters) values[parameter.short_] = DefaultOf(parameter);

    bool has_flags = false;
    const Argument* text_word = nullptr;  // behind the last flag, and part of none
    // Starts behind the command word. A bare "--" ends the flags, and a command without parameters
    // leaves its words unread.
    for (std::size_t at = 1; at < words.size() && !parameters.empty() && words[at].text != "--"; ++at) {
        const std::string& word = words[at].text;
        const bool is_flag = IsFlag(words[at]);
        const Written written = is_flag ? ReadFlag(word) : Written();
        const auto flag =
            is_flag ? std::ranges::find(parameters, written.name, &ChatBotParameter::short_) : parameters.end();
        if (flag == parameters.end()) {
            if (!is_flag) text_word = &words[at];
            // Behind plain text, an unknown flag is taken as part of that text; elsewhere it is an
            // error.
            if (text_word) continue;
            if (written.name.empty() || written.name.starts_with('-'))
                throw UnfitParameter(word, "bad flag syntax: " + word);
            // Reached only if no parameter has this name, so a command may define its own "h".
            if (written.name == "help" || written.name == "h") throw HelpRequested();
            throw UnfitParameter(word, fmt::format("flag provided but not defined: -{}", written.name));
        }
        // In "-v no -n 2" it may well be a value.
        if (has_flags && text_word) throw HelpRequested(fmt::format("\"{}\" belongs to no flag", text_word->text));
        has_flags = true;
        text_word = nullptr;
        values[flag->short_] = ReadValue(*flag, TakeValue(*flag, written.value, words, at));
    }
    return values;
}

// Parses the whole message just to see how it fails and drops the values. HelpRequested is itself
// a base::Error, so its handler must stay first.
bool NeedsHelp(std::string_view text, const ChatBot& command) try {
    GetParsedFlagFromCmdInput(text, command);
    return false;
} catch (const HelpRequested&) {
    return true;
} catch (const base::Error&) {
    return false;  // its workflow tells what is wrong
}

}  // namespace chat
