/*
 * Reads a JSON list of options into plain texts, one for each entry that isn't empty.
 */
#include "agents/loop/options.h"

#include "base/json/json.h"
#include "base/text/values.h"

namespace agents {
namespace {

// Some models describe an option by an object.
std::string TextOf(const json::Value& option) {
    const json::Object* const object = option.if_object();
    // The order of the keys decides, not that of the object: {"value": "a", "label": "B"} gives
    // "B". A key whose value is no string is passed over.
    for (const std::string_view key : {"label", "text", "title", "name", "value"}) {
        const json::Value* const text = object ? object->if_contains(key) : nullptr;
        if (text && text->is_string()) return std::string(base::Trim(text->get_string()));
    }
    return option.is_string() ? std::string(base::Trim(option.get_string())) : json::Text(option);
}

}  // namespace

std::optional<std::vector<std::string>> OptionsIn(std::string_view text) {
    if (!base::Trim(text).starts_with('[')) return std::nullopt;
    try {
        std::vector<std::string> options;
        const json::Value list = json::Parse(text);
        for (const json::Value& one : list.as_array())
            if (std::string option = TextOf(one); !option.empty()) options.push_back(std::move(option));
        // An empty list is still a list: "[]" gives no options, but not nullopt, unlike broken
        // JSON.
        return options;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

}  // namespace agents
