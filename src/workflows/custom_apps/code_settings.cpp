#include "workflows/custom_apps/code_settings.h"

#include <optional>

#include "base/error.h"
#include "base/text/values.h"

namespace workflows {
namespace {

std::optional<json::Value> Read(std::string_view text) {
    try {
        return json::Parse(text);
    } catch (const base::Error&) {
        return std::nullopt;
    }
}

// An empty object for anything else: people may write what they like there.
json::Object ObjectIn(std::string_view text) {
    const auto read = Read(text);
    return read && read->is_object() ? read->get_object() : json::Object();
}

bool Has(const json::Value& value, std::string_view type) {
    return type == "boolean"  ? value.is_bool()
           : type == "array"  ? value.is_array()
           : type == "object" ? value.is_object()
                              : value.is_number();
}

json::Value As(std::string_view type, const json::Value& value) {
    if (!value.is_string() ||
        (type != "boolean" && type != "array" && type != "object" && type != "number" && type != "integer"))
        return value;
    const std::string_view text = base::Trim(value.get_string());
    // Python writes them with a capital.
    for (const bool truth : {true, false})
        if (type == "boolean" && base::SameIgnoringCase(text, truth ? "true" : "false")) return truth;
    const auto read = Read(text);
    return read && Has(*read, type) ? *read : value;
}

}  // namespace

json::Object CodeSettings(std::string_view schema, std::string_view defaults, json::Object settings) {
    for (const auto& [key, value] : ObjectIn(defaults)) settings.emplace(key, value);
    const json::Object form = ObjectIn(schema);
    const json::Value* const properties = form.if_contains("properties");
    if (!properties || !properties->is_object()) return settings;
    for (const auto& [key, property] : properties->get_object()) {
        const json::Object* const said = property.if_object();
        if (!said) continue;
        if (const json::Value* const initial = said->if_contains("default")) settings.emplace(key, *initial);
        const json::Value* const type = said->if_contains("type");
        const auto setting = settings.find(key);
        if (type && type->is_string() && setting != settings.end())
            setting->value() = As(type->get_string(), setting->value());
    }
    return settings;
}

}  // namespace workflows
