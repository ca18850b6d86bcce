/*
 * Finds the times in a node's setting that come straight from a schedule, and rewrites them with
 * an offset where they go into a column of times. The setting's expressions tell where a value
 * came from, while the value itself holds the text to convert; both are walked by the same index
 * and member.
 */
#include "nodes/data/schedule_times.h"

#include <algorithm>

#include "base/text/values.h"
#include "base/time.h"

namespace nodes {
namespace {

using workflows::Definition;

// The only expression of a text that holds nothing else; blanks beside it don't count. Null if there is none.
const workflows::Template::Piece* OnlyExpression(const workflows::Template& text) {
    // A second expression or any other text means that the value is put together from parts, which
    // gives null.
    const workflows::Template::Piece* only = nullptr;
    for (const auto& piece : text.pieces) {
        if (!piece.isExpression && base::Trim(piece.text).empty()) continue;
        if (!piece.isExpression || only) return nullptr;
        only = &piece;
    }
    return only;
}

bool IsTimeOfSchedule(const workflows::Template& text, const Definition& definition) {
    const auto* const expression = OnlyExpression(text);
    if (!expression) return false;
    const std::string_view path = expression->text;
    // For "n1.output.time", `end` is 2: "n1" is looked up and ".output.time" is tested. Without a
    // dot, `end` is the whole length, the rest is empty and the test fails.
    const std::size_t end = std::min(path.find('.'), path.size());
    const int node = definition.Find(path.substr(0, end));
    return node >= 0 && definition.At(node).app->template_ == "crontab" && path.substr(end).starts_with(".output.");
}

}  // namespace

std::optional<json::Value> WithOffsets(std::string_view key, const json::Value& value, const Definition& definition,
                                       const Definition::Node& node,
                                       const std::function<bool(std::string_view)>& is_time_column) {
    const auto setting = std::ranges::find(node.expressions, key, &Definition::Parameter::key);
    if (setting == node.expressions.end() || !value.is_array()) return std::nullopt;
    const auto* const elements = std::get_if<std::vector<Definition::Parameter::Element>>(&setting->value);
    std::optional<json::Value> changed;
    for (std::size_t at = 0; elements && at < elements->size(); ++at)
        for (const auto& [member, text] : (*elements)[at].members) {
            // Comes first because the lines below expect the member to be there and to hold a
            // text.
            if (!IsTimeOfSchedule(text, definition)) continue;
            const json::Object& entry = value.get_array().at(at).get_object();
            const json::Value* const column = entry.if_contains("column");
            // With the member "value" and the column "start", "start" is asked about, but the time
            // is written back to "value".
            const std::string name = column && column->is_string() ? std::string(column->get_string()) : member;
            const base::Time time = base::TimeFromText(base::Trim(entry.at(member).get_string()));
            // A default time counts as text that couldn't be read as one, and stays as it is.
            if (time == base::Time{} || !is_time_column(name)) continue;
            // Copied at the first change, so a value without such times costs no copy and gives
            // nothing back.
            if (!changed) changed = value;
            changed->get_array()[at].get_object()[member] = base::Rfc3339(time);
        }
    return changed;
}

}  // namespace nodes
