/*
 * Tests DocumentReader with real worker processes: the limit on memory, the number of readers at
 * once and the canceling of one that waits. The load is a small PDF that claims to have millions
 * of objects, which keeps pdftotext busy. CountWorkers watches from outside by counting the living
 * children of this process.
 */
#include "ai/knowledge/document_text.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <thread>

#include "base/error.h"
#include "scripts/processes/proc.h"

namespace ai {
namespace {

using namespace std::chrono_literals;

// The reader's workers are copies of the running program.
[[gnu::constructor]] void ServeAsWorker(int count, char** arguments) {
    // Runs before main, and so before any test starts: in a worker it must serve and not run the
    // tests again. The program's own name is left out of the arguments.
    ServeAsDocumentReader(std::span<const char* const>(arguments, static_cast<std::size_t>(count)).subspan(1));
}

// Makes pdftotext prepare for this many objects, which takes it a second for ten million.
std::string PdfWithObjects(int count) {
    const std::string objects =
        "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[]/Count 0>>endobj\n";
    // Object 1 begins at byte 9, right behind "%PDF-1.4" and its line break. The number behind
    // startxref is where the table begins, which is the length of the objects before it.
    return fmt::format("{}xref\n{} 1\n0000000009 00000 n \ntrailer<</Root 1 0 R>>\nstartxref\n{}\n%%EOF\n", objects,
                       count, objects.size());
}

std::string FailureOf(DocumentReader& reader, const std::string& content, const std::stop_token& stop = {}) {
    try {
        reader.Read("a.pdf", content, stop);
    } catch (const base::Error& error) {
        return error.what();
    }
    return "";
}

std::ptrdiff_t CountWorkers() {
    return std::ranges::count_if(scripts::ListProcesses(), [](const scripts::Listed& one) {
        const auto info = scripts::InfoOf(one.process);
        return info && info->parent == ::getpid() && !info->hasEnded;
    });
}

TEST(DocumentReader, RefusesWhatTakesTooMuchMemory) {
    DocumentReader reader;
    EXPECT_EQ(FailureOf(reader, PdfWithObjects(30'000'000)),
              "the reading of the document takes more than 512 MiB of memory");
}

TEST(DocumentReader, ReadsFewAtOnce) {
    DocumentReader reader;
    const std::string slow = PdfWithObjects(5'000'000);
    std::vector<std::future<std::string>> reads;
    for (int read = 0; read < 4; ++read)
        reads.push_back(std::async(std::launch::async, [&] { return FailureOf(reader, slow); }));
    while (CountWorkers() < 2) std::this_thread::sleep_for(1ms);
    // Two workers are running now, so both places are taken and the next read can't get a turn
    // before the stop reaches it.
    std::stop_source stop;
    auto stopped = std::async(std::launch::async, [&] { return FailureOf(reader, "a text", stop.get_token()); });
    stop.request_stop();
    EXPECT_EQ(stopped.get(), "the reading of the document was canceled");

    std::ptrdiff_t most = 0;
    for (auto& read : reads)
        while (read.wait_for(1ms) != std::future_status::ready) most = std::max(most, CountWorkers());
    // Exactly two: fewer would mean that the reads ran one after the other, more that the limit
    // didn't hold.
    EXPECT_EQ(most, 2);
    for (auto& read : reads) EXPECT_NE(read.get(), "the reading of the document was canceled");
    // A turn is still to be had afterwards, so the earlier reads have given their places back.
    EXPECT_EQ(reader.Read("a.txt", "a text", {}), "a text");
}

}  // namespace
}  // namespace ai
