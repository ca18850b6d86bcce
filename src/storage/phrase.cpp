/*
 * Splits a search phrase and the searched texts with one SQLite tokenizer and compares them word
 * by word. The constructor keeps the phrase's words; Listed turns them into a match term that may
 * find more than the phrase does, and IsIn decides for a single text. IsIn reuses its list of
 * partial matches between calls, so calls on one object must not overlap.
 */
#include "storage/phrase.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <sqlite3.h>

#include <stdexcept>

#include "storage/record.h"

namespace storage {

// The index's own tokenizer, which SQLite hands out only through a connection.
class Phrase::Splitter {
public:
    Splitter() {
        fts5_api* api = nullptr;
        sqlite3_stmt* statement = nullptr;
        if (sqlite3_open(":memory:", &connection_) == SQLITE_OK &&
            sqlite3_prepare_v2(connection_, "select fts5(?)", -1, &statement, nullptr) == SQLITE_OK) {
            // The fts5 function writes its interface through this pointer when the statement is
            // stepped. The type name must be exactly this one, or SQLite hands the function a null
            // pointer.
            sqlite3_bind_pointer(statement, 1, static_cast<void*>(&api), "fts5_api_ptr", nullptr);
            sqlite3_step(statement);
            sqlite3_finalize(statement);
        }
        void* context = nullptr;
        // The interface is still null if any step above failed, so this check covers them all.
        if (!api || api->xFindTokenizer(api, "unicode61", &context, &methods_) != SQLITE_OK ||
            methods_.xCreate(context, nullptr, 0, &tokenizer_) != SQLITE_OK) {
            // A constructor that throws gets no destructor call, so the connection has to be
            // closed here.
            sqlite3_close(connection_);
            throw std::runtime_error("SQLite can't split texts into words");
        }
    }
    ~Splitter() {
        methods_.xDelete(tokenizer_);
        sqlite3_close(connection_);
    }
    Splitter(const Splitter&) = delete;

    // Hands the words to `take` until it returns true.
    template <class Take>
    void Split(std::string_view text, Take take) {
        methods_.xTokenize(tokenizer_, &take, FTS5_TOKENIZE_DOCUMENT, text.data(), static_cast<int>(text.size()),
                           [](void* taker, int, const char* word, int size, int, int) {
                               const bool enough = (*static_cast<Take*>(taker))({word, static_cast<std::size_t>(size)});
                               return enough ? SQLITE_DONE : SQLITE_OK;
                           });
    }

private:
    sqlite3* connection_ = nullptr;
    fts5_tokenizer methods_{};
    Fts5Tokenizer* tokenizer_ = nullptr;
};

Phrase::Phrase(std::string_view words) : splitter_(std::make_unique<Splitter>()) {
    splitter_->Split(words, [this](std::string_view word) {
        // The view lasts only for the callback, so the word is copied.
        words_.emplace_back(word);
        return false;
    });
}

Phrase::~Phrase() = default;

std::string Phrase::Listed() const {
    if (words_.empty()) return {};
    const std::string whole = fmt::format("{}", fmt::join(words_.begin(), words_.end() - 1, " "));
    std::string beginning;
    int characters = 0;
    for (const char byte : words_.back()) {
        // Bytes of the form 10xxxxxx continue a UTF-8 character and aren't counted. The fourth
        // character raises the count to 4 and ends the loop before it is added.
        if ((byte & 0xc0) != 0x80 && ++characters > FullText::kPrefixLength) break;
        beginning += byte;
    }
    if (characters >= FullText::kPrefixLength) return fmt::format(R"("{} {}"*)", whole, beginning);
    // The last word is too short for the prefix index and is dropped: "order in" becomes "order".
    return whole.empty() ? "" : fmt::format(R"("{}")", whole);
}

bool Phrase::IsIn(std::string_view text) {
    if (words_.empty()) return false;
    bool found = false;
    begun_.clear();
    splitter_->Split(text, [&](std::string_view word) {
        begun_.push_back(0);
        std::size_t kept = 0;
        // Each entry is a match begun at a different word, so at most one can be waiting for the
        // last word. With "no no br", the third "no" in "no no no bread" turns 2, 1, 0 into 2, 1,
        // and "bread" completes the 2. Survivors are written at or before the place being read, so
        // the list can shrink during the loop.
        for (const std::size_t seen : begun_) {
            if (seen + 1 == words_.size()) found = word.starts_with(words_.back());
            else if (word == words_[seen]) begun_[kept++] = seen + 1;
        }
        begun_.resize(kept);
        return found;
    });
    return found;
}

}  // namespace storage
