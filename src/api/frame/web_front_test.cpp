/*
 * Checks WebFront mostly through its public Answer, with four small files whose contents tell them
 * apart. Get builds a request, and Text folds status and body into one string, such as "200 page",
 * so that a table of cases can be compared in one line. Headers are checked apart from that.
 */
#include "api/frame/web_front.h"

#include <gtest/gtest.h>

#include "config/settings.h"

namespace api {
namespace {

class WebFrontTest : public testing::Test {
protected:
    http::Response Get(const char* path, http::Headers headers = {}) {
        http::Request request;
        request.method = "GET";
        request.path = path;
        request.headers = std::move(headers);
        return front_.Answer(request);
    }
    static http::Headers Header(const char* name, std::string value) {
        http::Headers headers;
        headers.Add(name, std::move(value));
        return headers;
    }
    // Status and body in one text.
    static std::string Text(const http::Response& response) {
        // A file comes in constant and the script in body. A 404, 304 or 416 has neither, which
        // leaves the status and a space.
        return std::to_string(response.status) + " " + std::string(response.constant.value_or(response.body));
    }

    // The order of these members matters: front_ is built last, keeps views of the files' bytes,
    // and refers to settings_, so a test can change the settings afterwards.
    const base::EmbeddedFile files_[4] = {
        {"index.html", "page"}, {"js/app.js", "script"}, {"js/app.js.gz", "packed"}, {"img/a.png", "0123456789"}};
    config::CmdFlag settings_;
    WebFront front_{files_, "1", settings_};
};

TEST_F(WebFrontTest, FindsFilesAndPages) {
    // Only a known extension makes an unknown path fail, in either case of letters; "/js" names a
    // folder and gets the page.
    const struct {
        const char* path;
        const char* answer;
    } cases[] = {
        {"/", "200 page"},
        {"/js/app.js", "200 script"},
        {"//js/./x/../app.js", "200 script"},
        {"/workflows/123/edit", "200 page"},
        {"/js", "200 page"},
        {"/js/missing.js", "404 "},
        {"/missing.PNG", "404 "},
        {"/../../etc/passwd", "200 page"},
        {"", "200 page"},
    };
    for (const auto& [path, answer] : cases) EXPECT_EQ(Text(Get(path)), answer) << path;
    EXPECT_FALSE(WebFront::Owns("/assets/v1.png"));
}

TEST_F(WebFrontTest, SendsThePrecompressedFile) {
    const auto packed = Get("/js/app.js", Header("Accept-Encoding", "GZIP, deflate"));
    EXPECT_EQ(Text(packed), "200 packed");
    EXPECT_EQ(packed.headers.Get("Content-Encoding"), "gzip");
    EXPECT_EQ(packed.headers.Get("Content-Type"), "text/javascript; charset=utf-8");
    EXPECT_NE(packed.headers.Get("ETag"), Get("/js/app.js").headers.Get("ETag"));
}

TEST_F(WebFrontTest, AnswersNotModified) {
    const std::string etag(Get("/").headers.Get("ETag"));
    // A SHA-1 in hex has 40 digits, and the quotes make 42.
    ASSERT_EQ(etag.size(), 42u);
    for (const std::string& header : {etag, "W/" + etag, "\"x\" , " + etag, std::string("*")})
        EXPECT_EQ(Text(Get("/", Header("If-None-Match", header))), "304 ") << header;
    EXPECT_EQ(Text(Get("/", Header("If-None-Match", "\"x\""))), "200 page");
}

TEST_F(WebFrontTest, SendsRanges) {
    // An unsatisfiable range gives 416, while one that is malformed, reversed or made of several
    // parts is ignored and gets the whole file.
    const struct {
        const char* range;
        const char* answer;
        const char* content_range;
    } cases[] = {
        {"bytes=0-3", "206 0123", "bytes 0-3/10"}, {"bytes=8-", "206 89", "bytes 8-9/10"},
        {"bytes=-4", "206 6789", "bytes 6-9/10"},  {"bytes=5-99", "206 56789", "bytes 5-9/10"},
        {"bytes=10-", "416 ", "bytes */10"},       {"bytes=99-100", "416 ", "bytes */10"},
        {"bytes=-0", "416 ", "bytes */10"},        {"bytes=3-1", "200 0123456789", ""},
        {"bytes=0-1,4-5", "200 0123456789", ""},   {"bytes=a-b", "200 0123456789", ""},
        {"pages=1-2", "200 0123456789", ""},
    };
    for (const auto& [range, answer, content_range] : cases) {
        const auto response = Get("/img/a.png", Header("Range", range));
        EXPECT_EQ(Text(response), answer) << range;
        EXPECT_EQ(response.headers.Get("Content-Range"), content_range) << range;
    }
    // The range itself is good, so it is the foreign tag in If-Range that brings the whole file.
    auto headers = Header("Range", "bytes=0-3");
    headers.Add("If-Range", "\"old\"");
    EXPECT_EQ(Text(Get("/img/a.png", headers)), "200 0123456789");
}

TEST_F(WebFrontTest, EscapesSettingsInTheScript) {
    settings_.publicHost = "http://localhost";
    settings_.runMode = "prod";
    EXPECT_EQ(Get("/config/config.js").body, "window.g = {baseURL:'http://localhost', env:'prod', enableGithub:false}");
    // The value is x'\</script> once C++ has read it; the quote, the backslash and the "<" each
    // come back escaped.
    settings_.publicHost = "x'\\</script>";
    EXPECT_EQ(Get("/config/config.js").body,
              "window.g = {baseURL:'x\\'\\\\\\x3C/script>', env:'prod', enableGithub:false}");
}

}  // namespace
}  // namespace api
