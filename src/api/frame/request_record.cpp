/*
 * Fills a record from a request without knowing its type: ReadRequest works on a Target, whose
 * function pointers know the members. The query or the body is read first and the path parameters
 * last, so the path wins where both name a member. A body that can't be read ends in Refuse, which
 * words the error by the route's Body. The limits on lengths are defined here too, but ReadRecord
 * applies them once the record is filled.
 */
#include "api/frame/request_record.h"

#include <fmt/format.h>

#include <charconv>
#include <climits>

#include "api/frame/routes.h"
#include "base/reason.h"

namespace api {

namespace {

template <class Number>
bool ReadNumber(std::string_view text, Number& target) {
    // Parsed into a local, so that a failure leaves the target alone.
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text must be the number: "12x" parses as 12 but stops before the "x", so it is
    // refused, as is an empty text or a number too large for the type.
    if (error != std::errc() || end != text.data() + text.size()) return false;
    target = number;
    return true;
}

[[noreturn]] void Refuse(const Call& call, const char* format, const std::string& cause) {
    switch (call.route.body) {
        case Body::Json:
        case Body::Files: break;
        case Body::JsonWithCause: throw base::Error(base::codes::kInvalidParams, "Invalid parameters:" + cause);
        case Body::FormOrJson:
            throw base::Error(base::codes::kInvalidParams,
                              std::string(format) + " parsing failed, error reason：" + cause);
    }
    // Json and Files get here, and the caller words the error.
    throw call.caller.InvalidRequest(cause);
}

void ReadBody(const Call& call, const Target& target) {
    const http::Request& request = call.request;
    if (call.route.body == Body::FormOrJson) {
        // Compared as a whole: with "; charset=UTF-8" behind it, the body is read as JSON.
        if (request.headers.Get("Content-Type") == "application/x-www-form-urlencoded") {
            const std::string wrong = target.readTexts(http::Parameters::Parse(request.body).All(), target.record);
            if (!wrong.empty()) Refuse(call, "Form", wrong + " has the wrong type");
            return;
        }
        // An empty body leaves the defaults in the record. With the other kinds it goes to the
        // parser.
        if (request.body.empty()) return;
    }
    // Covers the parser and the record's reader, so broken JSON and a member of the wrong type are
    // refused alike.
    try {
        target.readJson(json::Parse(request.body), target.record);
    } catch (const base::Error& error) {
        Refuse(call, "JSON", error.what());
    }
}

}  // namespace

TextKind UsualKind(std::string_view member) {
    constexpr std::string_view kNames[] = {"name", "title", "username"};
    constexpr std::string_view kSearchWords[] = {"function", "host", "keyword", "port"};
    constexpr std::string_view kPaths[] = {"dir", "filename", "filepath", "key", "keyList", "path", "workDir"};
    const auto is_in = [&](const auto& list) { return std::ranges::count(list, member) > 0; };
    if (is_in(kNames)) return TextKind::Name;
    if (is_in(kSearchWords)) return TextKind::SearchWord;
    return is_in(kPaths) ? TextKind::Path : TextKind::Any;
}

void CheckLength(TextKind kind, std::string_view member, std::string_view text) {
    // The limit counts bytes, not characters, and a text of exactly that size passes.
    const std::size_t max = kind == TextKind::Path ? PATH_MAX : 1000;
    if (kind == TextKind::Any || text.size() <= max) return;
    const std::string_view field = kind == TextKind::Path ? "path" : kind == TextKind::Name ? "name" : "keyword";
    const std::string bytes = std::to_string(max);
    base::ThrowInvalid(fmt::format("\"{}\" is too long: at most {} bytes", member, bytes),
                       base::OnPages("error.too_many_bytes").With("field", field).With("max", bytes));
}

bool ReadText(std::string_view text, std::string& target) {
    target = text;
    return true;
}
bool ReadText(std::string_view text, std::int64_t& target) { return ReadNumber(text, target); }
bool ReadText(std::string_view text, int& target) { return ReadNumber(text, target); }
bool ReadText(std::string_view text, double& target) { return ReadNumber(text, target); }
bool ReadText(std::string_view text, bool& target) {
    const bool yes = text == "true" || text == "1";
    if (!yes && text != "false" && text != "0") return false;
    target = yes;
    return true;
}

void ReadRequest(const Call& call, const Target& target) {
    // A misfit in the query is ignored and the member keeps its default: "limit=many" leaves a
    // limit of 7 at 7. The route's method decides, which is GET for a HEAD request too.
    if (call.route.method == "GET" || call.route.method == "DELETE")
        target.readTexts(call.request.query.All(), target.record);
    else ReadBody(call, target);

    Texts parameters;
    // Names and values pair up by position, so the route needs a name for each value; Routes::Add
    // and Routes::Find collect both in the order of the path.
    for (std::size_t at = 0; at < call.values.size(); ++at)
        parameters.emplace_back(call.route.parameters[at], call.values[at]);
    if (const std::string wrong = target.readTexts(parameters, target.record); !wrong.empty())
        throw call.caller.InvalidRequest(wrong + " has the wrong type");
}

}  // namespace api
