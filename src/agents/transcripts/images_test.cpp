/*
 * Checks in a temporary tree of folders which mentions of pictures a gallery announces and which
 * files ReadImage gives out. SetUp lays out a project folder, space, a second root, work, and a
 * folder outside both; Roots describes the first two. The tests then compare the announced paths,
 * the copies read at the end and the data URLs.
 */
#include "agents/transcripts/images.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/error.h"
#include "base/files/files.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kPicture = "\x89PNG\r\n\x1A\n";

class ImagesTest : public ::testing::Test {
protected:
    void SetUp() override {
        // mkdtemp writes the folder's name over the six X's, so it needs a string that it may
        // change.
        std::string name = (fs::temp_directory_path() / "images-XXXXXX").string();
        top_ = ::mkdtemp(name.data());
        for (const char* folder : {"space/out", "work", "elsewhere"}) fs::create_directories(top_ / folder);
        // shot.GIF lies in both roots, so a text that names it shows which root is searched first.
        for (const char* file : {"space/out/chart.png", "work/shot.GIF", "space/shot.GIF", "elsewhere/secret.png"})
            base::WriteFileSafely(top_ / file, kPicture, 0644);
        base::WriteFileSafely(top_ / "space/text.png", "plain", 0644);
        fs::create_symlink(top_ / "elsewhere/secret.png", top_ / "space/link.png");
    }
    void TearDown() override { fs::remove_all(top_); }

    ImageRoots Roots() const { return {.project = top_ / "space", .more = {top_ / "work"}}; }

    fs::path top_;
};

TEST_F(ImagesTest, ATextNamesThePicturesThatMayBeShown) {
    std::vector<std::string> shown;
    ImageGallery gallery(Roots(), [&](const ImageRef& image) { shown.push_back(image.path); });
    gallery.Collect("saved to " + (top_ / "space/out/chart.png").string() + ".", false);
    gallery.Collect("![chart](out/chart.png) and `shot.GIF`", true);
    const std::vector<std::string> both{"out/chart.png", top_ / "work/shot.GIF"};
    EXPECT_EQ(shown, both);
    // Each of these fails for its own reason: no image inside, a link out of the roots, "..", a
    // web address, no such file, a path outside, and a name longer than a path may be.
    gallery.Collect("text.png link.png ../elsewhere/secret.png https://a.example/out/chart.png missing.png " +
                        (top_ / "elsewhere/secret.png").string() + std::string(100'000, 'x') + ".png",
                    true);
    EXPECT_EQ(shown, both);
    const json::Array pending = gallery.TakePending();
    EXPECT_FALSE(gallery.HasPending());

    // Each copy is found by its uid, and holds what its file does in the end.
    base::WriteFileSafely(top_ / "space/out/chart.png", std::string(kPicture) + "new", 0644);
    std::map<std::string, std::string> copies;
    gallery.ReadAll([&](const std::string& copy, const std::string& src) { copies[copy] = src; });
    EXPECT_EQ(copies.size(), 2U);
    EXPECT_EQ(copies[std::string(pending.at(0).at("copy").as_string())], "data:image/png;base64,iVBORw0KGgpuZXc=");
}

TEST_F(ImagesTest, ANameMayHoldBlanks) {
    for (const char* file : {"red.png", "my red.png", "chart (1).png"})
        base::WriteFileSafely(top_ / "space" / file, kPicture, 0644);
    // Six blanks stand between "I" and "red.png" in the first text, as many as a candidate may
    // have, so it reaches back to the start and is shortened word by word until "my red.png" is a
    // file.
    const struct {
        std::string text;
        std::vector<std::string> expected;
    } cases[] = {
        {"I have saved it as my red.png for you.", {"my red.png"}},
        {"![a](my red.png), then red.png", {"my red.png", "red.png"}},
        {"See https://a.example/x and file://" + (top_ / "space/chart (1).png").string(), {"chart (1).png"}},
        {"This is your red.png", {"red.png"}},
        {"图表：red.png，已保存到out/chart.png", {"red.png", "out/chart.png"}},
        {"„my red.png“", {"my red.png"}},
        {"«red.png» file=chart (1).png", {"red.png", "chart (1).png"}},
    };
    for (const auto& [text, expected] : cases) {
        std::vector<std::string> shown;
        // A new gallery for each text, as one would announce a file only once.
        ImageGallery gallery(Roots(), [&](const ImageRef& image) { shown.push_back(image.path); });
        gallery.Collect(text, true);
        EXPECT_EQ(shown, expected) << text;
    }
}

TEST_F(ImagesTest, ABrowserGetsNoOtherFile) {
    EXPECT_EQ(ReadImage(Roots(), " out/chart.png ").src, "data:image/png;base64,iVBORw0KGgo=");
    EXPECT_EQ(ReadImage(Roots(), "file://" + (top_ / "work/shot.GIF").string()).name, "shot.GIF");
    EXPECT_EQ(ReadImage(Roots(), "space/space/out/chart.png").name, "chart.png");
    // The third path would lead back into the project, and is refused all the same for its "..".
    for (const std::string& path :
         {std::string("text.png"), std::string("link.png"), std::string("../space/out/chart.png"),
          (top_ / "elsewhere/secret.png").string(), std::string("out"), std::string()})
        EXPECT_THROW(ReadImage(Roots(), path), base::Error) << path;
}

}  // namespace
}  // namespace agents
