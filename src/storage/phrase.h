#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace storage {

// A search phrase: consecutive words, the last of which may be a prefix. Matches a text exactly where SQLite's
// full-text index matches `"the words"*`: ignoring case, accents and separators. Not thread-safe.
class Phrase {
public:
    explicit Phrase(std::string_view words);
    ~Phrase();

    // A match term for the part that the index covers: the whole words, and the indexed prefix of the last one if it is
    // long enough. Empty when nothing is left.
    std::string Listed() const;

    // A phrase without words matches nothing.
    bool IsIn(std::string_view text);

private:
    class Splitter;

    std::unique_ptr<Splitter> splitter_;
    std::vector<std::string> words_;
    std::vector<std::size_t> begun_;  // for each partial match, how many words have matched
};

}  // namespace storage
