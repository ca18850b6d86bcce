/*
 * Fits the settings of a custom node to the JSON schema of its kind. LackingSettings collects
 * initial values for the keys that a node lacks, and CodeSettings turns texts into the types that
 * the schema names. Both read the schema through PropertiesIn, which gives an empty object for a
 * malformed one, so such a schema adds and converts nothing.
 */
#include "workflows/custom_apps/code_settings.h"

#include <optional>

#include "base/error.h"
#include "base/text/values.h"

namespace workflows {
namespace {

// Empty for text that isn't JSON, which keeps it apart from a valid JSON null.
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

// Whatever isn't one of the three named types is tested as a number, so As must let only known
// types through.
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
    // Only the attempt to convert sees the trimmed text; if it fails, the value goes back with its
    // blanks.
    const std::string_view text = base::Trim(value.get_string());
    // Python writes them with a capital.
    for (const bool truth : {true, false})
        if (type == "boolean" && base::SameIgnoringCase(text, truth ? "true" : "false")) return truth;
    const auto read = Read(text);
    return read && Has(*read, type) ? *read : value;
}

json::Object PropertiesIn(std::string_view schema) {
    const json::Object form = ObjectIn(schema);
    const json::Value* const properties = form.if_contains("properties");
    return properties && properties->is_object() ? properties->get_object() : json::Object();
}

}  // namespace

json::Object LackingSettings(std::string_view schema, std::string_view defaults, const json::Object& settings) {
    json::Object lacking = ObjectIn(defaults);
    // emplace leaves existing keys alone, so `defaults` wins: with "USD" there and "EUR" in the
    // schema, the result is "USD".
    for (const auto& [key, property] : PropertiesIn(schema))
        if (const json::Object* const said = property.if_object())
            if (const json::Value* const initial = said->if_contains("default")) lacking.emplace(key, *initial);
    // Goes by the key alone, so a setting that is there with a null counts as given.
    for (const auto& given : settings) lacking.erase(given.key());
    return lacking;
}

json::Object CodeSettings(std::string_view schema, json::Object settings) {
    for (const auto& [key, property] : PropertiesIn(schema)) {
        const json::Object* const said = property.if_object();
        const json::Value* const type = said ? said->if_contains("type") : nullptr;
        // A property without a setting is passed over here; adding it is left to LackingSettings.
        const auto setting = settings.find(key);
        if (type && type->is_string() && setting != settings.end())
            setting->value() = As(type->get_string(), setting->value());
    }
    return settings;
}

}  // namespace workflows
