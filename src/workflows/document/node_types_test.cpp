/*
 * Tests how node descriptions are read: a NodeTypes is built from embedded files, either the
 * server's own or a few written inline, and the tests look at what Find, Traits and All give back.
 * Refusals go through Failure, which turns the constructor's exception into text, so an empty
 * string means that the descriptions were accepted.
 */
#include "workflows/document/node_types.h"

#include <gtest/gtest.h>

namespace workflows {
namespace {

// Catches std::logic_error and what derives from it, such as std::invalid_argument. An exception
// of another type passes through and fails the test that called this.
std::string Failure(std::span<const base::EmbeddedFile> files) {
    try {
        const NodeTypes types(files);
        return {};
    } catch (const std::logic_error& error) {
        return error.what();
    }
}

// Comparing with "" instead of just expecting no exception makes a failing run print the message.
TEST(NodeTypes, ReadsAllDescriptionsOfThisServer) { EXPECT_EQ(Failure(NodeTypeFiles()), ""); }

TEST(NodeTypes, HostedServiceRefusesCodeLoopsAndPages) {
    const NodeTypes types(NodeTypeFiles());
    for (const char* key : {"condition", "for-loop", "end-for-loop", "break", "php-script", "script-task",
                            "html-extract", "lua-function", "shell-script", "python-script", "javascript-script",
                            "weixin-kefu-trigger", "weixin-official-account-trigger"})
        EXPECT_FALSE(types.Find(key)->hosted) << key;
    for (const char* key : {"IF", "api-request"}) EXPECT_TRUE(types.Find(key)->hosted) << key;
}

TEST(NodeTypes, ASettingsKindDecidesWhatIsSecret) {
    const NodeTypes types(NodeTypeFiles());
    // The same name can be secret in one kind and plain in another: "password" is plain in
    // "api-request" but secret in "a custom node", which stands for a kind without a description.
    const struct {
        const char* kind;
        const char* setting;
        bool isSecret;
    } cases[] = {
        {"sync-api", "header_token", true},      {"sync-api", "header_user", false},
        {"mcp-trigger", "token", true},          {"api-request", "password", false},
        {"a custom node", "token", true},        {"a custom node", "password", true},
        {"a custom node", "header_token", true}, {"a custom node", "name", false},
    };
    for (const auto& [kind, setting, is_secret] : cases)
        EXPECT_EQ(types.Traits(kind).IsSecret(setting), is_secret) << kind << ": " << setting;
}

TEST(NodeTypes, ANodeReplacesSingleMembersOfASharedSetting) {
    // The shared settings come last in the list, so this also holds that a node may use a setting
    // from a file that is read after its own.
    const base::EmbeddedFile files[] = {
        {"a.json", R"({"key":"a","settings":[{"use":"limit","initial":10,"required":false}]})"},
        {"b.json", R"({"key":"b","settings":[{"use":"limit"}]})"},
        {"z/shared_settings.json", R"({"limit":{"key":"timeout","initial":60,"required":true,"title":{"en":"T"}}})"}};
    const NodeTypes types(files);
    // Three files give two kinds: the file of shared settings is not a kind itself.
    ASSERT_EQ(types.All().size(), 2u);
    const NodeSetting& changed = types.Find("a")->settings.at(0);
    EXPECT_EQ(changed.key, "timeout");
    EXPECT_EQ(changed.title.at("en"), "T");
    // Node "a" changes 60 to 10 and true to false, while the key and the title above still come
    // from the shared setting.
    EXPECT_EQ(changed.initial, 10);
    EXPECT_FALSE(changed.required);
    // Node "b" still sees 60, so the change made for "a" has not reached the shared setting.
    EXPECT_EQ(types.Find("b")->settings.at(0).initial, 60);
}

TEST(NodeTypes, RefusesWhatWouldSilentlyDoNothing) {
    // Each pair is the text of b.json and a part of the expected message, "" if it must be
    // accepted. The first case shows that a plain b.json loads beside a.json, so the later
    // refusals come from what they add or lack. For broken JSON just the path is expected, not the
    // parser's wording.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"key":"b"})", ""},
        {"{", "b.json"},
        {"[]", "b.json"},
        {R"({"group":"flow"})", "no key"},
        {R"({"key":"a"})", "the key \"a\" is taken"},
        {R"({"key":"b","branch":true})", "unknown member \"branch\""},
        {R"({"key":"b","settings":[{"key":"x","titel":{}}]})", "unknown member \"titel\""},
        {R"({"key":"b","effect":"some"})", "unknown effect \"some\""},
        {R"({"key":"b","settings":[{"key":"x","calls":"some"}]})", "unknown calls \"some\""},
        {R"({"key":"b","settings":[{"use":"some"}]})", "unknown shared setting \"some\""},
    };
    for (const auto& [text, problem] : cases) {
        const base::EmbeddedFile files[] = {{"a.json", R"({"key":"a"})"}, {"b.json", text}};
        const std::string failure = Failure(files);
        if (*problem) EXPECT_NE(failure.find(problem), std::string::npos) << text << ": " << failure;
        else EXPECT_EQ(failure, "");
    }
}

}  // namespace
}  // namespace workflows
