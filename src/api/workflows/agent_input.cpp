#include "api/workflows/agent_input.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/json/json.h"

namespace api {
namespace {

constexpr std::string_view kBody = "Body";

// Null if there is none. A caller's own member of that name holds a text or a number.
const json::Value* BodyIn(const json::Value& given) {
    const json::Value* const body = given.is_object() ? given.get_object().if_contains(kBody) : nullptr;
    return body && body->is_structured() ? body : nullptr;
}

json::Value Read(const std::string& data) {
    try {
        return json::Parse(data);
    } catch (const base::Error& error) {
        base::ThrowInvalid(fmt::format("what the workflow gets is no JSON: {}", error.what()));
    }
}

}  // namespace

std::string BodyFromAgent(const std::string& data) {
    const json::Value given = Read(data);
    const json::Value* const body = BodyIn(given);
    return body && given.get_object().size() == 1 ? json::Text(*body) : data;
}

std::string StartDataFromAgent(const std::string& data) {
    json::Value given = Read(data);
    if (BodyIn(given)) return data;
    json::Value body = given;
    // The members stay where they are: some workflows are only made for agents, and read them there.
    if (!given.is_object()) given = json::Object();
    given.get_object()[kBody] = std::move(body);
    return json::Text(given);
}

}  // namespace api
