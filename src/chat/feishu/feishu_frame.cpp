/*
 * Turns the bytes of Feishu's event connection into a FeishuFrame and back, with a small reader
 * and writer for protobuf. Reading goes down from Parse through TakeField to TakeNumber and
 * TakeBytes, which cut what they take off the front of one shared view, so their calls must follow
 * the order on the wire. Writing appends the same format to a string.
 */
#include "chat/feishu/feishu_frame.h"

#include "base/error.h"

namespace chat {
namespace {

// Each takes a few bytes on the wire and many more in memory.
constexpr std::size_t kMaxHeaders = 100;

[[noreturn]] void ThrowBroken() { base::ThrowInvalid("this is no message of Feishu's event connection"); }

// Protobuf: a message is a list of fields, each of which says its number and how it is written.
enum Wire : std::uint64_t { kNumber = 0, kEightBytes = 1, kBytes = 2, kFourBytes = 5 };

// `bytes` points into the input and is valid no longer than that. It stays empty for a number, and
// both values do for the fixed-size kinds, which are skipped.
struct Field {
    std::uint64_t key = 0;  // the field's number and its Wire, as protobuf packs them
    std::uint64_t number = 0;
    std::string_view bytes;
};

// Key(5, kBytes) is 5 << 3 | 2 = 42, the byte 0x2a. As Parse compares the whole key, a known field
// that is written in another way is skipped like an unknown one.
constexpr std::uint64_t Key(std::uint64_t field, Wire wire) { return field << 3 | wire; }

// Seven bits a byte, the lowest first, and a set top bit means that more follow: AC 02 is 44 + (2
// << 7) = 300. If the tenth byte still has that bit, the number is refused.
std::uint64_t TakeNumber(std::string_view& rest) {
    std::uint64_t number = 0;
    for (int shift = 0; shift < 64; shift += 7) {
        if (rest.empty()) ThrowBroken();
        const auto byte = static_cast<unsigned char>(rest.front());
        rest.remove_prefix(1);
        number |= static_cast<std::uint64_t>(byte & 0x7f) << shift;
        if (byte < 0x80) return number;
    }
    ThrowBroken();
}

std::string_view TakeBytes(std::string_view& rest, std::uint64_t count) {
    if (count > rest.size()) ThrowBroken();
    const std::string_view bytes = rest.substr(0, count);
    rest.remove_prefix(count);
    return bytes;
}

Field TakeField(std::string_view& rest) {
    Field field{.key = TakeNumber(rest)};
    switch (field.key & 7) {
        case kNumber: field.number = TakeNumber(rest); break;
        case kEightBytes: TakeBytes(rest, 8); break;
        // TakeNumber shortens `rest` first. TakeBytes gets it by reference and so starts behind
        // the length.
        case kBytes: field.bytes = TakeBytes(rest, TakeNumber(rest)); break;
        case kFourBytes: TakeBytes(rest, 4); break;
        // The length of any other kind is unknown here, so there is no way to skip to the next
        // field.
        default: ThrowBroken();
    }
    return field;
}

std::pair<std::string, std::string> ParseHeader(std::string_view rest) {
    std::pair<std::string, std::string> header;
    while (!rest.empty()) {
        const Field field = TakeField(rest);
        if (field.key == Key(1, kBytes)) header.first = field.bytes;
        if (field.key == Key(2, kBytes)) header.second = field.bytes;
    }
    return header;
}

// The reverse of TakeNumber: 300 gives AC, then 300 >> 7 = 2 gives 02. A 0 still takes one byte.
void AddNumber(std::string& bytes, std::uint64_t number) {
    for (; number >= 0x80; number >>= 7) bytes += static_cast<char>(number | 0x80);
    bytes += static_cast<char>(number);
}
void AddField(std::string& bytes, std::uint64_t field, std::uint64_t number) {
    AddNumber(bytes, Key(field, kNumber));
    AddNumber(bytes, number);
}
void AddField(std::string& bytes, std::uint64_t field, std::string_view text) {
    AddNumber(bytes, Key(field, kBytes));
    AddNumber(bytes, text.size());
    bytes += text;
}

}  // namespace

FeishuFrame FeishuFrame::Parse(std::string_view bytes) {
    FeishuFrame frame;
    while (!bytes.empty()) {
        const Field field = TakeField(bytes);
        switch (field.key) {
            case Key(1, kNumber): frame.seqId = field.number; break;
            case Key(2, kNumber): frame.logId = field.number; break;
            // Keeps the low 32 bits, which brings -1 back from the ten bytes that Bytes writes for
            // it.
            case Key(3, kNumber): frame.service = static_cast<std::int32_t>(field.number); break;
            case Key(4, kNumber): frame.method = static_cast<std::int32_t>(field.number); break;
            case Key(5, kBytes):
                if (frame.headers.size() == kMaxHeaders) ThrowBroken();
                frame.headers.push_back(ParseHeader(field.bytes));
                break;
            case Key(6, kBytes): frame.payloadEncoding = field.bytes; break;
            case Key(7, kBytes): frame.payloadType = field.bytes; break;
            case Key(8, kBytes): frame.payload = field.bytes; break;
            case Key(9, kBytes): frame.logIdNew = field.bytes; break;
            default: break;  // of a later version
        }
    }
    return frame;
}

// Numbers are written even when they are 0, the strings outside the headers only when filled.
// Parse leaves absent ones empty, so nothing is lost.
std::string FeishuFrame::Bytes() const {
    std::string bytes;
    AddField(bytes, 1, seqId);
    AddField(bytes, 2, logId);
    AddField(bytes, 3, static_cast<std::uint64_t>(service));
    AddField(bytes, 4, static_cast<std::uint64_t>(method));
    for (const auto& [name, value] : headers) {
        std::string header;
        AddField(header, 1, name);
        AddField(header, 2, value);
        AddField(bytes, 5, header);
    }
    if (!payloadEncoding.empty()) AddField(bytes, 6, payloadEncoding);
    if (!payloadType.empty()) AddField(bytes, 7, payloadType);
    if (!payload.empty()) AddField(bytes, 8, payload);
    if (!logIdNew.empty()) AddField(bytes, 9, logIdNew);
    return bytes;
}

// The first of several equal names wins. The view points into the frame and may dangle once a
// header is added.
std::string_view FeishuFrame::Header(std::string_view name) const {
    for (const auto& [key, value] : headers)
        if (key == name) return value;
    return {};
}

}  // namespace chat
