/*
 * Trims, lowers, compares and judges strings byte by byte and in ASCII terms. Only MaskApiKey
 * cares for UTF-8, because it cuts at fixed byte counts.
 */
#include "base/text/values.h"

#include <algorithm>

#include "base/text/utf8.h"

namespace base {
namespace {

constexpr std::string_view kWhiteSpace = " \t\r\n\v\f";

char Lower(char letter) { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter; }

}  // namespace

std::string_view Trim(std::string_view text) {
    const std::size_t first = text.find_first_not_of(kWhiteSpace);
    // A text of white space alone has no first character, and substr would throw for npos.
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(kWhiteSpace) - first + 1);
}

std::string_view WithoutLineBreak(std::string_view text) {
    // "a\r\n" loses two bytes and "a\n" one, while a lone "\r" stays.
    if (text.ends_with('\n')) text.remove_suffix(text.ends_with("\r\n") ? 2 : 1);
    return text;
}

std::string Lower(std::string_view text) {
    std::string lower(text);
    for (char& letter : lower) letter = Lower(letter);
    return lower;
}

bool SameIgnoringCase(std::string_view left, std::string_view right) {
    // Given both ends, std::equal also compares the lengths, so a text isn't equal to its own
    // beginning.
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                      [](char a, char b) { return Lower(a) == Lower(b); });
}

bool CheckPasswordLever(std::string_view password) {
    const auto has = [&](std::string_view set) { return password.find_first_of(set) != std::string_view::npos; };
    return password.size() >= 6 && password.size() <= 20 && has("0123456789") && has("abcdefghijklmnopqrstuvwxyz") &&
           has("ABCDEFGHIJKLMNOPQRSTUVWXYZ") && has("!@#~$%^&*()+|_");
}

std::string MaskApiKey(std::string_view secret) {
    secret = Trim(secret);
    if (secret.empty()) return {};
    // Of 8 bytes, the first three and last four would leave just one hidden.
    if (secret.size() <= 8) return "****";
    // A cut through a letter must not make the text invalid.
    return ToUtf8(secret.substr(0, 3)) + "****" + ToUtf8(secret.substr(secret.size() - 4));
}

bool HasDangerousChars(std::string_view name) {
    // The byte must be unsigned. As a negative char, each byte of "ö" would be below the space,
    // and "größe" would be refused. The comparison also catches NUL and line breaks.
    const auto dangerous = [](unsigned char letter) {
        return letter <= ' ' ||
               std::string_view("\\/?:*|\"<>").find(static_cast<char>(letter)) != std::string_view::npos;
    };
    return name.find("..") != std::string_view::npos || name.find("%2e%2e") != std::string_view::npos ||
           std::any_of(name.begin(), name.end(), dangerous);
}

}  // namespace base
