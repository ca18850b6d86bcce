#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "ai/knowledge/tables.h"
#include "base/json/json.h"

namespace ai {

// A part of a document that is found and read as a whole. Its place counts characters.
struct Chunk {
    std::int64_t id = 0;  // its position among the document's chunks
    // Among the rows of a table, the names of its columns stand above it.
    std::string content;
    std::int64_t start = 0;
    std::int64_t end = 0;
};
BOOST_DESCRIBE_STRUCT(Chunk, (), (id, content, start, end))

// Sizes in characters.
struct ChunkSettings {
    std::string sep = "\n\n";
    std::int64_t size = 1024;
    std::int64_t overlap = 50;  // each chunk begins with so much of the one before; at most half the size
};
BOOST_DESCRIBE_STRUCT(ChunkSettings, (), (sep, size, overlap))

// Cuts a text in UTF-8 at the separator. What is still too long is cut at the end of a line, of a sentence or of a
// word, or in the last resort anywhere. Short pieces share a chunk. Throws Error when there would be too many.
std::vector<Chunk> CutIntoChunks(std::string_view text, const ChunkSettings& settings,
                                 const std::vector<TableRows>& tables = {});

}  // namespace ai
