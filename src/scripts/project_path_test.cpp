/*
 * Checks that the spellings of a path in a project lead to one whole path, and where the paths of
 * other projects and places lead.
 */
#include "scripts/project_path.h"

#include <gtest/gtest.h>

namespace scripts {
namespace {

TEST(ProjectPath, MeansTheSameHoweverItIsWritten) {
    constexpr const char* kFolder = "/srv/quenrift/space/p";
    // "space/p/../q/a.txt" is normalized to "space/q/a.txt" before it is compared with "space/p",
    // so it counts as a plain relative path below the project's folder.
    const std::pair<const char*, const char*> cases[] = {
        {"reports/a.txt", "/srv/quenrift/space/p/reports/a.txt"},
        {"./reports//a.txt", "/srv/quenrift/space/p/reports/a.txt"},
        {"space/p/reports/a.txt", "/srv/quenrift/space/p/reports/a.txt"},
        {"./space/p//reports/a.txt", "/srv/quenrift/space/p/reports/a.txt"},
        {"/srv/quenrift/space/p/reports/a.txt", "/srv/quenrift/space/p/reports/a.txt"},
        {"/etc//hosts", "/etc/hosts"},
        {"space/q/a.txt", "/srv/quenrift/space/p/space/q/a.txt"},
        {"space/p/../q/a.txt", "/srv/quenrift/space/p/space/q/a.txt"},
        {"../q/a.txt", "/srv/quenrift/space/q/a.txt"},
    };
    for (const auto& [path, whole] : cases) EXPECT_EQ(ProjectPath(kFolder, path), whole) << path;
    EXPECT_EQ(ProjectPath(kFolder, "a.txt", "/srv/shop"), "/srv/shop/a.txt");
    // The project's prefix outweighs `start`.
    EXPECT_EQ(ProjectPath(kFolder, "space/p/a.txt", "/srv/shop"), "/srv/quenrift/space/p/a.txt");
}

}  // namespace
}  // namespace scripts
