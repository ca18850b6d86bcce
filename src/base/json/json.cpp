/*
 * Reads and writes JSON and takes values out of it into C++ types. Text goes through Boost's
 * basic_parser, whose events Builder turns into a Value; TryParseFront runs it, Parse wants the
 * whole text to be one value and ParseFront only its beginning. Writing starts at Text or
 * ObjectText and goes down through WriteValue, WriteArray and WriteObject into one string. The
 * Read functions check the kind of a value and throw through WrongType, and RethrowAt puts a key
 * in front of such a message.
 */
#include "base/json/json.h"

#include <boost/json/basic_parser_impl.hpp>
#include <boost/json/value_stack.hpp>

#include <charconv>
#include <cmath>
#include <optional>

#include "base/json/front.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace json {
namespace {

// Deeper nesting makes the parser fail with too_deep. WriteValue calls itself for each level, so
// this also bounds the stack it takes to write a parsed value.
constexpr std::size_t kMaxDepth = 500;

// Builds the value itself, because the library's own parser rounds some fractions wrongly.
class Builder {
public:
    static constexpr std::size_t max_object_size = std::size_t(-1);
    static constexpr std::size_t max_array_size = std::size_t(-1);
    static constexpr std::size_t max_key_size = std::size_t(-1);
    static constexpr std::size_t max_string_size = std::size_t(-1);
    using Failure = boost::system::error_code;

    // value_stack must be reset before a document is built, and release may follow only once one
    // is whole.
    Builder() { stack_.reset(); }
    Value Release() { return stack_.release(); }

    bool on_document_begin(Failure&) { return true; }
    bool on_document_end(Failure&) { return true; }
    bool on_object_begin(Failure&) { return true; }
    // The stack already holds the members, so on_object_begin has nothing to do; push_object takes
    // the last `size` of them off and puts one object in their place. The events return true, as
    // false would stop the parser.
    bool on_object_end(std::size_t size, Failure&) { return stack_.push_object(size), true; }
    bool on_array_begin(Failure&) { return true; }
    bool on_array_end(std::size_t size, Failure&) { return stack_.push_array(size), true; }
    bool on_key_part(boost::json::string_view part, std::size_t, Failure&) { return stack_.push_chars(part), true; }
    bool on_key(boost::json::string_view part, std::size_t, Failure&) { return stack_.push_key(part), true; }
    bool on_string_part(boost::json::string_view part, std::size_t, Failure&) { return stack_.push_chars(part), true; }
    bool on_string(boost::json::string_view part, std::size_t, Failure&) { return stack_.push_string(part), true; }
    bool on_number_part(boost::json::string_view part, Failure&) { return number_.append(part), true; }
    bool on_int64(std::int64_t number, boost::json::string_view, Failure&) {
        // Left in place, digits gathered by on_number_part would stand before those of the next
        // number.
        number_.clear();
        return stack_.push_int64(number), true;
    }
    bool on_uint64(std::uint64_t number, boost::json::string_view, Failure&) {
        number_.clear();
        return stack_.push_uint64(number), true;
    }
    bool on_double(double number, boost::json::string_view rest, Failure&) {
        number_.append(rest);
        const char* end = number_.data() + number_.size();
        double exact = 0;
        // The digits are read again with from_chars, which rounds to the nearest double. Where it
        // can't, as with 1e400, the parser's own number stays.
        if (auto read = std::from_chars(number_.data(), end, exact); read.ec == std::errc() && read.ptr == end)
            number = exact;
        number_.clear();
        return stack_.push_double(number), true;
    }
    bool on_bool(bool value, Failure&) { return stack_.push_bool(value), true; }
    bool on_null(Failure&) { return stack_.push_null(), true; }
    bool on_comment_part(boost::json::string_view, Failure&) { return true; }
    bool on_comment(boost::json::string_view, Failure&) { return true; }

private:
    boost::json::value_stack stack_;
    std::string number_;
};

void WriteNumber(std::string& out, double number) {
    if (!std::isfinite(number)) {
        out += "null";
        return;
    }
    // Also true of -0.0, which is written without its sign.
    if (number == 0) {
        out += '0';
        return;
    }
    // The shortest digits that read back the same, laid out as JavaScript does it.
    char buffer[40];
    // 1500 gives 1.5e+03. At most 24 characters come out, so the result needs no check.
    const auto end = std::to_chars(buffer, buffer + sizeof buffer, number, std::chars_format::scientific).ptr;
    std::string_view text(buffer, end - buffer);
    if (text.front() == '-') {
        out += '-';
        text.remove_prefix(1);
    }
    const auto mark = text.find('e');
    int exponent = 0;
    std::string_view power = text.substr(mark + 1);
    // from_chars takes a minus but no plus.
    if (power.front() == '+') power.remove_prefix(1);
    std::from_chars(power.data(), power.data() + power.size(), exponent);
    std::string digits(1, text.front());
    // Without a point `mark` is 1; with one, the digits behind it run from 2 to `mark`: 1.25e+01
    // has `mark` 4 and gives 125.
    if (mark > 2) digits += text.substr(2, mark - 2);
    const int count = static_cast<int>(digits.size());
    // 1.5e+21 and 1e-7 keep an exponent; 1.5e-04 becomes 0.00015 with 3 zeros put in, 1.5e+03
    // becomes 1500 with 2 zeros added, and 1.25e+01 becomes 12.5.
    if (exponent >= 21 || exponent < -6) {
        out += digits[0];
        if (count > 1) out.append(1, '.').append(digits, 1);
        out.append(1, 'e').append(exponent < 0 ? "-" : "+").append(std::to_string(std::abs(exponent)));
    } else if (exponent < 0) {
        out.append("0.").append(-exponent - 1, '0').append(digits);
    } else if (count <= exponent + 1) {
        out.append(digits).append(exponent + 1 - count, '0');
    } else {
        out.append(digits, 0, exponent + 1).append(1, '.').append(digits, exponent + 1);
    }
}

// Copies the text in runs: `plain` is where the part not yet written begins, and `replace` writes
// it up to `at`, then the escape. With a, line feed, b the first run is a, `plain` moves to 2, and
// the last line adds b and the quote.
void WriteString(std::string& out, std::string_view text, Escape escape) {
    constexpr std::string_view hex = "0123456789abcdef";
    out += '"';
    std::size_t plain = 0;
    const auto replace = [&](std::size_t at, std::size_t length, std::string_view with) {
        out.append(text, plain, at - plain).append(with);
        plain = at + length;
    };
    for (std::size_t at = 0; at < text.size();) {
        const unsigned char c = text[at];
        if (c >= 0x80) {
            const std::size_t length = base::SequenceLength(text.substr(at));
            if (length == 0) replace(at, 1, base::kReplacement);
            at += length ? length : 1;
            continue;
        }
        if (c == '"') replace(at, 1, "\\\"");
        else if (c == '\\') replace(at, 1, "\\\\");
        else if (c == '\n') replace(at, 1, "\\n");
        else if (c == '\r') replace(at, 1, "\\r");
        else if (c == '\t') replace(at, 1, "\\t");
        else if (c < 0x20 || (escape == Escape::Html && (c == '<' || c == '>' || c == '&'))) {
            const char code[] = {'\\', 'u', '0', '0', hex[c >> 4], hex[c & 15]};
            replace(at, 1, {code, sizeof code});
        }
        ++at;
    }
    out.append(text, plain).append(1, '"');
}

void WriteValue(std::string& out, const Value& value, Escape escape);

void WriteArray(std::string& out, const Array& array, Escape escape) {
    char before = '[';
    for (const Value& item : array) {
        out += before;
        WriteValue(out, item, escape);
        before = ',';
    }
    out += before == '[' ? "[]" : "]";
}

void WriteObject(std::string& out, const Object& object, Escape escape) {
    char before = '{';
    for (const auto& [key, item] : object) {
        out += before;
        WriteString(out, key, escape);
        out += ':';
        WriteValue(out, item, escape);
        before = ',';
    }
    out += before == '{' ? "{}" : "}";
}

void WriteValue(std::string& out, const Value& value, Escape escape) {
    switch (value.kind()) {
        case boost::json::kind::null: out += "null"; break;
        case boost::json::kind::bool_: out += value.get_bool() ? "true" : "false"; break;
        case boost::json::kind::int64: out += std::to_string(value.get_int64()); break;
        case boost::json::kind::uint64: out += std::to_string(value.get_uint64()); break;
        case boost::json::kind::double_: WriteNumber(out, value.get_double()); break;
        case boost::json::kind::string: WriteString(out, value.get_string(), escape); break;
        case boost::json::kind::array: WriteArray(out, value.get_array(), escape); break;
        case boost::json::kind::object: WriteObject(out, value.get_object(), escape); break;
    }
}

std::string_view KindName(const Value& value) {
    switch (value.kind()) {
        case boost::json::kind::null: return "null";
        case boost::json::kind::bool_: return "a boolean";
        case boost::json::kind::string: return "a text";
        case boost::json::kind::array: return "a list";
        case boost::json::kind::object: return "an object";
        default: return "a number";
    }
}

template <class Integer>
void ReadInteger(const Value& value, Integer& target) {
    // null leaves the target as it was, so that a default set before stays; the same holds for
    // each Read below.
    if (value.is_null()) return;
    // 5.0 is refused too, since it is parsed as a double, and 3000000000 fits std::int64_t but not
    // an int of 32 bits.
    if (!value.is_int64() || !std::in_range<Integer>(value.get_int64())) WrongType("a whole number", value);
    target = static_cast<Integer>(value.get_int64());
}

// Its length is how far the parser has come, also after a failure.
Front TryParseFront(std::string_view text, boost::system::error_code& failure) {
    boost::json::parse_options options;
    options.max_depth = kMaxDepth;
    boost::json::basic_parser<Builder> parser(options);
    const std::size_t used = parser.write_some(false, text.data(), text.size(), failure);
    // Release needs a whole document, so one that isn't done has to become a failure first.
    if (!failure && !parser.done()) failure = boost::json::error::incomplete;
    return {failure ? Value() : parser.handler().Release(), used};
}

Value TryParse(std::string_view text, boost::system::error_code& failure) {
    Front front = TryParseFront(text, failure);
    if (!failure && front.length != text.size()) failure = boost::json::error::extra_data;
    return failure ? Value() : std::move(front.value);
}

// The number of an escape such as \ud83d, if it is half of a character.
std::optional<unsigned> SurrogateAt(std::string_view text, std::size_t at) {
    constexpr std::size_t kEscape = 6;
    // The length is checked first, as substr throws when `at` is past the end.
    if (at + kEscape > text.size() || !text.substr(at).starts_with("\\u")) return std::nullopt;
    unsigned number = 0;
    const char* const end = text.data() + at + kEscape;
    const bool is_number = std::from_chars(text.data() + at + 2, end, number, 16).ptr == end;
    return is_number && number >= 0xD800 && number <= 0xDFFF ? std::optional(number) : std::nullopt;
}

// Replaces the halves that stand alone.
std::string WithoutLoneSurrogates(std::string text) {
    constexpr unsigned kFirstLow = 0xDC00;
    for (std::size_t at = text.find('\\'); at < text.size(); at = text.find('\\', at)) {
        const auto first = SurrogateAt(text, at);
        const auto second = first ? SurrogateAt(text, at + 6) : std::nullopt;
        const bool is_pair = second && *first < kFirstLow && *second >= kFirstLow;
        if (first && !is_pair) text.replace(at, 6, "\\ufffd");
        at += is_pair ? 12 : 2;
    }
    return text;
}

}  // namespace

Value Parse(std::string_view text) {
    if (constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF"; text.starts_with(kByteOrderMark))
        text.remove_prefix(kByteOrderMark.size());  // programs on Windows write it
    boost::system::error_code failure;
    Value value = TryParse(text, failure);
    if (!failure) return value;
    // JavaScript and Python write half a character when a text was cut within an emoji.
    if (const std::string repaired = WithoutLoneSurrogates(std::string(text)); repaired != text) {
        boost::system::error_code still;
        value = TryParse(repaired, still);
        if (!still) return value;
    }
    // The message is that of the text as given, not of the repaired one.
    throw base::Error(base::codes::kInvalidParams, failure.message());
}

// The first character is checked because the parser would also take a bare number or string. Of
// {"a":1} with two spaces behind it the parser takes 9 bytes; the search back from there for the
// closing bracket makes that 7.
std::optional<Front> ParseFront(std::string_view text, std::size_t* too_deep) {
    if (too_deep) *too_deep = 0;
    if (!text.starts_with('{') && !text.starts_with('[')) return std::nullopt;
    boost::system::error_code failure;
    Front front = TryParseFront(text, failure);
    if (too_deep && failure == boost::json::error::too_deep) *too_deep = front.length;
    if (failure) return std::nullopt;
    // The parser also takes the white space behind it.
    front.length = text.find_last_of("}]", front.length - 1) + 1;
    return front;
}

std::string Text(const Value& value, Escape escape) {
    std::string out;
    WriteValue(out, value, escape);
    return out;
}

std::string ObjectText(const Object& object, Escape escape) {
    std::string out;
    WriteObject(out, object, escape);
    return out;
}

std::string SnakeCase(std::string_view member) {
    std::string out;
    for (const char c : PlainName(member)) {
        // Each capital gets an underscore of its own, so userID would become user_i_d; adding 32
        // makes an ASCII capital small.
        if (c >= 'A' && c <= 'Z') out.append(1, '_').append(1, static_cast<char>(c + 32));
        else out += c;
    }
    return out;
}

// Must not return: the Read functions go on to use the value as the kind they asked for.
void WrongType(std::string_view expected, const Value& found) {
    throw base::Error(base::codes::kInvalidParams,
                      std::string("expected ").append(expected).append(", found ").append(KindName(found)));
}

void RethrowAt(std::string_view key, const base::Error& error) {
    // Code and cause are kept. Called at each level on the way out, it makes the message show the
    // path, such as user: name: expected a text, found a list.
    throw base::Error(error.Code(), std::string(key).append(": ").append(error.what()), error.Cause());
}

void Read(const Value& value, bool& target) {
    if (value.is_null()) return;
    if (!value.is_bool()) WrongType("a boolean", value);
    target = value.get_bool();
}

void Read(const Value& value, std::int64_t& target) { ReadInteger(value, target); }
void Read(const Value& value, int& target) { ReadInteger(value, target); }

void Read(const Value& value, double& target) {
    if (value.is_null()) return;
    if (!value.is_number()) WrongType("a number", value);
    target = value.to_number<double>();
}

void Read(const Value& value, std::string& target) {
    if (value.is_null()) return;
    if (!value.is_string()) WrongType("a text", value);
    target.assign(value.get_string());
}

void Read(const Value& value, base::Time& target) {
    if (value.is_null()) return;
    if (!value.is_string()) WrongType("a time", value);
    target = base::TimeFromRfc3339(std::string_view(value.get_string()));
}

void Read(const Value& value, Object& target) {
    if (value.is_null()) return;
    if (!value.is_object()) WrongType("an object", value);
    target = value.get_object();
}

void Read(const Value& value, Array& target) {
    if (value.is_null()) return;
    if (!value.is_array()) WrongType("a list", value);
    target = value.get_array();
}

const Value* Find(const Object& object, std::string_view key) {
    // An exact key goes first, so that `name` wins even when `Name` stands before it. Otherwise
    // the first match in the object's order counts. The pointer leads into the object and may not
    // outlive it or a change to it.
    if (const Value* exact = object.if_contains(key)) return exact;
    for (const auto& [name, value] : object)
        if (base::SameIgnoringCase(name, key)) return &value;
    return nullptr;
}

}  // namespace json
