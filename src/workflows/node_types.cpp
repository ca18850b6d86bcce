/*
 * Turns embedded JSON descriptions into a list of node types, sorted by group and key. For each
 * file the constructor calls ReadType, which checks the raw JSON, converts it and then checks the
 * values, and afterwards compares the key with those already taken. One bad file ends the
 * construction, and the error names its path.
 */
#include "workflows/node_types.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

namespace workflows {
namespace {

// A misspelt member would otherwise be a setting that silently does nothing.
template <json::Record T>
void CheckMembers(const json::Value& value) {
    // The names are asked of the type itself, so there is no second list to keep in step with it
    // here.
    const auto& known = json::KeysOf<T>();
    for (const auto& member : value.as_object())
        if (std::find(known.begin(), known.end(), member.key()) == known.end())
            throw std::invalid_argument("unknown member \"" + std::string(member.key()) + "\"");
}

NodeType ReadType(std::string_view text) {
    const json::Value value = json::Parse(text);
    // Must look at the raw JSON, since the converted struct no longer shows members that it didn't
    // take over. A value that is no object, such as "[]", fails here too.
    CheckMembers<NodeType>(value);
    // A description may leave out its settings, but if they are there they must be a list of
    // objects.
    if (const json::Value* settings = value.as_object().if_contains("settings"))
        for (const json::Value& setting : settings->as_array()) CheckMembers<NodeSetting>(setting);
    auto type = json::To<NodeType>(value);
    if (type.key.empty()) throw std::invalid_argument("no key");
    if (!type.effect.empty() && type.effect != "kept" && type.effect != "outside")
        throw std::invalid_argument("unknown effect \"" + type.effect + "\"");
    for (const NodeSetting& setting : type.settings)
        if (const std::string& word = setting.escaping;
            !word.empty() && word != "none" && word != "json" && word != "url")
            throw std::invalid_argument("unknown escaping \"" + word + "\"");
    return type;
}

}  // namespace

NodeTypes::NodeTypes(std::span<const base::EmbeddedFile> files) {
    for (const auto& file : files) {
        try {
            auto type = ReadType(file.bytes);
            // Find goes through the list one by one, so it works here although the list is sorted
            // only at the end. A binary search in Find would break this check.
            if (Find(type.key)) throw std::invalid_argument("the key \"" + type.key + "\" is taken");
            types_.push_back(std::move(type));
        } catch (const std::exception& error) {
            // Parser errors and the refusals above all become a std::logic_error with the path in
            // front, such as "node description b.json: no key".
            throw std::logic_error("node description " + std::string(file.path) + ": " + error.what());
        }
    }
    // Keys are unique by now, so group and key together give one fixed order, whatever the order
    // of the files.
    std::sort(types_.begin(), types_.end(), [](const NodeType& one, const NodeType& other) {
        return std::tie(one.group, one.key) < std::tie(other.group, other.key);
    });
}

// The pointer leads into types_ and is good only while this object lives.
const NodeType* NodeTypes::Find(std::string_view key) const {
    const auto type = std::find_if(types_.begin(), types_.end(), [&](const NodeType& each) { return each.key == key; });
    return type == types_.end() ? nullptr : &*type;
}

}  // namespace workflows
