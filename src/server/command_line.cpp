/*
 * Turns the arguments into settings by means of one table of options, from which the help text is
 * made too. Each argument is split into a name and perhaps a value, the name is looked up, and the
 * entry tells whether a switch, a text or the port is stored. The first mistake ends the reading,
 * but what earlier arguments have set stays set.
 */
#include "server/command_line.h"

#include <fmt/format.h>

#include <charconv>
#include <cstdio>
#include <functional>
#include <string_view>

namespace server {
namespace {

constexpr std::string_view kBanner = R"(
   ___                        _  __ _
  / _ \ _   _  ___ _ __  _ __(_)/ _| |_
 | | | | | | |/ _ \ '_ \| '__| | |_| __|
 | |_| | |_| |  __/ | | | |  | |  _| |_
  \__\_\\__,_|\___|_| |_|_|  |_|_|  \__|
)";
constexpr std::string_view kDocumentation = "README.md and docs/ of the source code";

// At most one of `text` and `toggle` is set. An entry with neither is read as the port, so a
// second number would need a field of its own here.
struct Option {
    std::string_view name;
    std::string_view letter;
    std::string_view usage;
    std::string config::CmdFlag::*text = nullptr;
    bool config::CmdFlag::*toggle = nullptr;
};

// In the order of their names. Names with a blank are reached by their letter.
constexpr Option kOptions[] = {
    {.name = "daemon",
     .letter = "",
     .usage = "Run as daemon in background. Usage: ./quenrift -d localhost --daemon"
              " (has no effect: use a service manager)",
     .toggle = &config::CmdFlag::daemon},
    {.name = "domain",
     .letter = "d",
     .usage = "Set visit domain, default is localhost. Usage: ./quenrift -d localhost",
     .text = &config::CmdFlag::domain},
    {.name = "enable https",
     .letter = "e",
     .usage = "Enable https, default is false. Usage: ./quenrift -e true",
     .toggle = &config::CmdFlag::enableHttps},
    {.name = "https cert file",
     .letter = "c",
     .usage = "Set https cert file location. Usage: ./quenrift -c ./server.crt",
     .text = &config::CmdFlag::httpsCertFile},
    {.name = "https key file",
     .letter = "k",
     .usage = "Set https key file location. Usage: ./quenrift -k ./server.key",
     .text = &config::CmdFlag::httpsKeyFile},
    {.name = "listen port",
     .letter = "p",
     .usage = "Set server listen port, default is 9981. Usage: ./quenrift -p 9981"},
};

std::string Flags() {
    std::string text = "Usage:\n  quenrift [flags]\nFlags:\n";
    for (const Option& option : kOptions)
        text += fmt::format("  -{}, --{}\t{}\n", option.letter, option.name, option.usage);
    return text;
}

int Mistake(const std::string& what) {
    fmt::print(stderr, "Error: {}\n{}", what, Flags());
    return 1;
}

std::optional<bool> Switch(std::string_view text) {
    if (text == "true" || text == "1") return true;
    if (text == "false" || text == "0") return false;
    return std::nullopt;
}

}  // namespace

std::optional<int> ReadCommandLine(std::span<const char* const> arguments, config::CmdFlag& flag) {
    for (std::size_t at = 0; at < arguments.size(); ++at) {
        std::string_view argument = arguments[at];
        if (argument == "-h" || argument == "--help") {
            fmt::print("{}\nMore documentation is available at {}\n{}", kBanner, kDocumentation, Flags());
            return 0;
        }
        const bool named = argument.starts_with("--");
        // A lone "-" is refused here, so a short name has one character and can't match the empty
        // letter of `daemon`.
        if (!argument.starts_with('-') || argument.size() < 2)
            return Mistake(fmt::format("unknown argument {}", argument));
        argument.remove_prefix(named ? 2 : 1);

        // "-p 80", "-p80", "-p=80" and "--domain x", "--domain=x" all work.
        std::optional<std::string_view> value;
        const std::size_t name_end = named ? argument.find('=') : 1;
        // For "-p=80", `argument` is "p=80" by now, and the comparison adds 1 to skip the "=",
        // which leaves "80". For "-p80" it adds 0. Without a value, `name_end` is the length or
        // npos, and `value` stays unset.
        if (name_end < argument.size()) value = argument.substr(name_end + (argument[name_end] == '='));
        const std::string_view name = argument.substr(0, name_end);

        const Option* option = nullptr;
        for (const Option& known : kOptions)
            if ((named ? known.name : known.letter) == name) option = &known;
        if (!option) return Mistake(fmt::format("unknown flag: {}", arguments[at]));

        const bool has_next = at + 1 < arguments.size();
        if (option->toggle) {
            // The next argument is taken only if it reads as a switch: "-e -p 80" turns HTTPS on
            // and leaves "-p" for the next round.
            if (!value && has_next && Switch(arguments[at + 1])) value = arguments[++at];
            const auto on = Switch(value.value_or("true"));
            // `value` is set whenever this fails, since the default "true" is valid.
            if (!on) return Mistake(fmt::format("invalid value \"{}\" for -{}", *value, name));
            flag.*option->toggle = *on;
            continue;
        }
        // Unlike a switch, a text or the port takes the next argument whatever it looks like, so
        // "-p -1" gets as far as the range check.
        if (!value && has_next) value = arguments[++at];
        if (!value) return Mistake(fmt::format("flag needs a value: {}", arguments[at]));
        const bool is_address = option->text == &config::CmdFlag::domain && value->find('/') != value->npos;
        if (is_address) return Mistake(fmt::format("invalid value \"{}\" for -{}: it must be a name", *value, name));
        if (option->text) {
            flag.*option->text = *value;
            continue;
        }
        const auto read = std::from_chars(value->data(), value->data() + value->size(), flag.port);
        // The whole text must be a number: "80x" stops at the "x" and is refused, as is 70000 for
        // its size.
        if (read.ec != std::errc() || read.ptr != value->data() + value->size() || flag.port < 0 || flag.port > 65535)
            return Mistake(fmt::format("invalid value \"{}\" for -{}", *value, name));
    }
    return std::nullopt;
}

}  // namespace server
