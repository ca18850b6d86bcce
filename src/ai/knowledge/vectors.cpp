/*
 * Finds the rows of a file of floats that give the largest products with a wanted vector.
 * FindNearest checks the size, splits the rows into one to four ranges and searches them side by
 * side, the last range on the caller's own thread. Each search reads its range piece by piece into
 * a buffer of its own and keeps a short sorted list, and these lists are merged by the same rule.
 * The threads share the open file and the wanted numbers but write to separate slots, so they need
 * no lock.
 */
#include "ai/knowledge/vectors.h"

#include <unistd.h>

#include <algorithm>
#include <exception>
#include <thread>

#include "base/error.h"

namespace ai {
namespace {

// Fits the processor's cache, so that reading a piece and comparing it costs one pass through memory.
constexpr std::size_t kPieceBytes = std::size_t(256) << 10;
// A file of 100 MiB gives 100 / 32 = 3 parts, one under 64 MiB is searched without another thread.
constexpr std::uint64_t kBytesPerThread = std::uint64_t(32) << 20;
constexpr std::uint64_t kMaxThreads = 4;

// The compiler chooses among such functions at the program's start, before the thread sanitiser is ready for it.
#ifdef __SANITIZE_THREAD__
#define FOR_EACH_PROCESSOR
#else
#define FOR_EACH_PROCESSOR __attribute__((target_clones("avx512f", "avx2", "default")))
#endif

// Sixteen sums side by side, for which the compiler uses the widest instructions that the processor has.
FOR_EACH_PROCESSOR float Product(const float* left, const float* right, std::size_t size) {
    constexpr std::size_t kLanes = 16;
    float sums[kLanes] = {};
    std::size_t at = 0;
    for (; at + kLanes <= size; at += kLanes)
        for (std::size_t lane = 0; lane < kLanes; ++lane) sums[lane] += left[at + lane] * right[at + lane];
    float sum = 0;
    for (const float lane : sums) sum += lane;
    // The rest that fills no sixteen lanes: of 20 numbers, the last 4.
    for (; at < size; ++at) sum += left[at] * right[at];
    return sum;
}

// Equal scores are ordered by row, so that the result doesn't depend on how the rows were split
// among threads.
bool IsNearer(const Nearest& one, const Nearest& other) {
    return one.score != other.score ? one.score > other.score : one.row < other.row;
}

// Keeps the list sorted, best first, and no longer than `count`, which must be above 0: an empty
// list has no back to compare with.
void Keep(std::vector<Nearest>& nearest, const Nearest& found, std::size_t count) {
    if (nearest.size() == count && !IsNearer(found, nearest.back())) return;
    nearest.insert(std::ranges::upper_bound(nearest, found, IsNearer), found);
    if (nearest.size() > count) nearest.pop_back();
}

// The rows are read rather than mapped: whoever shortened a mapped file would end the server.
std::vector<Nearest> Search(const base::File& file, std::int64_t begin, std::int64_t end, std::span<const float> wanted,
                            std::size_t count) {
    const std::size_t row_bytes = wanted.size_bytes();
    // With 1024 numbers a row takes 4096 bytes and a piece holds 64 rows. A row larger than a
    // piece is still read, one at a time.
    const auto rows_per_piece = static_cast<std::int64_t>(std::max<std::size_t>(1, kPieceBytes / row_bytes));
    std::vector<float> piece(wanted.size() * static_cast<std::size_t>(rows_per_piece));
    std::vector<Nearest> nearest;
    for (std::int64_t row = begin; row < end;) {
        const std::int64_t rows = std::min(rows_per_piece, end - row);
        const std::size_t bytes = static_cast<std::size_t>(rows) * row_bytes;
        for (std::size_t done = 0; done < bytes;) {
            // pread is given its own offset, so the threads can share one descriptor. It may
            // return less than was asked, hence the loop.
            const ssize_t read = ::pread(file.Number(), reinterpret_cast<char*>(piece.data()) + done, bytes - done,
                                         static_cast<off_t>(static_cast<std::size_t>(row) * row_bytes + done));
            // Zero means that the file ends earlier than its size had promised.
            if (read <= 0) base::ThrowInternal("the knowledge base is damaged: index it again");
            done += static_cast<std::size_t>(read);
        }
        for (std::int64_t at = 0; at < rows; ++at, ++row)
            Keep(nearest,
                 {row, Product(&piece[static_cast<std::size_t>(at) * wanted.size()], wanted.data(), wanted.size())},
                 count);
    }
    return nearest;
}

}  // namespace

std::vector<Nearest> FindNearest(const base::File& file, std::uint64_t file_size, std::int64_t rows,
                                 std::span<const float> wanted, std::size_t count) {
    // An empty vector must stop here, since Search divides by the bytes of a row.
    if (wanted.empty() || rows < 0 || file_size != static_cast<std::uint64_t>(rows) * wanted.size_bytes())
        base::ThrowInternal("the knowledge base is damaged: index it again");
    if (count == 0) return {};
    const auto parts =
        static_cast<std::int64_t>(std::clamp<std::uint64_t>(file_size / kBytesPerThread, 1, kMaxThreads));
    std::vector<std::vector<Nearest>> found(static_cast<std::size_t>(parts));
    std::vector<std::exception_ptr> failures(found.size());
    {
        // The threads are joined at the end of this block, before anyone reads `found` or
        // `failures`.
        std::vector<std::jthread> threads;
        for (std::int64_t part = 0; part < parts; ++part) {
            const auto search = [&, part] {
                try {
                    // Neighbouring ranges share their border, so no row is lost or read twice: 10
                    // rows in 3 parts are 0-3, 3-6 and 6-10.
                    found[static_cast<std::size_t>(part)] =
                        Search(file, rows * part / parts, rows * (part + 1) / parts, wanted, count);
                } catch (...) {
                    // An exception that left a thread's function would end the whole program, so
                    // it is carried over to the caller.
                    failures[static_cast<std::size_t>(part)] = std::current_exception();
                }
            };
            if (part + 1 < parts) threads.emplace_back(search);
            else search();
        }
    }
    std::vector<Nearest> nearest;
    for (std::size_t part = 0; part < found.size(); ++part) {
        if (failures[part]) std::rethrow_exception(failures[part]);
        for (const Nearest& one : found[part]) Keep(nearest, one, count);
    }
    return nearest;
}

}  // namespace ai
