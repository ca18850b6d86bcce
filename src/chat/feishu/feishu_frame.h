#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace chat {

// What goes over Feishu's event connection, in either direction: a protobuf message.
struct FeishuFrame {
    enum Method : std::int32_t { kControl = 0, kData = 1 };

    std::uint64_t seqId = 0;
    std::uint64_t logId = 0;
    std::int32_t service = 0;
    std::int32_t method = kControl;
    std::vector<std::pair<std::string, std::string>> headers;
    std::string payloadEncoding;
    std::string payloadType;
    std::string payload;
    std::string logIdNew;

    // Throws Error for anything that is no such message.
    static FeishuFrame Parse(std::string_view bytes);
    std::string Bytes() const;

    std::string_view Header(std::string_view name) const;  // "" when there is none
};

}  // namespace chat
