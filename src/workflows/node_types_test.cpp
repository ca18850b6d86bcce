/*
 * Tests the reading of node descriptions, from the server's own files and from short texts written
 * inline. Failure turns the constructor's exception into a string, "" if there was none, which
 * lets a table of cases cover accepted and refused texts alike.
 */
#include "workflows/node_types.h"

#include <gtest/gtest.h>

namespace workflows {
namespace {

// The constructor wraps what goes wrong in a file into a std::logic_error, so this one catch is
// enough for broken JSON and unknown members alike.
std::string Failure(std::span<const base::EmbeddedFile> files) {
    try {
        const NodeTypes types(files);
        return {};
    } catch (const std::logic_error& error) {
        return error.what();
    }
}

TEST(NodeTypes, ReadsAllDescriptionsOfThisServer) { EXPECT_EQ(Failure(NodeTypeFiles()), ""); }

TEST(NodeTypes, HostedServiceRefusesCodeLoopsAndPages) {
    const NodeTypes types(NodeTypeFiles());
    // The result of Find is used without a test for null, so the keys here have to exist among the
    // server's descriptions.
    for (const char* key : {"condition", "for-loop", "end-for-loop", "break", "php-script", "script-task",
                            "html-extract", "lua-function", "shell-script", "python-script", "javascript-script"})
        EXPECT_FALSE(types.Find(key)->hosted) << key;
    for (const char* key : {"IF", "api-request"}) EXPECT_TRUE(types.Find(key)->hosted) << key;
}

TEST(NodeTypes, RefusesWhatWouldSilentlyDoNothing) {
    // The second text is a part of the expected message, "" if the file must be accepted. Broken
    // JSON is recognised by the path alone, so the parser's wording may change.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"key":"b"})", ""},
        {"{", "b.json"},
        {"[]", "b.json"},
        {R"({"group":"flow"})", "no key"},
        {R"({"key":"a"})", "the key \"a\" is taken"},
        {R"({"key":"b","branch":true})", "unknown member \"branch\""},
        {R"({"key":"b","settings":[{"key":"x","titel":{}}]})", "unknown member \"titel\""},
        {R"({"key":"b","effect":"some"})", "unknown effect \"some\""},
    };
    for (const auto& [text, problem] : cases) {
        // a.json comes first and takes the key "a", which lets a case show that b.json can't have
        // it again.
        const base::EmbeddedFile files[] = {{"a.json", R"({"key":"a"})"}, {"b.json", text}};
        const std::string failure = Failure(files);
        if (*problem) EXPECT_NE(failure.find(problem), std::string::npos) << text << ": " << failure;
        else EXPECT_EQ(failure, "");
    }
}

}  // namespace
}  // namespace workflows
