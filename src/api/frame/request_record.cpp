#include "api/frame/request_record.h"

#include <charconv>

#include "api/frame/routes.h"

namespace api {

namespace {

template <class Number>
bool ReadNumber(std::string_view text, Number& target) {
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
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
    throw call.caller.InvalidRequest(cause);
}

void ReadBody(const Call& call, const Target& target) {
    const http::Request& request = call.request;
    if (call.route.body == Body::FormOrJson) {
        if (request.headers.Get("Content-Type") == "application/x-www-form-urlencoded") {
            const std::string wrong = target.readTexts(http::Parameters::Parse(request.body).All(), target.record);
            if (!wrong.empty()) Refuse(call, "Form", wrong + " has the wrong type");
            return;
        }
        if (request.body.empty()) return;
    }
    try {
        target.readJson(json::Parse(request.body), target.record);
    } catch (const base::Error& error) {
        Refuse(call, "JSON", error.what());
    }
}

}  // namespace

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
    if (call.route.method == "GET" || call.route.method == "DELETE")
        target.readTexts(call.request.query.All(), target.record);
    else ReadBody(call, target);

    Texts parameters;
    for (std::size_t at = 0; at < call.values.size(); ++at)
        parameters.emplace_back(call.route.parameters[at], call.values[at]);
    if (const std::string wrong = target.readTexts(parameters, target.record); !wrong.empty())
        throw call.caller.InvalidRequest(wrong + " has the wrong type");
}

}  // namespace api
