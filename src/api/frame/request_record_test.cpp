/*
 * Runs ReadRecord and CheckLengths on small records, without a server. Read builds a Call by hand
 * and turns the outcome into one text, either the members joined by "|" or the refusal, so that a
 * table can hold both. The lengths are tested apart from that, on a record that reaches each way
 * in which CheckLengths walks through members.
 */
#include "api/frame/request_record.h"

#include <gtest/gtest.h>

#include "api/frame/routes.h"
#include "config/catalogues.h"

namespace api {
namespace {

struct Task {
    std::string id;
    std::string name;
    // Not 0, so that a case can tell a member that was left alone from one that was read as zero.
    std::int64_t limit = 7;
    bool enabled = false;
    // No ReadText takes a list, so forms and queries skip this member; only JSON fills it.
    std::vector<std::string> tags;
};
BOOST_DESCRIBE_STRUCT(Task, (), (id, name, limit, enabled, tags))

// What a handler would get, or the text with which the caller is refused.
std::string Read(const char* method, Body body, const char* type, const char* query, const char* sent) {
    // The caller keeps just a pointer to the catalogues; being static, they outlive each call and
    // are built once for all cases.
    static const config::Catalogues catalogues;
    Route route;
    route.method = method;
    route.body = body;
    // Each case has the path parameter "id" with the value "a1", so every record that is read
    // begins with "a1", even when the body sends another id.
    route.parameters = {"id"};
    http::Request request;
    request.query = http::Parameters::Parse(query);
    // Written in lower case while ReadBody asks for "Content-Type", so the form cases also need a
    // lookup that ignores case.
    request.headers.Add("content-type", type);
    request.body = sent;
    // The call refers to the route but holds its own copy of the request, so the request has to be
    // complete by now.
    Call call{route, {"a1"}, request, Reply(http::Answer(nullptr), {}, "", false), Caller()};
    call.caller.catalogues = &catalogues;
    try {
        const Task task = ReadRecord<Task>(call);
        std::string text =
            task.id + "|" + task.name + "|" + std::to_string(task.limit) + (task.enabled ? "|on" : "|off");
        for (const std::string& tag : task.tags) text += "|" + tag;
        return text;
    } catch (const base::Error& error) {
        EXPECT_EQ(error.Code(), "requestError.invalidParams");
        return error.what();
    }
}

TEST(RequestRecord, ReadsWhatTheRouteTakes) {
    constexpr char form[] = "application/x-www-form-urlencoded";
    constexpr char form_with_charset[] = "application/x-www-form-urlencoded; charset=UTF-8";
    // The same text can end differently by its source: "limit=many" in a form is refused, but in
    // the query of a GET it leaves the 7. The query of a POST is not read at all, so "limit=9"
    // changes nothing there.
    const struct {
        const char* method;
        Body body;
        const char* type;
        const char* query;
        const char* sent;
        std::string expected;  // a refusal may go on after it
    } cases[] = {
        {"POST", Body::Json, "", "", R"({"NAME":"x","limit":5,"enabled":true,"tags":["t"],"id":"other"})",
         "a1|x|5|on|t"},
        {"POST", Body::Json, "", "limit=9", "{}", "a1||7|off"},
        {"POST", Body::Json, "", "", "", "Invalid parameters: "},
        {"POST", Body::Json, "", "", R"({"limit":"x"})", "Invalid parameters: limit: "},
        {"POST", Body::JsonWithCause, "", "", "{", "Invalid parameters:"},
        {"POST", Body::FormOrJson, "", "", "", "a1||7|off"},
        {"POST", Body::FormOrJson, "", "", "[]", "JSON parsing failed, error reason："},
        {"POST", Body::FormOrJson, form, "", "name=a+b&limit=5&enabled=true", "a1|a b|5|on"},
        {"POST", Body::FormOrJson, form, "", "limit=many", "Form parsing failed, error reason：limit"},
        {"POST", Body::FormOrJson, form_with_charset, "", R"({"name":"x"})", "a1|x|7|off"},
        {"GET", Body::Json, "", "name=x&limit=many&enabled=1", "", "a1|x|7|on"},
    };
    for (const auto& [method, body, type, query, sent, expected] : cases) {
        const std::string read = Read(method, body, type, query, sent);
        // A record is compared whole. A refusal is cut to the expected length first, since the
        // parser's own message may follow. A refusal where a record was expected still fails,
        // because it lacks the "a1".
        EXPECT_EQ(read.starts_with("a1") ? read : read.substr(0, expected.size()), expected) << read;
    }
}

// The title is held to the limit for names, the content to none, each entry of keyList to the
// limit for paths, and each task is checked as a record of its own.
struct Chosen {
    std::string title;
    std::string content;
    std::string keyword;
    std::vector<std::string> keyList;
    std::vector<Task> tasks;

    // Without this, "keyword" would count as a search word and the 100,000 bytes below would be
    // refused.
    static constexpr TextMember kTexts[] = {{"keyword", TextKind::Any}};
};
BOOST_DESCRIBE_STRUCT(Chosen, (), (title, content, keyword, keyList, tasks))

TEST(RequestRecord, RefusesLongNamesAndPaths) {
    // The name and the path are exactly as long as allowed, 4096 being PATH_MAX on Linux, so one
    // more "a" is the shortest text to be refused.
    const std::string name(1000, 'a');
    const std::string path(4096, 'a');
    const std::string text(100'000, 'a');
    const std::pair<Chosen, std::string> cases[] = {
        {{.title = name, .content = text, .keyword = text, .keyList = {path, path}}, ""},
        {{.title = name + "a"}, "\"title\" is too long: at most 1000 bytes"},
        {{.keyList = {"a", path + "a"}}, "\"keyList\" is too long: at most 4096 bytes"},
        {{.tasks = {{.name = name}, {.name = name + "a"}}}, "\"name\" is too long: at most 1000 bytes"},
    };
    for (const auto& [chosen, expected] : cases) {
        // Stays empty when nothing is thrown, which is what the first case expects.
        std::string refusal;
        try {
            CheckLengths(chosen);
        } catch (const base::Error& error) {
            refusal = error.what();
        }
        EXPECT_EQ(refusal, expected);
    }
}

}  // namespace
}  // namespace api
