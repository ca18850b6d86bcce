/*
 * Follows one home through the states of its folder, on a real file system: present, out of reach
 * together with its project, and deleted.
 */
#include "scripts/member_homes.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "storage/test_database.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;

TEST(MemberHomesTest, AHomeGoesAfterItsFolder) {
    const storage::TestDatabase home(storage::TestDatabase::Kind::Sqlite);
    const fs::path server = fs::canonical(home.Folder());
    const MemberHomes homes(server);
    const fs::path chat = server / "space/p/chats/ann";
    fs::create_directories(chat);
    fs::create_directories(server / "scratch/one");
    homes.Note("one", chat);
    // Noting the same home twice must do no harm.
    homes.Note("one", chat);
    const auto is_left = [&] {
        homes.RemoveLeft();
        return fs::exists(server / "scratch/one");
    };
    EXPECT_TRUE(is_left());
    // Moving the whole project away makes the folder vanish too, yet the home must stay.
    fs::rename(server / "space/p", server / "elsewhere");
    EXPECT_TRUE(is_left()) << "a disk that is away";
    fs::rename(server / "elsewhere", server / "space/p");
    // Now the project exists without the folder, so both home and link must go.
    fs::remove(chat);
    EXPECT_FALSE(is_left());
    EXPECT_TRUE(fs::is_empty(server / "scratch/@homes"));
}

}  // namespace
}  // namespace scripts
