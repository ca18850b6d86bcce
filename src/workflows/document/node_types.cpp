/*
 * Builds the table of node kinds from embedded JSON files and answers questions about them. Shared
 * settings are collected first; then each description has its settings resolved, is checked,
 * converted and filed. The first problem ends the construction with an exception that names the
 * file. Afterwards the table doesn't change, so pointers and references from Find and Traits hold
 * as long as the NodeTypes object stays in place.
 */
#include "workflows/document/node_types.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <tuple>

namespace workflows {
namespace {

// A misspelt member would otherwise be a setting that silently does nothing.
template <json::Record T>
void CheckMembers(const json::Value& value) {
    const auto& known = json::KeysOf<T>();
    for (const auto& member : value.as_object())
        if (std::find(known.begin(), known.end(), member.key()) == known.end())
            throw std::invalid_argument("unknown member \"" + std::string(member.key()) + "\"");
}

// An empty word means that the member is not set, and passes.
void CheckWord(const std::string& member, const std::string& word, std::initializer_list<std::string_view> known) {
    if (!word.empty() && std::ranges::find(known, word) == known.end())
        throw std::invalid_argument("unknown " + member + " \"" + word + "\"");
}

bool HoldsSharedSettings(const base::EmbeddedFile& file) { return file.path.ends_with("shared_settings.json"); }

// `shared` gathers the settings of all such files, so a name must be unique across them, not just
// within one.
void AddSharedSettings(std::string_view text, json::Object& shared) {
    const json::Value settings = json::Parse(text);
    for (const auto& [name, setting] : settings.as_object()) {
        CheckMembers<NodeSetting>(setting);
        if (!shared.emplace(name, setting).second)
            throw std::invalid_argument("the name \"" + std::string(name) + "\" is taken");
    }
}

// The editor's build does the same, in web/scripts/node-types.ts.
void ResolveShared(json::Object& setting, const json::Object& shared) {
    if (!setting.contains("use")) return;
    // A copy, because erasing "use" destroys the string it is read from.
    const std::string name(setting.at("use").as_string());
    if (!shared.contains(name)) throw std::invalid_argument("unknown shared setting \"" + name + "\"");
    setting.erase("use");
    // emplace leaves members alone that are already there: {"use": "timeout", "max": 5} keeps its
    // 5 and takes the rest from "timeout". Shared settings can't have a "use" themselves, as
    // CheckMembers refuses it, so one step is enough.
    for (const auto& [member, value] : shared.at(name).as_object()) setting.emplace(member, value);
}

NodeType ReadType(std::string_view text, const json::Object& shared) {
    json::Value value = json::Parse(text);
    CheckMembers<NodeType>(value);
    if (json::Value* settings = value.as_object().if_contains("settings"))
        for (json::Value& setting : settings->as_array()) {
            // Must come before the check, since "use" is no member of NodeSetting and would be
            // refused.
            ResolveShared(setting.as_object(), shared);
            CheckMembers<NodeSetting>(setting);
        }
    auto type = json::To<NodeType>(value);
    if (type.key.empty()) throw std::invalid_argument("no key");
    CheckWord("effect", type.effect, {"kept", "outside"});
    CheckWord("remark", type.remark,
              {"callback-address", "http-status", "child-status", "asks-people", "unread-feeds", "unsent-files",
               "earlier-run", "more-rows", "unknown-rows", "left-to-people"});
    for (const NodeSetting& setting : type.settings) {
        CheckWord("escaping", setting.escaping, {"none", "url"});
        CheckWord("calls", setting.calls, {"sub_workflow", "api_request", "script_call"});
    }
    return type;
}

// Adds the file's name to whatever `read` throws.
void ReadFile(const base::EmbeddedFile& file, const auto& read) {
    // Parse errors and failed checks alike leave as std::logic_error, the one type that the
    // constructor promises.
    try {
        read(file.bytes);
    } catch (const std::exception& error) {
        throw std::logic_error("node description " + std::string(file.path) + ": " + error.what());
    }
}

}  // namespace

// Custom kinds have no descriptions, so names must do.
bool NodeType::IsSecret(std::string_view setting) const {
    if (custom)
        return setting == "header_token" || setting == "header_password" || setting == "password" || setting == "token";
    // A setting that the kind doesn't describe is not counted as secret.
    const auto found = std::ranges::find(settings, setting, &NodeSetting::key);
    return found != settings.end() && found->kind == "password";
}

// With "http-status", {"code": 404} gives "404", while {"code": 200} gives "". With
// "child-status", only a `childStatus` of "error" counts. An output that is no object, or lacks
// the member, gives "".
std::string NodeType::ErrorStatusIn(const json::Value& output) const {
    const bool is_child = remark == "child-status";
    if (!is_child && remark != "http-status") return {};
    const json::Object* const members = output.if_object();
    const json::Value* const status = members ? members->if_contains(is_child ? "childStatus" : "code") : nullptr;
    if (!status) return {};
    if (is_child) return *status == "error" ? "error" : "";
    // Null unless the code is stored as a signed integer, so the string "404" doesn't count.
    const std::int64_t* const code = status->if_int64();
    return code && *code >= 400 ? std::to_string(*code) : "";
}

NodeTypes::NodeTypes(std::span<const base::EmbeddedFile> files) {
    json::Object shared;
    // A pass of its own, so that a description may use a shared setting whatever the order of the
    // files.
    for (const auto& file : files)
        if (HoldsSharedSettings(file)) ReadFile(file, [&](std::string_view text) { AddSharedSettings(text, shared); });
    for (const auto& file : files) {
        if (HoldsSharedSettings(file)) continue;
        ReadFile(file, [&](std::string_view text) {
            auto type = ReadType(text, shared);
            if (Find(type.key)) throw std::invalid_argument("the key \"" + type.key + "\" is taken");
            // The custom kind stays out of `types_`: Find gives null even for its own key, and
            // All() doesn't list it.
            if (type.custom) custom_ = std::move(type);
            else types_.push_back(std::move(type));
        });
    }
    // Keys are unique by now, so the order doesn't depend on that of the files.
    std::sort(types_.begin(), types_.end(), [](const NodeType& one, const NodeType& other) {
        return std::tie(one.group, one.key) < std::tie(other.group, other.key);
    });
}

// Searches one by one and doesn't rely on the sorting, because the constructor calls it while
// `types_` is still unsorted.
const NodeType* NodeTypes::Find(std::string_view key) const {
    const auto type = std::find_if(types_.begin(), types_.end(), [&](const NodeType& each) { return each.key == key; });
    return type == types_.end() ? nullptr : &*type;
}

// Never fails: an unknown or empty key gets the traits of the custom kind. Use Find where it
// matters whether a kind is built in.
const NodeType& NodeTypes::Traits(std::string_view key) const {
    const NodeType* type = Find(key);
    return type ? *type : custom_;
}

}  // namespace workflows
