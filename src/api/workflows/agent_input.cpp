#include "api/workflows/agent_input.h"

#include "base/json/json.h"

namespace api {
namespace {

constexpr std::string_view kBody = "Body";

// Null for a text that is no object.
json::Value ObjectIn(const std::string& data) {
    try {
        json::Value value = json::Parse(data);
        if (value.is_object()) return value;
    } catch (const base::Error&) {
        // Whoever reads the data says so.
    }
    return nullptr;
}

}  // namespace

std::string BodyFromAgent(const std::string& data) {
    const json::Value given = ObjectIn(data);
    const json::Value* const body = given.is_object() ? given.get_object().if_contains(kBody) : nullptr;
    // A caller's own member of that name holds a text.
    return body && body->is_structured() && given.get_object().size() == 1 ? json::Text(*body) : data;
}

std::string StartDataFromAgent(const std::string& data) {
    json::Value given = ObjectIn(data);
    if (!given.is_object() || given.get_object().contains(kBody)) return data;
    // The members stay where they are: some workflows are only made for agents, and read them there.
    json::Value body = given;
    given.get_object().emplace(kBody, std::move(body));
    return json::Text(given);
}

}  // namespace api
