#include "chat/commands/words.h"

#include <algorithm>
#include <bitset>
#include <optional>
#include <utility>

namespace chat {

namespace {

constexpr std::string_view kBlanks = " \t\n\f\r";
// Phones replace the plain ones.
constexpr std::pair<std::string_view, std::string_view> kQuotes[] = {
    {"\"", "\""}, {"'", "'"}, {"“", "”"}, {"„", "“"}, {"„", "”"}, {"«", "»"}, {"‘", "’"}, {"「", "」"}};
constexpr std::string_view kLongDashes[] = {"—", "–", "−"};

// Of the dash with which a word begins: a dash alone begins nothing.
std::size_t SizeOfDash(std::string_view word) {
    if (word.starts_with('-')) return 1;
    for (const std::string_view dash : kLongDashes)
        if (word.starts_with(dash) && word != dash) return dash.size();
    return 0;
}

struct Quoted {
    std::string_view inner;
    std::size_t size = 0;  // with its quotes
};

// Which of these quotes nothing closes any more. Without it, each further one would be looked for up to the text's end.
using OpenQuotes = std::bitset<std::size(kQuotes)>;

// What stands between quotes at the front of a text. A single one is a letter like others.
std::optional<Quoted> QuotedAt(std::string_view text, OpenQuotes& open) {
    for (std::size_t kind = 0; kind < open.size(); ++kind) {
        const auto& [opens, closes] = kQuotes[kind];
        if (open[kind] || !text.starts_with(opens)) continue;
        for (std::size_t end = opens.size(); (end = text.find(closes, end)) != text.npos; end += closes.size()) {
            const std::size_t size = end + closes.size();
            if (size == text.size() || kBlanks.find(text[size]) != kBlanks.npos)
                return Quoted{text.substr(opens.size(), end - opens.size()), size};
        }
        open.set(kind);
    }
    return std::nullopt;
}

}  // namespace

std::vector<std::string_view> WordsOf(std::string_view text) {
    std::vector<std::string_view> words;
    for (std::size_t begin = text.find_first_not_of(kBlanks); begin != text.npos;) {
        const std::size_t end = std::min(text.find_first_of(kBlanks, begin), text.size());
        words.push_back(text.substr(begin, end - begin));
        begin = text.find_first_not_of(kBlanks, end);
    }
    return words;
}

std::vector<Argument> ArgumentsOf(std::string_view text) {
    std::vector<Argument> arguments;
    OpenQuotes open;
    for (std::size_t begin = 0; (begin = text.find_first_not_of(kBlanks, begin)) != text.npos;) {
        const std::string_view rest = text.substr(begin);
        const std::string_view word = rest.substr(0, rest.find_first_of(kBlanks));
        const std::size_t dash = SizeOfDash(word);
        const std::size_t sign = dash > 0 ? word.find('=') : word.npos;
        const std::size_t value = sign == word.npos ? 0 : sign + 1;
        const auto quoted = QuotedAt(rest.substr(value), open);
        std::string argument(dash > 0 ? "-" : "");
        argument += quoted ? rest.substr(dash, value - std::min(dash, value)) : word.substr(dash);
        if (quoted) argument += quoted->inner;
        arguments.push_back({std::move(argument), quoted.has_value()});
        begin += quoted ? value + quoted->size : word.size();
    }
    return arguments;
}

std::string_view CommandWord(std::string_view word) {
    return word.starts_with('/') ? word.substr(0, word.find('@')) : word;
}

bool IsWrittenAsCommand(std::string_view word) {
    const std::string_view name = CommandWord(word);
    return name.size() > 1 && name.front() == '/' && name.find('/', 1) == name.npos &&
           name.find_first_not_of("0123456789.,", 1) != name.npos;
}

}  // namespace chat
