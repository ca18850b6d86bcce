/*
 * Builds the JSON schema under which agents see a tool's arguments. SchemaForAgents copies the
 * usable properties, their required names and the definitions into a new object schema, and
 * Complete then walks that tree and gives arrays without an element schema an empty one.
 */
#include "workflows/bindings/argument_schema.h"

#include <algorithm>

namespace workflows {
namespace {

bool MayBeArray(const json::Object& schema) {
    const json::Value* type = schema.if_contains("type");
    if (!type) return false;
    // A type can also be a list: ["array", "null"] counts as an array too.
    if (const json::Array* types = type->if_array()) return std::ranges::find(*types, "array") != types->end();
    return *type == "array";
}

// Some providers want to know what each list holds.
void Complete(json::Value& value) {
    json::Object* const schema = value.if_object();
    // `true` and `false` are schemas as well and have nothing to complete.
    if (!schema) return;
    // {"type":"array"} becomes {"type":"array","items":{}}, where {} admits anything.
    if (MayBeArray(*schema) && !schema->contains("items") && !schema->contains("prefixItems"))
        (*schema)["items"] = json::Object();
    for (const std::string_view inner : {"items", "additionalProperties", "not"})
        if (json::Value* found = schema->if_contains(inner)) Complete(*found);
    for (const std::string_view list : {"anyOf", "oneOf", "allOf", "prefixItems"})
        if (json::Value* found = schema->if_contains(list); found && found->is_array())
            for (json::Value& each : found->get_array()) Complete(each);
    // The keys here are names chosen by the author, so a property called "items" is taken for a
    // property and not for a keyword.
    for (const std::string_view map : {"properties", "$defs"})
        if (json::Value* found = schema->if_contains(map); found && found->is_object())
            for (auto& [name, each] : found->get_object()) Complete(each);
}

}  // namespace

json::Object SchemaForAgents(const ToolInputSchema& schema) {
    json::Object properties;
    json::Array required;
    for (const auto& [name, value] : schema.properties) {
        // "true" is the schema of anything.
        if (!value.is_object() && value != true) continue;
        properties[name] = value.is_object() ? value : json::Value(json::Object());
        // A required name whose property is missing or was left out isn't carried over.
        if (std::ranges::find(schema.required, std::string_view(name)) != schema.required.end())
            required.emplace_back(name);
    }
    json::Value described = json::Object{{"properties", std::move(properties)}};
    json::Object& members = described.get_object();
    if (!required.empty()) members["required"] = std::move(required);
    members["type"] = "object";
    if (!schema.defs.empty()) members["$defs"] = schema.defs;
    // Comes after $defs is attached, since arrays in there need completing too.
    Complete(described);
    return std::move(members);
}

}  // namespace workflows
