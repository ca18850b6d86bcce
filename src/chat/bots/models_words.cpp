#include "chat/bots/models_words.h"

#include <algorithm>
#include <mutex>

#include "base/text/values.h"
#include "chat/platforms/plain_text.h"
#include "runs/live/run.h"

namespace chat {
namespace {

bool HasSaid(const runs::Run& run, const runs::Instance& instance, std::string_view text) {
    if (!instance.output || run.NodeOf(instance).type->group != "ai") return false;
    const json::Object* const output = instance.output->if_object();
    const json::Value* const content = output ? output->if_contains("content") : nullptr;
    return content && content->is_string() && base::Trim(content->get_string()) == text;
}

}  // namespace

std::string WithoutModelsMarkup(const runs::Run& run, std::string text) {
    const std::lock_guard lock(run.mutex);
    const auto has_said = [&](const runs::Instance& each) { return HasSaid(run, each, base::Trim(text)); };
    return std::ranges::any_of(run.Instances(), has_said) ? ToPlainText(text) : text;
}

}  // namespace chat
