/*
 * Decides whether a text is a model's own words and, if so, strips its Markdown. The search goes
 * through the outputs of the run's "ai" nodes, then in the same way through the runs it has
 * called.
 */
#include "chat/bots/models_words.h"

#include <algorithm>
#include <mutex>

#include "base/text/values.h"
#include "chat/bots/called_runs.h"
#include "chat/platforms/plain_text.h"

namespace chat {
namespace {

bool HasSaid(const runs::Run& run, const runs::Instance& instance, std::string_view text) {
    if (!instance.output || run.NodeOf(instance).type->group != "ai") return false;
    const json::Object* const output = instance.output->if_object();
    const json::Value* const content = output ? output->if_contains("content") : nullptr;
    return content && content->is_string() && base::Trim(content->get_string()) == text;
}

bool HasSaid(const runs::Run& run, std::string_view text) {
    // Released before called runs are searched, so this code holds the lock of one run at a time.
    const std::lock_guard lock(run.mutex);
    return std::ranges::any_of(run.Instances(), [&](const runs::Instance& each) { return HasSaid(run, each, text); });
}

bool IsSaidIn(runs::RunReader& reader, const runs::Run& run, std::string_view text) {
    return HasSaid(run, text) || std::ranges::any_of(CalledRuns(reader, run), [&](const runs::RunPtr& called) {
               return IsSaidIn(reader, *called, text);
           });
}

}  // namespace

std::string WithoutModelsMarkup(runs::RunReader& reader, const runs::Run& run, std::string text) {
    // Only the whole text counts, apart from blanks around it: "**Hi**\n" matches an output
    // "**Hi**", but "Result: **Hi**" doesn't and keeps its asterisks.
    if (IsSaidIn(reader, run, base::Trim(text))) return ToPlainText(text);
    return text;
}

}  // namespace chat
