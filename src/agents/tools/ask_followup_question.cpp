/*
 * Registers a tool that puts a question to the user. Ask gathers the question, the options and the
 * way to select into `askUser`, hands that to the emitter when there is one, and returns it in the
 * result as well, marked as a question.
 */
#include <optional>

#include "agents/loop/options.h"
#include "agents/loop/tool_context.h"
#include "agents/tools/builtin_tools.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/text/values.h"

namespace agents {
namespace {

using Texts = std::vector<std::string>;

// Models give them as a list, as the JSON of a list, or as plain text. Nothing when there are none at all.
std::optional<Texts> FollowupOptions(const ToolCall& call) {
    // The order matters: first the argument as one text, then as a list. A list with a single
    // entry is looked into once more, since that entry may itself hold the whole list, as in
    // ["[\"a\", \"b\"]"].
    if (auto options = OptionsIn(call.Str("options"))) return options;
    Texts list = call.Strings("options");
    if (list.size() == 1)
        if (auto options = OptionsIn(list.front())) return options;
    // Nothing, rather than an empty list, so that the summary shows null for a question without
    // options.
    return list.empty() ? std::nullopt : std::optional(std::move(list));
}

ToolResult Ask(const ToolContext& context, const ToolCall& call) {
    const auto options = FollowupOptions(call);
    const std::string select_type(base::Trim(call.Str("select_type")));
    ToolResult result;
    result.isAskUser = true;
    // Missing options become an empty list here, and a select_type that is empty after trimming
    // becomes "single".
    result.askUser = {.question = std::string(base::Trim(call.Str("question"))),
                      .options = options.value_or(Texts()),
                      .selectType = select_type.empty() ? "single" : select_type};
    result.observation = result.askUser.question;
    result.argsSummary = json::Text(json::Object{{"options", options ? json::ToValue(*options) : json::Value()},
                                                 {"question", result.askUser.question},
                                                 {"select_type", result.askUser.selectType}},
                                    json::Escape::Html);
    // A failure to show the question is only logged: the result carries it too, so the call still
    // counts as asked. Errors of other types than base::Error pass through.
    try {
        if (context.followupEmitter) context.followupEmitter(result.askUser);
    } catch (const base::Error& error) {
        base::log::Warning("an agent's question was not shown: {} {}", error.what(), error.Cause());
    }
    return result;
}

}  // namespace

void AddAskFollowupQuestion(Tools& tools, const BuiltinServices&) {
    tools.Register({.name = "ask_followup_question",
                    .display = "Ask Followup Question",
                    .isLifecycle = true,
                    .description = "Ask the user a question. Use this SPARINGLY: first try to find out by other tools.",
                    .params = {{"question", true},
                               {"options", false, "array", "Short labels the user can choose from"},
                               {"select_type", false, "", "single or multiple (default single)"}},
                    .run = Ask});
}

}  // namespace agents
