/*
 * Holds the text handling behind requests and responses: header lookup, query and form parsing,
 * cookies and percent coding. Parameters::Parse and Request::Cookie both cut their input with
 * NextPiece, and the former decodes each half afterwards, so an escaped separator can't split a
 * pair. Lookups return views into the stored strings, which are valid only while those strings
 * stay unchanged.
 */
#include "http/message.h"

#include "base/text/values.h"

namespace http {

namespace {

int HexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

// Takes the text up to the next separator off the front.
std::string_view NextPiece(std::string_view& rest, char separator) {
    // Without a separator, substr(0, npos) takes everything and the rest becomes empty. A
    // separator at the very end also leaves an empty rest, so callers looping until then see no
    // last empty piece.
    const auto end = rest.find(separator);
    const std::string_view piece = rest.substr(0, end);
    rest = end == std::string_view::npos ? std::string_view{} : rest.substr(end + 1);
    return piece;
}

}  // namespace

std::string_view Headers::Get(std::string_view name) const {
    for (const auto& [key, value] : fields_)
        if (base::SameIgnoringCase(key, name)) return value;
    return {};
}

std::vector<std::string_view> Headers::All(std::string_view name) const {
    std::vector<std::string_view> values;
    for (const auto& [key, value] : fields_)
        if (base::SameIgnoringCase(key, name)) values.push_back(value);
    return values;
}

// Every field of that name goes, whatever its case, and the new one lands at the end. Both
// arguments are copies, so they may come from a field that is erased here.
void Headers::Set(std::string name, std::string value) {
    std::erase_if(fields_, [&](const auto& field) { return base::SameIgnoringCase(field.first, name); });
    Add(std::move(name), std::move(value));
}

Parameters Parameters::Parse(std::string_view encoded) {
    Parameters parameters;
    while (!encoded.empty()) {
        const std::string_view pair = NextPiece(encoded, '&');
        // An empty piece, as in "a=1&&b=2", is skipped.
        if (pair.empty() || pair.find(';') != std::string_view::npos) continue;
        const auto equals = pair.find('=');
        auto name = DecodePercent(pair.substr(0, equals), true);
        // Only the first "=" divides: "e==" gives "e" with the value "=". A bare "flag" gets an
        // empty value.
        auto value = equals == std::string_view::npos ? std::string() : DecodePercent(pair.substr(equals + 1), true);
        if (name && value) parameters.pairs_.emplace_back(std::move(*name), std::move(*value));
    }
    return parameters;
}

std::string_view Parameters::Get(std::string_view name) const {
    for (const auto& [key, value] : pairs_)
        if (key == name) return value;
    return {};
}

std::string_view Request::Cookie(std::string_view name) const {
    for (std::string_view line : headers.All("Cookie")) {
        while (!line.empty()) {
            const std::string_view pair = base::Trim(NextPiece(line, ';'));
            const auto equals = pair.find('=');
            // Names are compared whole and with case, after trimming. A pair without "=" is passed
            // over, and the first match across all Cookie lines wins.
            if (equals == std::string_view::npos || base::Trim(pair.substr(0, equals)) != name) continue;
            std::string_view value = base::Trim(pair.substr(equals + 1));
            // The size test keeps a lone quote from counting as both the opening and the closing
            // one.
            if (value.size() >= 2 && value.front() == '"' && value.back() == '"')
                value = value.substr(1, value.size() - 2);
            return value;
        }
    }
    return {};
}

// Only ASCII letters change, and only "-" starts a new word: "x-FOO_bar" becomes "X-Foo_bar".
std::string CanonicalName(std::string name) {
    bool starts = true;
    for (char& c : name) {
        if (starts && c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
        else if (!starts && c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
        starts = c == '-';
    }
    return name;
}

std::optional<std::string> DecodePercent(std::string_view text, bool plus_is_space) {
    std::string decoded;
    decoded.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); i++) {
        char c = text[i];
        if (c == '%') {
            // Both digits must exist: for "%4", i + 2 is 2 and so is the size, which is refused.
            if (i + 2 >= text.size()) return std::nullopt;
            const int high = HexDigit(text[i + 1]);
            const int low = HexDigit(text[i + 2]);
            if (high < 0 || low < 0) return std::nullopt;
            c = static_cast<char>(high * 16 + low);
            // Together with the loop's own step this passes the whole escape, so a decoded "%" is
            // never read as the start of another one.
            i += 2;
        } else if (c == '+' && plus_is_space) {
            c = ' ';
        }
        // Tested after decoding, so it catches a raw zero byte as well as "%00".
        if (c == '\0') return std::nullopt;
        decoded += c;
    }
    return decoded;
}

std::string EncodePercent(std::string_view text) {
    constexpr std::string_view kDigits = "0123456789ABCDEF";
    std::string encoded;
    encoded.reserve(text.size());
    for (const char c : text) {
        const bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        if (letter || (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '_' || c == '~') {
            encoded += c;
        } else {
            // A plain char may be negative, and shifting it would give a negative index. Byte 0xC3
            // gives digits 12 and 3, hence "%C3".
            const auto byte = static_cast<unsigned char>(c);
            encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        }
    }
    return encoded;
}

}  // namespace http
