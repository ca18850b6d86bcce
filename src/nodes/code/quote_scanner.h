#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/parameters/quoted_text.h"
#include "scripts/runner.h"

namespace nodes {

// A lexical context: a part of a script in which the same quoting rules apply.
struct Place {
    enum class Kind {
        Code,
        Comment,
        Text,      // a backslash and a number stand for any character
        Simple,    // only the quote and the backslash can be escaped: PHP's single quotes
        Verbatim,  // nothing can be escaped
    };
    Kind kind = Kind::Code;
    std::string end;
    std::string_view hole;       // starts an interpolation, which "}" ends
    bool hasEscapes = false;     // a backslash keeps the next character from ending it
    bool isOneLine = false;      // ends with its line at the latest
    bool endsOnOwnLine = false;  // a here-document
    std::size_t begin = 0;       // in the script
};

// Follows the quotes and comments of a script in any of the languages but the shell's, while it is put together.
class QuoteScanner {
public:
    explicit QuoteScanner(scripts::Language language);

    // Goes through the script from `at` to its end. What was added before `at` has not changed the place.
    void Read(std::string_view script, std::size_t at);

    const Place& Current() const { return scanner_.back(); }
    // Tells that a value follows. True when a backslash stands before it that has nothing to escape yet.
    bool SkipValue() { return std::exchange(is_escaping_, false); }
    // The same for a value that belongs to the text within these quotes. It may change until `Finish`.
    void Add(std::string& value);
    void Finish();

private:
    std::size_t Step(std::string_view script, std::size_t at);
    std::size_t Open(std::string_view script, std::size_t at);
    engine::QuotedText* Text();  // null outside quotes
    void EndTexts(std::size_t places);
    void AddToText(std::string_view taken);

    const scripts::Language language_;
    std::vector<Place> scanner_;
    std::vector<engine::QuotedText> texts_;  // of the places, as far as they have one
    bool is_escaping_ = false;
};

}  // namespace nodes
