/*
 * Searches a document's nodes from the back, so that the last match wins, either by the `starts`
 * trait of a node's kind or by its exact template.
 */
#include "workflows/document/live_start.h"

#include <algorithm>
#include <ranges>

namespace workflows {
namespace {

template <class Matches>
const AppData* FindLast(const WorkflowData& document, Matches matches) {
    const auto backwards = document.apps | std::views::reverse;
    const auto node = std::ranges::find_if(backwards, matches);
    // The pointer leads into `document.apps` and holds only while that vector lives unchanged.
    return node == backwards.end() ? nullptr : &*node;
}

}  // namespace

const AppData* LiveStart(const WorkflowData& document, const NodeTypes& types) {
    return FindLast(document, [&](const AppData& app) { return types.Traits(app.template_).starts; });
}

const AppData* LiveStart(const WorkflowData& document, std::string_view trigger_app) {
    return FindLast(document, [&](const AppData& app) { return app.template_ == trigger_app; });
}

}  // namespace workflows
