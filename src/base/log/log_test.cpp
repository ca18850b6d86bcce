/*
 * Tests the log with real files in a temporary folder for each test: first the functions from
 * base::log::Open to Close, with their escaping, merging and dropping of lines, then RotatingFile
 * by itself. The tests of the first group capture standard output before Open and call Close
 * before they check the text, so that lines still waiting are written by then. The rotation test
 * polls with Soon instead, because files are compressed and pruned on another thread.
 */
#include "base/log/log.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "base/files/files.h"
#include "base/log/log_file.h"

namespace {

namespace fs = std::filesystem;

class Log : public testing::Test {
protected:
    void SetUp() override {
        std::string name = (fs::temp_directory_path() / "log.XXXXXX").string();
        folder_ = ::mkdtemp(name.data());
    }
    void TearDown() override {
        // This also runs after tests that have closed the log already or never opened it.
        base::log::Close();
        fs::remove_all(folder_);
    }

    // Only the last extension counts: ".gz" finds "x.log.gz", while ".log" finds the live file and
    // those not yet compressed. The names sort by age, so back() of the compressed ones is the
    // newest.
    std::vector<fs::path> Files(const std::string& extension) const {
        std::vector<fs::path> found;
        for (const auto& entry : fs::directory_iterator(folder_ / "logs"))
            if (entry.path().extension() == extension) found.push_back(entry.path());
        std::sort(found.begin(), found.end());
        return found;
    }

    fs::path folder_;
};

// Reads 1 MiB at most. A file that can't be read gives an empty string, since the -1 of gzread
// becomes 0.
std::string Unpacked(const fs::path& path) {
    std::string text(1 << 20, '\0');
    const gzFile file = gzopen(path.c_str(), "rb");
    text.resize(static_cast<std::size_t>(std::max(gzread(file, text.data(), static_cast<unsigned>(text.size())), 0)));
    gzclose(file);
    return text;
}

bool Soon(const std::function<bool()>& holds) {
    for (int i = 0; i < 500 && !holds(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return holds();
}

// Turns the digits before each line's " - " into zeros, so the "100%s" after it stays. Each line
// needs a " - " and a newline at its end: without the newline, find returns npos, and npos + 1
// would start again at 0.
std::string WithoutTimes(std::string lines) {
    for (std::size_t line = 0; line < lines.size(); line = lines.find('\n', line) + 1)
        for (std::size_t at = line; at < lines.find(" - ", line); ++at)
            if (lines[at] >= '0' && lines[at] <= '9') lines[at] = '0';
    return lines;
}

TEST_F(Log, WritesOneLineForEachMessage) {
    const fs::path file = folder_ / "logs" / "prod.log";
    testing::internal::CaptureStdout();
    base::log::Open({.file = file, .debug = false});
    // A line break, an escape character and the control character U+009B must come out as visible
    // text; otherwise a message could pass for a second line or steer the terminal.
    base::log::Info("user {} came\n[ERROR]: forged\x1b[2J\xc2\x9b", "Zoë");
    base::log::Debug("hidden");
    base::log::Error("100%s");
    base::log::Close();

    const std::string text = base::ReadFile(file).value();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), text);
    EXPECT_EQ(WithoutTimes(text),
              "[INFO]: 0000-00-00/00:00:00 - user Zoë came\\n[ERROR]: forged\\x1b[2J\\x9b\n"
              "[ERROR]: 0000-00-00/00:00:00 - 100%s\n");
    struct stat status {};
    ASSERT_EQ(::stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600U);
}

TEST_F(Log, KeepsEveryLineOfManyThreads) {
    const fs::path file = folder_ / "prod.log";
    testing::internal::CaptureStdout();
    base::log::Open({.file = file, .debug = true});
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([thread] {
            for (int i = 0; i < 2000; ++i) base::log::Debug("{}-{}", thread, i);
        });
    // Destroying the jthreads joins them, so all 4 * 2000 calls have returned before Close.
    threads.clear();
    base::log::Close();
    testing::internal::GetCapturedStdout();
    const std::string text = base::ReadFile(file).value();
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 8000);
}

TEST_F(Log, AFailureThatRepeatsIsWrittenOnceASecondWithItsNumber) {
    const fs::path file = folder_ / "prod.log";
    testing::internal::CaptureStdout();
    base::log::Open({.file = file, .debug = false});
    base::log::Warning("once");
    const auto begin = std::chrono::steady_clock::now();
    int count = 0;
    for (; std::chrono::steady_clock::now() < begin + std::chrono::milliseconds(2500); ++count) {
        base::log::Error("no database");
        if (count % 1000 == 0) base::log::Info("a call");
    }
    base::log::Close();
    testing::internal::GetCapturedStdout();

    int lines = 0;
    int told = 0;
    int calls = 0;
    std::istringstream text(base::ReadFile(file).value());
    for (std::string line; std::getline(text, line);) {
        if (line.ends_with("a call")) ++calls;
        const std::size_t at = line.find("no database");
        if (at == std::string::npos) continue;
        ++lines;
        const std::size_t number = line.find('(', at);
        // A line without a number stands for one failure. In the others, stoi reads the digits
        // after the bracket and stops behind them.
        told += number == std::string::npos ? 1 : std::stoi(line.substr(number + 1));
    }
    EXPECT_EQ(told, count);
    // One line at once, one after each full second of the 2.5, and one for the rest at Close make
    // four at most.
    EXPECT_LE(lines, 4);
    // Calls come at 0, 1000, 2000 and so on: 2500 rounds would give (2500 + 999) / 1000 = 3.
    EXPECT_EQ(calls, (count + 999) / 1000);
}

// A pipe that nobody reads stands for a disk that hangs.
TEST_F(Log, DropsAndCountsWhatItCannotWrite) {
    const fs::path file = folder_ / "prod.log";
    ASSERT_EQ(::mkfifo(file.c_str(), 0600), 0);
    // The reading end opens first, and without blocking, as no writer is there yet.
    const int reader = ::open(file.c_str(), O_RDONLY | O_NONBLOCK);
    testing::internal::CaptureStdout();
    base::log::Open({.file = file, .debug = false});
    const std::string message(1000, 'x');
    for (int i = 0; i < 20'000; ++i) base::log::Info("{}", message);

    std::string text;
    std::jthread reading([&] {
        std::string piece(1 << 16, '\0');
        for (ssize_t count = 1; count != 0;) {
            // Gives -1 while the pipe is empty but still open for writing, which just repeats the
            // loop, and 0 once the log has closed its end.
            count = ::read(reader, piece.data(), piece.size());
            if (count > 0) text.append(piece, 0, static_cast<std::size_t>(count));
        }
    });
    // The reader must be running by now, so that the lines still waiting can drain into the pipe.
    base::log::Close();
    reading.join();
    ::close(reader);
    testing::internal::GetCapturedStdout();

    const std::size_t notice = text.find("[WARNING]");
    ASSERT_NE(notice, std::string::npos);
    const std::size_t count = text.find(" - ", notice) + 3;
    EXPECT_EQ(text.find(" lines are missing here"), text.find(' ', count));
    // The notice is a line itself, hence the - 1.
    const auto written = std::count(text.begin(), text.end(), '\n') - 1;
    EXPECT_EQ(written + std::stol(text.substr(count)), 20'000);
    // 20'000 messages of 1000 bytes are 20 MB. That less than 10 MiB arrives shows that the log
    // doesn't hold on to everything while the disk hangs.
    EXPECT_LT(text.size(), 10U << 20);
}

TEST_F(Log, FullFilesAreCompressedAndPruned) {
    const fs::path file = folder_ / "logs" / "prod.log";
    const auto packed = [&] { return Files(".gz"); };
    {
        base::log::RotatingFile log(file, {.bytes = 100, .oldFiles = 2, .age = std::chrono::hours(72)});
        for (int i = 0; i < 5; ++i) {
            // Each line has 61 bytes. Two exceed the limit of 100, so each Append after the first
            // moves the file aside.
            const std::string line = std::string(60, static_cast<char>('a' + i)) + "\n";
            log.Append(line);
            EXPECT_EQ(base::ReadFile(file), line);
            if (i == 0) continue;
            // Waiting here also keeps the next Append from stopping the compression halfway.
            ASSERT_TRUE(Soon([&] {
                return Files(".log").size() == 1 && packed().size() == static_cast<std::size_t>(std::min(i, 2));
            })) << i;
            EXPECT_EQ(Unpacked(packed().back())[0], 'a' + i - 1);
        }
    }
    // After a start, too: what an interrupted process left, and what has become too old.
    fs::last_write_time(packed().front(), fs::file_time_type::clock::now() - std::chrono::hours(80));
    // The year 2999 makes this the newest by name, so its compressed form is the one at back().
    const fs::path left = folder_ / "logs" / "prod-29990101T000000.000Z.log";
    base::WriteFileSafely(left, "left over\n", 0600);
    base::log::RotatingFile log(file, {.bytes = 100, .oldFiles = 3, .age = std::chrono::hours(72)});
    // The first Append of a new object starts a clean-up. One of the two compressed files is 80
    // hours old, over the limit of 72, and goes; the leftover, once compressed, makes them two
    // again.
    log.Append("x\n");
    ASSERT_TRUE(Soon([&] { return !fs::exists(left) && packed().size() == 2; }));
    EXPECT_EQ(Unpacked(packed().back()), "left over\n");
}

TEST_F(Log, ADeletedFileIsMadeAnew) {
    const fs::path file = folder_ / "logs" / "prod.log";
    base::log::RotatingFile log(file, {});
    log.Append("one\n");
    for (const fs::path& gone : {file, file.parent_path()}) {
        fs::remove_all(gone);
        log.Append("two\n");
        EXPECT_EQ(base::ReadFile(file), "two\n") << gone;
    }
}

}  // namespace
