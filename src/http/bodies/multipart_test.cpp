/*
 * Checks that the multipart reader gives contents back byte for byte and throws for bodies that
 * aren't complete forms. Form builds the request, with a quoted boundary unless a test gives its
 * own type.
 */
#include "http/bodies/multipart.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace http {
namespace {

Request Form(std::string body, std::string type = "multipart/form-data; boundary=\"x-1\"") {
    Request request{.body = std::move(body)};
    request.headers.Add("Content-Type", std::move(type));
    return request;
}

TEST(Multipart, GivesFieldsAndFilesAsTheyWereSent) {
    // The file's content holds an empty line and "--x-", which is the boundary cut short by one
    // character, so neither may end the part.
    const Request request = Form(
        "--x-1\r\nContent-Disposition: form-data; name=\"mode\"\r\n\r\noverwrite\r\n"
        "--x-1\r\ncontent-disposition: form-data; name=file; filename=\"C:\\a \\\"b\\\"; c.csv\"\r\n"
        "Content-Type: text/csv\r\n\r\na\r\n--x-\r\n\r\n\r\n"
        "--x-1\r\nContent-Disposition: form-data; name=\"empty\"\r\n\r\n\r\n--x-1--\r\n");
    const auto parts = ReadMultipart(request);
    ASSERT_EQ(parts.size(), 3u);
    EXPECT_EQ(FindPart(parts, "mode")->content, "overwrite");
    // The backslash of the path stays, those before quotes go, and the quoted semicolon doesn't
    // end the name.
    EXPECT_EQ(parts[1].filename, "C:\\a \"b\"; c.csv");
    EXPECT_EQ(parts[1].contentType, "text/csv");
    EXPECT_EQ(parts[1].content, "a\r\n--x-\r\n\r\n");
    EXPECT_EQ(FindPart(parts, "empty")->content, "");
    EXPECT_EQ(FindPart(parts, "other"), nullptr);
}

TEST(Multipart, RefusesWhatIsNoForm) {
    for (const char* body : {"", "--x-1", "--x-1\r\n", "--x-1\r\nA: b\r\n\r\n", "--x-1\r\nA: b\r\n\r\nc\r\n--x-1",
                             "--x-2\r\n\r\n\r\n--x-2--"})
        EXPECT_THROW(ReadMultipart(Form(body)), base::Error) << body;
    EXPECT_THROW(ReadMultipart(Form("--x-1--", "application/json")), base::Error);
    // With an empty boundary, "----" would otherwise pass as a form without parts.
    EXPECT_THROW(ReadMultipart(Form("----", "multipart/form-data; boundary=")), base::Error);
    EXPECT_TRUE(ReadMultipart(Form("--x-1--")).empty());
}

}  // namespace
}  // namespace http
