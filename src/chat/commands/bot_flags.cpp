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
#include "chat/commands/words.h"

namespace chat {
namespace {

constexpr std::string_view kParseError = "parse error";
constexpr std::string_view kOutOfRange = "value out of range";

class HelpRequested final : public base::Error {
public:
    HelpRequested() : Error(base::codes::kInvalidParams, "flag: help requested") {}
};

[[noreturn]] void Refuse(std::string message) { base::ThrowInvalid(std::move(message)); }

// Underscores may stand between the digits of a number.
std::string Digits(std::string_view text) {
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
    if (rest.size() > 1 && rest.front() == '0') {
        const char mark = static_cast<char>(rest[1] | 0x20);
        base = mark == 'x' ? 16 : mark == 'b' ? 2 : 8;
        rest.remove_prefix(mark == 'x' || mark == 'b' || mark == 'o' ? 2 : 1);
    }
    std::uint64_t number = 0;
    const auto [end, failure] = std::from_chars(rest.data(), rest.data() + rest.size(), number, base);
    if (failure == std::errc::result_out_of_range) Refuse(std::string(kOutOfRange));
    if (failure != std::errc() || end != rest.data() + rest.size()) Refuse(std::string(kParseError));
    if (number > std::uint64_t(std::numeric_limits<std::int64_t>::max()) + (is_negative ? 1 : 0))
        Refuse(std::string(kOutOfRange));
    return static_cast<std::int64_t>(is_negative ? 0 - number : number);
}

// JSON has no endless numbers, so words for them are no number here.
double ReadFloat(std::string_view text) {
    const bool is_negative = TakeSign(text);
    const std::string digits = Digits(text);
    std::string_view rest = digits;
    const bool is_hexadecimal = rest.starts_with("0x") || rest.starts_with("0X");
    if (is_hexadecimal) rest.remove_prefix(2);
    double number = 0;
    const auto [end, failure] = std::from_chars(rest.data(), rest.data() + rest.size(), number,
                                                is_hexadecimal ? std::chars_format::hex : std::chars_format::general);
    if (failure == std::errc::result_out_of_range) Refuse(std::string(kOutOfRange));
    if (failure != std::errc() || end != rest.data() + rest.size() || rest.front() == '-' || !std::isfinite(number))
        Refuse(std::string(kParseError));
    return is_negative ? -number : number;
}

bool ReadBoolean(std::string_view text) {
    for (const std::string_view word : {"1", "t", "T", "TRUE", "true", "True"})
        if (text == word) return true;
    for (const std::string_view word : {"0", "f", "F", "FALSE", "false", "False"})
        if (text == word) return false;
    Refuse(std::string(kParseError));
}

// Reads the value of a flag as its parameter wants it. `next` is the word behind it.
json::Value ValueOf(const ChatBotParameter& flag, const std::optional<std::string>& given,
                    const std::optional<std::string>& next) {
    if (flag.type == "Boolean") {
        if (!given) return true;
        try {
            return ReadParameter(flag.type, *given);
        } catch (const base::Error& error) {
            Refuse(fmt::format("invalid boolean value \"{}\" for -{}: {}", *given, flag.short_, error.what()));
        }
    }
    if (!given && !next) Refuse(fmt::format("flag needs an argument: -{}", flag.short_));
    const std::string& text = given ? *given : *next;
    try {
        return ReadParameter(flag.type, text);
    } catch (const base::Error& error) {
        Refuse(fmt::format("invalid value \"{}\" for flag -{}: {}", text, flag.short_, error.what()));
    }
}

}  // namespace

json::Value ReadParameter(std::string_view type, std::string_view text) {
    if (type == "String") return json::Value(text);
    if (type == "Integer") return ReadInteger(text);
    if (type == "Float") return ReadFloat(text);
    if (type == "Boolean") return ReadBoolean(text);
    Refuse(fmt::format("Invalid cmd parameter type:{}", type));
}

json::Value DefaultOf(const ChatBotParameter& parameter) {
    const std::string& text = parameter.defaultValue;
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
    if (first.empty() || CommandWord(first.front()) != command.keyword) return {};
    const std::vector<std::string> words = ArgumentsOf(text);
    const std::vector<ChatBotParameter> parameters = ParametersOf(command);
    json::Object values;
    for (const ChatBotParameter& parameter : parameters) values[parameter.short_] = DefaultOf(parameter);

    for (std::size_t at = 1; at < words.size() && !parameters.empty(); ++at) {
        std::string_view name = words[at];
        if (name.size() < 2 || name.front() != '-' || name == "--") break;
        name.remove_prefix(name[1] == '-' ? 2 : 1);
        if (name.starts_with('-') || name.starts_with('=')) Refuse(fmt::format("bad flag syntax: {}", words[at]));
        std::optional<std::string> given;
        if (const std::size_t sign = name.find('='); sign != name.npos) {
            given = name.substr(sign + 1);
            name = name.substr(0, sign);
        }
        const auto flag = std::ranges::find(parameters, name, &ChatBotParameter::short_);
        if (flag == parameters.end() && (name == "help" || name == "h")) throw HelpRequested();
        if (flag == parameters.end()) Refuse(fmt::format("flag provided but not defined: -{}", name));
        std::optional<std::string> next;
        if (at + 1 < words.size()) next = words[at + 1];
        values[flag->short_] = ValueOf(*flag, given, next);
        if (!given && flag->type != "Boolean") ++at;
    }
    return values;
}

bool AsksForFlags(std::string_view text, const ChatBot& command) try {
    GetParsedFlagFromCmdInput(text, command);
    return false;
} catch (const HelpRequested&) {
    return true;
} catch (const base::Error&) {
    return false;  // its workflow tells what is wrong
}

}  // namespace chat
