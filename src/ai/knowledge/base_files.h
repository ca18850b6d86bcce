#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/knowledge/chunks.h"
#include "ai/knowledge/vectors.h"
#include "base/files/paths.h"

namespace ai {

// How a knowledge base was made. It's the last file to be written: a folder without one holds no whole base.
struct BaseMeta {
    // Counts the ways in which documents were read so far. With a higher number, the others have to be read again.
    static constexpr std::int64_t kReading = 1;

    std::string store = "embedded";  // or "qdrant"
    std::string provider;            // of the embedding model
    std::string model;
    std::string url;  // of the embedding model, if it is a server of the user's
    std::int64_t dimension = 0;
    std::int64_t chunks = 0;
    ChunkSettings cut;
    std::int64_t reading = 0;

    // Whether both give the same vectors for the same text.
    bool IsLike(const BaseMeta& other) const;
};
BOOST_DESCRIBE_STRUCT(BaseMeta, (), (store, provider, model, url, dimension, chunks, cut, reading))

// The folder of one knowledge base within the files of its project.
class BaseFiles {
public:
    BaseFiles(base::Folder project, std::string_view collection);

    std::optional<BaseMeta> Meta() const;  // nothing when there is no base, or a damaged one
    std::string ChunksText() const;        // as JSON
    std::vector<Chunk> Chunks() const;
    Chunk ChunkAt(std::int64_t id) const;  // without reading the others

    // Replaces what is there, which must be no whole base: a crash would leave neither. Vectors that lie elsewhere
    // aren't written.
    void Write(BaseMeta meta, const std::vector<Chunk>& chunks, const Vectors& vectors) const;
    // Keeps the document beside them. `name` can't replace one of the base's own files.
    void WriteDocument(std::string_view name, std::string_view content) const;
    void RemoveAll() const;

    // The nearest chunks, and the scores of these chunks, in the embedded store.
    std::vector<Nearest> Find(const BaseMeta& meta, std::span<const float> wanted, std::size_t count) const;
    double ScoreOf(std::int64_t chunk, std::span<const float> wanted) const;

private:
    std::string Read(const char* name) const;
    std::string ReadAt(const char* name, std::uint64_t offset, std::uint64_t size) const;

    const base::Folder project_;
    const std::filesystem::path folder_;
};

}  // namespace ai
