#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace storage {

// Words that follow one another, the last of which may be a beginning. Finds them in a text just where SQLite's index
// of words finds `"the words"*`: whatever their case and accents, and whatever stands between them. For one thread.
class Phrase {
public:
    explicit Phrase(std::string_view words);
    ~Phrase();

    // A match term for as much of it as the index has listed: the whole words, and the first letters of the last one
    // where it has enough. Empty when nothing is left.
    std::string Listed() const;

    // Without a word it is in no text.
    bool IsIn(std::string_view text);

private:
    class Splitter;

    std::unique_ptr<Splitter> splitter_;
    std::vector<std::string> words_;
    std::vector<std::size_t> begun_;  // for each place where it may stand, how many of its words have been seen
};

}  // namespace storage
