/*
 * Turns tool calls into a short list of lines, one per step, for an agent that has to go on after
 * a cut. One WorkOf reads the calls of a run and takes their secrets out, the other reads the
 * steps kept as JSON. Both hand their lines to Listed, whose text begins with a blank line so that
 * it can follow other text directly.
 */
#include "agents/transcripts/done_work.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/platform/secrets.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::size_t kMaxSteps = 30;  // the latest
constexpr std::size_t kMaxText = 300;

std::string Clip(std::string_view text) {
    // The ellipsis appears only when characters were cut off, not when just white space was
    // trimmed.
    const std::string_view first = base::FirstCharacters(base::Trim(text), kMaxText);
    return std::string(first).append(first.size() < base::Trim(text).size() ? "…" : "");
}

std::string LineOf(std::string_view tool, std::string_view args, std::string_view result) {
    return fmt::format("\n- {} {}: {}", tool, Clip(args), Clip(result));
}

std::string Listed(const std::vector<std::string>& lines) {
    if (lines.empty()) return {};
    std::string text = "\n\nUntil then it had done:";
    // Of 35 lines the first 5 are only counted, and those at 5 to 34 are written out. With 30 or
    // fewer, `min` makes this 0.
    const std::size_t left_out = lines.size() - std::min(lines.size(), kMaxSteps);
    if (left_out > 0) text += fmt::format("\n- {} earlier steps", left_out);
    for (std::size_t at = left_out; at < lines.size(); ++at) text += lines[at];
    return text;
}

// A step that is no object, a missing key and a value that is no string all give "".
std::string TextIn(const json::Value& step, std::string_view key) {
    const json::Value* const value = step.is_object() ? step.get_object().if_contains(key) : nullptr;
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

}  // namespace

std::string WorkOf(const RunResult& result) {
    std::vector<std::string> lines;
    for (const ToolCallRecord& one : result.toolCalls)
        lines.push_back(LineOf(one.call.name, WithoutSecrets(one.call).ArgsJson(), one.result.observation));
    return Listed(lines);
}

std::string WorkOf(const json::Array& steps) {
    const auto has_ended = [](const json::Value& step) { return TextIn(step, "type") != "start"; };
    std::vector<std::string> lines;
    for (const json::Value& step : steps) {
        const auto is_end = [&](const json::Value& other) {
            return has_ended(other) && TextIn(other, "callId") == TextIn(step, "callId");
        };
        if (!step.is_object()) continue;
        // A step that has ended stands there twice.
        if (!has_ended(step) && std::ranges::any_of(steps, is_end)) continue;
        lines.push_back(LineOf(TextIn(step, "toolKey"), TextIn(step, "toolArgs"),
                               has_ended(step) ? TextIn(step, "result") : "[cut off, and perhaps done in part]"));
    }
    return Listed(lines);
}

}  // namespace agents
