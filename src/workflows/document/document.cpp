/*
 * Turns a document into the text under which it is stored, gathers the node ids that a node's
 * templates refer to, and describes a node for the log. The ids come out of ParseTemplate, so text
 * in braces that it doesn't accept as an expression names no node.
 */
#include "workflows/document/document.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/sort_keys.h"
#include "workflows/document/expression.h"

namespace workflows {
namespace {

void AddReferences(std::string_view text, std::vector<std::string>& ids) {
    for (const auto& piece : ParseTemplate(text).pieces) {
        // Functions such as "node_id()" refer to no node.
        if (!piece.isExpression || piece.text.empty() || piece.text.find_first_of("()") != std::string::npos) continue;
        // "n1.output.0" gives "n1"; without a dot, find returns npos and the whole text is the id.
        std::string id = piece.text.substr(0, piece.text.find('.'));
        if (std::find(ids.begin(), ids.end(), id) == ids.end()) ids.push_back(std::move(id));
    }
}

}  // namespace

std::string DocumentText(const WorkflowData& document) {
    json::Value value = json::ToValue(document);
    for (json::Value& app : value.as_object().at("apps").as_array()) {
        // Only these free-form objects need sorting, since the described members already have a
        // fixed order. It happens in the JSON copy, so the document itself stays as it was.
        json::SortKeys(app.as_object().at("parameters"));
        json::Value& runtime = app.as_object().at("runtime");
        if (runtime.is_null()) continue;
        json::SortKeys(runtime.as_object().at("parameters"));
        json::SortKeys(runtime.as_object().at("output"));
    }
    return json::Text(value);
}

std::vector<std::string> GetAppDataExprNodeList(const AppData& app) {
    std::vector<std::string> ids;
    const auto add = [&](const json::Value& value) {
        if (value.is_string()) AddReferences(value.get_string(), ids);
    };
    // Looks at strings that are parameters themselves, elements of a list, or members of an object
    // in a list. An object that is itself a parameter isn't entered, nor is a list within such a
    // member.
    for (const auto& parameter : app.parameters) {
        add(parameter.value());
        if (!parameter.value().is_array()) continue;
        for (const json::Value& element : parameter.value().get_array()) {
            add(element);
            if (!element.is_object()) continue;
            for (const auto& member : element.get_object()) add(member.value());
        }
    }
    AddReferences(app.loopHandler.stopCond.value1, ids);
    AddReferences(app.loopHandler.stopCond.value2, ids);
    return ids;
}

std::string ToStringDesc(const AppData& app, int index, int loop_index) {
    return fmt::format("AppInst(name:{}, instid:{}, template:{}, index:{}-{})", app.name, app.instId, app.template_,
                       index, loop_index);
}

}  // namespace workflows
