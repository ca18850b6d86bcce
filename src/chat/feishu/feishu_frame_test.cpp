/*
 * Checks the frame's wire format against fixed bytes, then with a round trip, unknown fields and
 * damaged input.
 */
#include "chat/feishu/feishu_frame.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace chat {
namespace {

using namespace std::string_literals;

// 08 07 is seqId 7, and 8e 87 80 10 is 14 + (7 << 7) + (16 << 21) = 33555342. The suffix s keeps
// the zero bytes, at the first of which a plain literal would end.
const std::string kPing = "\x08\x07\x10\x00\x18\x8e\x87\x80\x10\x20\x00\x2a\x0c\x0a\x04type\x12\x04ping"s;

TEST(FeishuFrame, IsWhatFeishuWrites) {
    const FeishuFrame ping{.seqId = 7, .service = 33555342, .headers = {{"type", "ping"}}};
    EXPECT_EQ(ping.Bytes(), kPing);
    const FeishuFrame read = FeishuFrame::Parse(kPing);
    EXPECT_EQ(read.seqId, 7U);
    EXPECT_EQ(read.service, 33555342);
    EXPECT_EQ(read.Header("type"), "ping");
    EXPECT_EQ(read.Header("sum"), "");
}

TEST(FeishuFrame, ComesBackWhole) {
    // UINT64_MAX and -1 need the full ten bytes of a number, and 70'000 needs three bytes of
    // length.
    const FeishuFrame frame{.seqId = UINT64_MAX,
                            .logId = 300,
                            .service = -1,
                            .method = FeishuFrame::kData,
                            .headers = {{"a", ""}, {"", "b"}, {"a", "second"}},
                            .payloadEncoding = "none",
                            .payloadType = "json",
                            .payload = std::string(70'000, '\0'),
                            .logIdNew = "x"};
    const FeishuFrame read = FeishuFrame::Parse(frame.Bytes());
    EXPECT_EQ(read.Bytes(), frame.Bytes());
    EXPECT_EQ(read.service, -1);
    EXPECT_EQ(read.headers, frame.headers);
    EXPECT_EQ(read.payload, frame.payload);
}

TEST(FeishuFrame, SkipsWhatLaterVersionsAdd) {
    // Fields 10 to 13, one for each way of writing that TakeField accepts.
    const std::string more = "\x52\x02hi\x5d\x01\x02\x03\x04\x61\x01\x02\x03\x04\x05\x06\x07\x08\x68\x01"s;
    EXPECT_EQ(FeishuFrame::Parse(more + kPing).Bytes(), kPing);
}

TEST(FeishuFrame, RefusesBrokenBytes) {
    // Every beginning that ends within a field, too.
    const std::size_t header = kPing.size() - 14;
    // The header field begins at byte 11. A cut there, or where an earlier field ends, would leave
    // a shorter but valid message.
    for (std::size_t size = header + 1; size < kPing.size(); ++size)
        EXPECT_THROW(FeishuFrame::Parse(kPing.substr(0, size)), base::Error) << size;
    std::string many;
    // Empty headers of two bytes each, more of them than kMaxHeaders allows.
    for (int i = 0; i < 1000; ++i) many += "\x2a\x00"s;
    for (const std::string& broken :
         {"\x42\xff\xff\xff\xff\xff\xff\xff\xff\xff\x01payload"s,        // longer than there are bytes
          "\x08\xff\xff\xff\xff\xff\xff\xff\xff\xff\xff\x01"s, "\x2b"s,  // an endless number, a group
          "\x2a\x03\x0a\x09k"s, many})
        EXPECT_THROW(FeishuFrame::Parse(broken), base::Error);
}

}  // namespace
}  // namespace chat
