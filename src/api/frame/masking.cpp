/*
 * Copies a JSON value for the log, with secrets masked and the length bounded. MaskedText gives a
 * Masker the limit as its budget; the Copy methods call each other down the tree and draw on that
 * one budget, so large input isn't copied whole.
 */
#include "api/frame/masking.h"

#include <algorithm>
#include <cctype>
#include <string_view>

namespace api {

namespace {

// Errs on the side of masking, since this is only the log. Links count as secret, since many carry a token, and so do
// the values of variables.
bool IsSecret(std::string_view name) {
    std::string word;
    // Only letters count, in lower case: "API_Key-2" becomes "apikey" and is secret because it
    // contains "key".
    for (const char letter : name)
        if (std::isalpha(static_cast<unsigned char>(letter)))
            word += static_cast<char>(std::tolower(static_cast<unsigned char>(letter)));
    // Must precede the search for "key". Only the exact word is exempt; "keywords" is still
    // masked.
    if (word == "keyword") return false;
    if (word == "parameters" || word.ends_with("url") || word.ends_with("webhook") || word.ends_with("value"))
        return true;
    for (const char* part : {"password", "token", "secret", "key", "cookie", "authorization"})
        if (word.find(part) != std::string::npos) return true;
    return false;
}

// Copies no more than the log line can hold.
class Masker {
public:
    explicit Masker(std::size_t budget) : budget_(budget) {}

    json::Value Copy(const json::Value& value) {
        if (value.is_object()) return CopyObject(value.get_object());
        if (value.is_array()) return CopyArray(value.get_array());
        if (value.is_string()) return CopyText(value.get_string());
        // A flat estimate for numbers, booleans and null.
        Spend(4);
        return value;
    }

private:
    json::Value CopyObject(const json::Object& object) {
        json::Object copy;
        for (const auto& [name, value] : object) {
            if (budget_ == 0) break;
            Spend(name.size());
            // A secret name hides its whole value, objects and arrays included, without descending
            // into it.
            copy.emplace(name, IsSecret(name) ? json::Value(kMask) : Copy(value));
        }
        return copy;
    }

    json::Value CopyArray(const json::Array& array) {
        json::Array copy;
        for (const json::Value& value : array) {
            if (budget_ == 0) break;
            copy.push_back(Copy(value));
        }
        return copy;
    }

    json::Value CopyText(std::string_view text) {
        const auto first = text.find_first_not_of(" \t\r\n");
        if (first != std::string_view::npos && (text[first] == '{' || text[first] == '[')) {
            try {
                // JSON inside a string is parsed so that names in it are masked too: the text
                // {"token":"abc"} becomes {"token":"****"}.
                return json::Value(json::Text(Copy(json::Parse(text))));
            } catch (const base::Error&) {
                // The text only looks like JSON.
            }
        }
        text = text.substr(0, budget_);
        Spend(text.size());
        return json::Value(text);
    }

    // Takes at least one byte, so that a long array of empty strings also uses up the budget. It
    // stops at zero, since an unsigned budget would wrap: 3 left minus 10 gives 0.
    void Spend(std::size_t bytes) { budget_ -= std::min(budget_, std::max<std::size_t>(bytes, 1)); }

    std::size_t budget_;
};

}  // namespace

std::string MaskedText(const json::Value& value, std::size_t limit) {
    std::string text = json::Text(Masker(limit).Copy(value));
    // Quotes, commas, escapes and masks aren't in the budget, so the text can still be too long.
    // The cut may leave it incomplete as JSON.
    if (text.size() > limit) text.resize(limit);
    return text;
}

}  // namespace api
