#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "ai/knowledge/chunks.h"
#include "storage/database.h"

namespace ai {

struct WordMatch {
    std::int64_t chunk = 0;
    // Whether the words alone say that it is about the question.
    bool isTelling = false;
    // How many numbers of the question it holds that hardly any other passage does, such as an article's.
    std::int64_t numbers = 0;

    bool operator==(const WordMatch&) const = default;
};

// Finds the chunks of knowledge bases by their words. Its file belongs to this process alone and may be deleted at any
// time: what is missing there is indexed again from the bases themselves. A damaged one is made anew.
class KeywordIndex {
public:
    explicit KeywordIndex(std::filesystem::path file) : file_(std::move(file)) {}

    // In place of what was known of this base.
    void Index(const std::string& base, const std::vector<Chunk>& chunks);
    void Remove(const std::string& base);
    // Forgets the bases that others have deleted, all but these, and the words that deletions have left in the file.
    void KeepOnly(const std::vector<std::string>& bases);

    // The chunks that hold some of the words, the best first. A base that is missing gets its `chunks` first.
    std::vector<WordMatch> Find(const std::string& base, std::string_view query, std::size_t count,
                                const std::function<std::vector<Chunk>()>& chunks);

private:
    template <class Work>
    auto Use(Work&& work);
    std::shared_lock<std::shared_mutex> Open();

    const std::filesystem::path file_;
    std::shared_mutex mutex_;                      // whoever uses the database shares it
    std::unique_ptr<storage::Database> database_;  // opened on first use
};

}  // namespace ai
