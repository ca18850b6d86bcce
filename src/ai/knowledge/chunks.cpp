#include "ai/knowledge/chunks.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>

#include "base/error.h"
#include "base/reason.h"
#include "base/text/utf8.h"

namespace ai {
namespace {

constexpr std::int64_t kMaxChunks = 100'000;

// A part of the text, of which the end is exclusive.
struct Piece {
    std::size_t begin = 0, end = 0;    // in bytes
    std::int64_t first = 0, last = 0;  // in characters

    std::int64_t Characters() const { return last - first; }
};

std::int64_t CountCharacters(std::string_view text) {
    return std::ranges::count_if(text, [](char c) { return (static_cast<unsigned char>(c) & 0xC0) != 0x80; });
}

// Finds the separators in a text from its beginning to its end, each only once.
class Ends {
public:
    Ends(std::string_view text, const std::vector<std::string>& separators) : text_(text) {
        for (const std::string& separator : separators)
            if (!separator.empty()) next_.push_back({separator, 0, false});
    }

    // Where the first separator behind `begin` ends, else the end of the text.
    std::size_t After(std::size_t begin) {
        std::size_t end = text_.size();
        for (Next& next : next_) {
            if (!next.isKnown || next.at < begin) next.at = std::min(text_.find(next.separator, begin), text_.size());
            next.isKnown = true;
            if (next.at < text_.size()) end = std::min(end, next.at + next.separator.size());
        }
        return end;
    }

private:
    struct Next {
        std::string_view separator;
        std::size_t at;
        bool isKnown;
    };

    const std::string_view text_;
    std::vector<Next> next_;
};

// Hands on one piece after the other: a text may have millions of lines.
class Cutter {
public:
    Cutter(std::string_view text, const std::string& separator, std::int64_t max,
           std::function<void(const Piece&)> take)
        : text_(text),
          steps_{{separator}, {"\n"}, {"。", "！", "？", ". ", "! ", "? "}, {" ", "\t"}},
          max_(max),
          take_(std::move(take)) {}

    void Cut() { Add({0, text_.size(), 0, CountCharacters(text_)}, 0); }

private:
    void Add(const Piece& piece, std::size_t step) {
        if (piece.Characters() == 0) return;
        if (piece.Characters() <= max_) return take_(piece);
        if (step == std::size(steps_)) return AddAnywhere(piece);
        Ends ends(text_.substr(0, piece.end), steps_[step]);
        Piece next{piece.begin, piece.begin, piece.first, piece.first};
        while (next.begin < piece.end) {
            next.end = ends.After(next.begin);
            next.last = next.first + CountCharacters(text_.substr(next.begin, next.end - next.begin));
            Add(next, step + 1);
            next = {next.end, next.end, next.last, next.last};
        }
    }

    void AddAnywhere(Piece piece) {
        while (piece.begin < piece.end) {
            const std::string_view rest = text_.substr(piece.begin, piece.end - piece.begin);
            const std::string_view part = base::FirstCharacters(rest, static_cast<std::size_t>(max_));
            const std::int64_t last = std::min(piece.first + max_, piece.last);
            take_({piece.begin, piece.begin + part.size(), piece.first, last});
            piece.begin += part.size();
            piece.first = last;
        }
    }

    const std::string_view text_;
    const std::vector<std::string> steps_[4];  // each finer than the one before
    const std::int64_t max_;
    const std::function<void(const Piece&)> take_;
};

constexpr std::string_view kBlanks = " \n\t\r";

bool IsBlank(char c) { return kBlanks.find(c) != kBlanks.npos; }

// Where the end of a chunk is repeated: so many characters before its end, or behind the next of these separators.
Piece Repeated(std::string_view text, const Piece& chunk, std::int64_t overlap, std::string_view separators) {
    Piece repeated{chunk.end, chunk.end, chunk.last, chunk.last};
    while (repeated.begin > chunk.begin && repeated.Characters() < overlap) {
        do --repeated.begin;
        while ((static_cast<unsigned char>(text[repeated.begin]) & 0xC0) == 0x80);
        --repeated.first;
    }
    const auto next = text.substr(repeated.begin, chunk.end - repeated.begin).find_first_of(separators);
    const bool is_behind_one = repeated.begin > 0 && separators.find(text[repeated.begin - 1]) != separators.npos;
    if (next == text.npos || is_behind_one) return repeated;
    repeated.first += CountCharacters(text.substr(repeated.begin, next + 1));
    repeated.begin += next + 1;
    return repeated;
}

// What stands above the chunks that begin among the rows of a table, within half of what a chunk may hold.
class Names {
public:
    Names(const std::vector<TableRows>& tables, std::int64_t max) : tables_(tables) {
        const std::int64_t room = max / 2 - 1;  // beside the line break
        for (const TableRows& table : tables) {
            names_.emplace_back();
            if (room <= 0) continue;
            names_.back().append(base::FirstCharacters(table.names, static_cast<std::size_t>(room))) += '\n';
            longest_ = std::max(longest_, CountCharacters(names_.back()));
        }
    }

    std::int64_t Longest() const { return longest_; }

    // "" outside of the tables.
    std::string_view Above(std::size_t begin) const {
        const auto next = std::ranges::upper_bound(tables_, begin, {}, &TableRows::begin);
        if (next == tables_.begin() || begin >= std::prev(next)->end) return {};
        return names_[static_cast<std::size_t>(next - tables_.begin() - 1)];
    }

private:
    const std::vector<TableRows>& tables_;
    std::vector<std::string> names_;
    std::int64_t longest_ = 0;
};

}  // namespace

std::vector<Chunk> CutIntoChunks(std::string_view text, const ChunkSettings& settings,
                                 const std::vector<TableRows>& tables) {
    const std::int64_t size = std::max<std::int64_t>(settings.size, 1);
    const std::int64_t overlap = std::clamp<std::int64_t>(settings.overlap, 0, size / 2);
    if (CountCharacters(text) / size > kMaxChunks)
        base::ThrowInternal(fmt::format("the document makes more than {} passages: choose longer ones", kMaxChunks),
                            base::OnPages("knowledge.too_many").With("max", std::to_string(kMaxChunks)));
    const Names names(tables, size - overlap);
    std::vector<Chunk> chunks;
    const auto add = [&](Piece piece) {
        const std::size_t begin = piece.begin;
        for (; piece.begin < piece.end && IsBlank(text[piece.begin]); ++piece.begin) ++piece.first;
        for (; piece.begin < piece.end && IsBlank(text[piece.end - 1]); --piece.end) --piece.last;
        if (piece.begin == piece.end) return;
        const std::string_view above = names.Above(piece.begin);
        // The first cells of a row may be empty.
        for (; !above.empty() && piece.begin > begin && text[piece.begin - 1] == '\t'; --piece.begin) --piece.first;
        chunks.push_back({std::ssize(chunks),
                          std::string(above).append(text.substr(piece.begin, piece.end - piece.begin)), piece.first,
                          piece.last});
    };

    // A piece always fits behind what is repeated.
    Piece chunk;
    const auto pack = [&](const Piece& piece) {
        if (piece.last - chunk.first + CountCharacters(names.Above(chunk.begin)) > size) {
            add(chunk);
            // Half a row would be taken for the cells of other columns.
            const bool is_table = chunk.end > 0 && !names.Above(chunk.end - 1).empty();
            chunk = Repeated(text, chunk, overlap, is_table ? "\n" : kBlanks);
        }
        chunk.end = piece.end;
        chunk.last = piece.last;
    };
    Cutter(text, settings.sep, size - overlap - names.Longest(), pack).Cut();
    add(chunk);
    return chunks;
}

}  // namespace ai
