/*
 * Keeps a knowledge base as a few files in one folder: the chunks as a JSON array, a table of byte
 * offsets into it, the vectors as raw floats, and a description of the whole. Write makes them in
 * this order, and Meta compares their sizes with the description before it reports a base. ChunkAt
 * and ScoreOf then read single entries at computed offsets. The files can change between two
 * calls, so each read checks its range again.
 */
#include "ai/knowledge/base_files.h"

#include <bit>
#include <cstring>
#include <numeric>
#include <tuple>

#include "base/error.h"

namespace ai {
namespace {

constexpr mode_t kMode = 0600;
constexpr std::size_t kMaxFile = std::size_t(256) << 20;
const char* const kMeta = "meta.json";
const char* const kChunks = "chunks.json";
const char* const kPlaces = "places.bin";  // where each chunk begins in kChunks, and where the last one ends
const char* const kVectors = "vectors.bin";

static_assert(std::endian::native == std::endian::little, "vectors are stored as they lie in memory");

// The view points into the vector, which must outlive it and stay unchanged. T has to be a plain
// number, as its bytes go to the file as they are.
template <class T>
std::string_view BytesOf(const std::vector<T>& numbers) {
    return {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(T)};
}

[[noreturn]] void ThrowDamaged() { base::ThrowInternal("the knowledge base is damaged: index it again"); }

}  // namespace

// The dimension and the number of chunks are left out: Write fills them in as results, so they say
// nothing about how a base was made.
bool BaseMeta::IsLike(const BaseMeta& other) const {
    const auto key = [](const BaseMeta& meta) {
        return std::tie(meta.store, meta.provider, meta.model, meta.url, meta.cut.sep, meta.cut.size, meta.cut.overlap,
                        meta.reading);
    };
    return key(*this) == key(other);
}

BaseFiles::BaseFiles(base::Folder project, std::string_view collection)
    : project_(std::move(project)), folder_("knowledge" / base::Segment(collection)) {}

// Scripts of the project can shorten, replace and remove the files.
std::optional<BaseMeta> BaseFiles::Meta() const try {
    const auto content = project_.Read(folder_ / kMeta);
    if (!content) return std::nullopt;
    auto meta = json::To<BaseMeta>(json::Parse(content->bytes));
    // A missing file counts as empty, which fails the comparisons below for a base with chunks.
    const auto size_of = [&](const char* name) {
        const auto file = project_.Open(folder_ / name);
        return file ? file->size : 0;
    };
    const auto chunks = static_cast<std::uint64_t>(meta.chunks);
    const auto dimension = static_cast<std::uint64_t>(meta.dimension);
    std::uint64_t end = 0;
    // Three chunks have four places, which are 32 bytes. The last place, at byte 24, must equal
    // the size of the chunks file.
    if (size_of(kPlaces) != (chunks + 1) * sizeof end) return std::nullopt;
    std::memcpy(&end, ReadAt(kPlaces, chunks * sizeof end, sizeof end).data(), sizeof end);
    // Three embedded vectors of dimension 4 take 3 * 4 * 4 = 48 bytes. For another store there is
    // no such file to compare.
    const bool is_whole = chunks > 0 && dimension > 0 && size_of(kChunks) == end &&
                          (meta.store != "embedded" || size_of(kVectors) == chunks * dimension * sizeof(float));
    return is_whole ? std::optional(std::move(meta)) : std::nullopt;
} catch (const base::Error&) {
    return std::nullopt;
}

std::string BaseFiles::Read(const char* name) const {
    auto content = project_.Read(folder_ / name, kMaxFile);
    if (!content) ThrowDamaged();
    return std::move(content->bytes);
}

std::string BaseFiles::ChunksText() const { return Read(kChunks); }

std::vector<Chunk> BaseFiles::Chunks() const { return json::To<std::vector<Chunk>>(json::Parse(ChunksText())); }

std::string BaseFiles::ReadAt(const char* name, std::uint64_t offset, std::uint64_t size) const {
    const auto file = project_.Open(folder_ / name);
    // The offset is checked before it is subtracted, as the unsigned difference would wrap around;
    // offset + size could overflow. The limit on the size comes before anything is read.
    if (!file || size > kMaxFile || offset > file->size || size > file->size - offset) ThrowDamaged();
    auto bytes = file->file.ReadAt(offset, size);
    // The file may have become shorter since it was opened. Callers copy `size` bytes out of the
    // result without looking at its length.
    if (!bytes || bytes->size() != size) ThrowDamaged();
    return *std::move(bytes);
}

// Two neighbouring places enclose a chunk. With two chunks of 10 bytes each the places are 1, 12
// and 23, so chunk 1 is read at 12 with 23 - 12 - 1 = 10 bytes. The id after the last one has no
// second place and ends in ThrowDamaged.
Chunk BaseFiles::ChunkAt(std::int64_t id) const {
    std::uint64_t places[2];
    std::memcpy(places, ReadAt(kPlaces, static_cast<std::uint64_t>(id) * sizeof places[0], sizeof places).data(),
                sizeof places);
    // Otherwise the size below would wrap around to a huge number.
    if (places[1] <= places[0]) ThrowDamaged();
    // A comma stands between two.
    return json::To<Chunk>(json::Parse(ReadAt(kChunks, places[0], places[1] - places[0] - 1)));
}

void BaseFiles::Write(BaseMeta meta, const std::vector<Chunk>& chunks, const Vectors& vectors) const {
    // This takes the documents along, so WriteDocument has to be called after Write.
    project_.RemoveAll(folder_);
    std::string text = "[";
    std::vector<std::uint64_t> places;
    for (const Chunk& chunk : chunks) {
        places.push_back(text.size());
        text += json::Text(json::ToValue(chunk)) + ",";
    }
    places.push_back(text.size());
    // Replaces the last comma without changing the length, so the last place stays the size of the
    // file, as Meta expects.
    text.back() = ']';
    project_.Write(folder_ / kChunks, text, kMode);
    project_.Write(folder_ / kPlaces, BytesOf(places), kMode);
    if (meta.store == "embedded") project_.Write(folder_ / kVectors, BytesOf(vectors.numbers), kMode);
    // Whatever the caller had in these two fields is replaced by what was really written.
    meta.dimension = static_cast<std::int64_t>(vectors.dimension);
    meta.chunks = std::ssize(chunks);
    project_.Write(folder_ / kMeta, json::Text(json::ToValue(meta)), kMode);
}

void BaseFiles::WriteDocument(std::string_view name, std::string_view content) const {
    project_.Write(folder_ / "document" / base::Segment(name), content, kMode);
}

void BaseFiles::RemoveAll() const { project_.RemoveAll(folder_); }

std::vector<Nearest> BaseFiles::Find(const BaseMeta& meta, std::span<const float> wanted, std::size_t count) const {
    const auto vectors = project_.Open(folder_ / kVectors);
    if (!vectors || meta.dimension != std::ssize(wanted)) ThrowDamaged();
    return FindNearest(vectors->file, vectors->size, meta.chunks, wanted, count);
}

// The length of `wanted` also gives the size of a row, so it must be the base's dimension: with 4
// floats, chunk 2 is read at byte 32. The 0.0 makes the sum a double; a plain 0 would cut it to an
// integer at each step.
double BaseFiles::ScoreOf(std::int64_t chunk, std::span<const float> wanted) const {
    std::vector<float> row(wanted.size());
    std::memcpy(row.data(),
                ReadAt(kVectors, static_cast<std::uint64_t>(chunk) * wanted.size_bytes(), wanted.size_bytes()).data(),
                wanted.size_bytes());
    return std::inner_product(row.begin(), row.end(), wanted.begin(), 0.0);
}

}  // namespace ai
