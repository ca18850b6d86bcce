/*
 * Runs RemoveTree against a thread that moves folders out of the tree and puts links in their
 * place. Each round builds a tree, starts that thread, waits for its first changes and then
 * removes the tree while the thread goes on. What the links lead to lies outside the tree and must
 * be unharmed at the end.
 */
#include "base/files/removal.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <thread>

#include "base/files/files.h"

namespace base {
namespace {

namespace fs = std::filesystem;

TEST(RemoveTree, CopesWithWhoeverChangesTheTree) {
    std::string name = (fs::temp_directory_path() / "removal.XXXXXX").string();
    const fs::path home = ::mkdtemp(name.data());
    fs::create_directory(home / "kept");
    WriteFileSafely(home / "kept/file", "text", 0600);
    const fs::path tree = home / "tree";
    const File folder(::open(home.c_str(), O_RDONLY | O_DIRECTORY));
    for (int round = 0; round < 10; ++round) {
        for (int one = 0; one < 100; ++one) fs::create_directories(tree / std::to_string(one) / "a/b/c/d");
        std::atomic<bool> has_begun = false;
        // Joined at the end of each round, so that no late change meets the next tree.
        const std::jthread changer([&] {
            // Without it the calls would throw once a folder is gone, and that would end the
            // program.
            std::error_code gone;
            for (int one = 0; one < 100; ++one) {
                const fs::path inner = tree / std::to_string(one) / "a";
                fs::rename(inner, home / "moved", gone);
                fs::create_directory_symlink(home / "kept", inner, gone);
                fs::rename(home / "moved", tree / std::to_string(one) / "back", gone);
                fs::create_directory(tree / std::to_string(one) / "more", gone);
                has_begun = true;
            }
        });
        while (!has_begun) std::this_thread::yield();
        EXPECT_TRUE(RemoveTree(folder, "tree")) << std::strerror(errno);
    }
    EXPECT_EQ(ReadFile(home / "kept/file"), "text");
    fs::remove_all(home);
}

}  // namespace
}  // namespace base
