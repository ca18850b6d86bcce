/*
 * Checks which leftover files a cleanup removes, going by the machine in their name, their process
 * id and their age. A living Scratch shows how this machine is named; three forged files are then
 * cleaned up as in a shared folder and as in an own one.
 */
#include "scripts/scratch.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>

#include "storage/test_database.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

TEST(Scratch, LeftoversOfOtherMachinesAreNotJudgedByLocalProcessIds) {
    const storage::TestDatabase home;
    Scratch scratch(home.Folder(), "run", std::nullopt);
    const fs::path living = scratch.AddFile(".py", "");
    // std::size counts the closing zero too, so 4 characters, "run" and "#", are skipped before
    // the 9 of the machine.
    const std::string here = living.filename().string().substr(std::size("run"), 9);
    const auto leave = [&](std::string_view name, std::string_view machine, std::chrono::hours age) {
        const fs::path path = home.Folder() / fmt::format("{}#{}-999999999-1-0123456789abcdef.py", name, machine);
        std::ofstream(path) << "secret";
        fs::last_write_time(path, fs::file_time_type::clock::now() - age);
        return path;
    };
    const fs::path local = leave("a", here, 0h);
    const fs::path foreign = leave("b", "m00000000", 24h);
    const fs::path forgotten = leave("c", "m00000000", 200h);

    // In a shared folder, 24 hours are too few to give up another machine's file, and 200 are
    // enough.
    Scratch::RemoveLeftovers(home.Folder(), Scratch::Folder::Shared);
    EXPECT_FALSE(fs::exists(local));
    EXPECT_TRUE(fs::exists(foreign));
    EXPECT_FALSE(fs::exists(forgotten));
    Scratch::RemoveLeftovers(home.Folder(), Scratch::Folder::Own);
    EXPECT_FALSE(fs::exists(foreign));
    EXPECT_TRUE(fs::exists(living));
}

}  // namespace
}  // namespace scripts
