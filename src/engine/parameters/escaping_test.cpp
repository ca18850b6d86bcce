#include "engine/parameters/escaping.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace engine {
namespace {

// Every expression has the same value.
std::string Filled(std::string_view text, const std::string& value, std::string_view escaping) {
    try {
        return FillText(workflows::ParseTemplate(text), std::vector<std::string>(3, value), escaping);
    } catch (const base::Error&) {
        return "refused";
    }
}

TEST(Escaping, AValueStaysInItsPartOfAnAddress) {
    const struct {
        std::string_view text;
        std::string value;
        std::string_view url;
    } cases[] = {
        {"http://h/e?q={{v}}&k=1", "a&admin=1#x", "http://h/e?q=a%26admin%3D1%23x&k=1"},
        {"http://h/e?q={{v}}", "../1+1 ä'", "http://h/e?q=..%2F1%2B1%20%C3%A4%27"},
        {"http://h/e?{{v}}", "a=1&b=%20#x", "http://h/e?a=1&b=%20%23x"},
        {"http://h/e?{{v}}=1", "a=1&b", "http://h/e?a%3D1%26b=1"},
        {"http://h/e?next=/?{{v}}", "a&b", "http://h/e?next=/?a%26b"},
        {"http://h/{{v}}/e", "a/b c?d#e", "http://h/a/b%20c%3Fd%23e/e"},
        {"http://h/{{v}}", "%2e%2e/..\\a..b/...", "http://h/%252e%252e/..%5Ca..b/..."},
        {"http://h/a/../{{v}}/../c", "b", "http://h/a/../b/../c"},
        {"http://h/a/{{v}}", "..", "refused"},
        {"http://h/a/x{{v}}?q", "/../b", "refused"},
        {"http://h/a/{{v}}{{v}}/b", ".", "refused"},
        {"http://h/a/{{v}}?q", std::string(".\0.", 3), "refused"},
        {"http://h{{v}}", "/a/b?c", "http://h/a/b%3Fc"},
        {"http://h{{v}}", "/..", "refused"},
        {"http://h{{v}}", "@other", "http://h%40other"},
        {"http://{{v}}.h/", "other/#", "http://other%2F%23.h/"},
        {"http://me:{{v}}@h/", "p@ss/", "http://me:p%40ss%2F@h/"},
        {"http://{{v}}/e", "h:81/v1", "http://h:81/v1/e"},
        {"{{v}}/e", "http://h/it's/..", "http://h/it's/../e"},
    };
    for (const auto& [text, value, url] : cases) EXPECT_EQ(Filled(text, value, "url"), url) << text << " " << value;
}

TEST(Escaping, BackslashesAreOnlyForReadersThatRemoveThem) {
    const struct {
        std::string_view escaping;
        std::string_view text;
        std::string_view filled;
    } cases[] = {
        {"", "a={{v}}", R"(a=O\'B\"\\)"},
        {"none", "[{{v}}]", R"([O'B"\])"},
        {"json", "a={{v}}", R"(a=O'B"\)"},
        {"json", R"("{{v}}","b")", R"("O'B"\","b")"},
        {"json", R"({"a":"{{v}}"})", R"({"a":"O'B\"\\"})"},
        {"json", R"("{{v}}")", R"("O'B\"\\")"},
        {"json", R"({"a":1} {"b":"{{v}}"})", R"({"a":1} {"b":"O'B\"\\"})"},
    };
    for (const auto& [escaping, text, filled] : cases) EXPECT_EQ(Filled(text, R"(O'B"\)", escaping), filled) << text;
}

TEST(Escaping, WithoutAValueJsonStaysJson) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"a": {{v}}, "b": {{v}} })", R"({"a": null, "b": null })"},
        {R"([{{v}}, {"a": "{{v}}"}, {{v}}])", R"([null, {"a": ""}, null])"},
        {R"({"a": [ {{v}} ]})", R"({"a": [  ]})"},
        {R"({"a": 1{{v}}})", R"({"a": 1})"},
        {"a: {{v}}, b", "a: , b"},
    };
    for (const std::string_view escaping : {"", "json"})
        for (const auto& [text, filled] : cases) EXPECT_EQ(Filled(text, "", escaping), filled) << text;
}

}  // namespace
}  // namespace engine
