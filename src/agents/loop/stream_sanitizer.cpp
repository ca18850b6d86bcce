#include "agents/loop/stream_sanitizer.h"

#include <algorithm>
#include <span>
#include <utility>

#include "agents/loop/options.h"
#include "base/json/json.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kThinking[] = {"think", "thinking", "antml:thinking"};
// The tools by which a model says something to people, and their arguments.
constexpr std::string_view kCompletion = "attempt_completion";
constexpr std::string_view kQuestion = "ask_followup_question";
constexpr std::string_view kJsonCall = "tool_call";  // of any tool
constexpr std::string_view kCalls[] = {kCompletion, kQuestion, "end_session", kJsonCall};
constexpr std::string_view kOptions = "options";
constexpr std::string_view kArguments[] = {"result", "question", kOptions, "select_type"};
constexpr std::size_t kFence = 3;
constexpr std::string_view kWhiteSpace = " \t\r\n\v\f";

bool IsOneOf(std::string_view name, std::span<const std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
}

std::string_view NameOf(std::string_view tag) {
    if (tag.starts_with('/')) tag.remove_prefix(1);
    tag = base::Trim(tag);
    return tag.substr(0, tag.find_first_of(" \t\r\n/"));
}

// Whether a text that begins with "<" may still become a tag with one of these names.
bool MayBecome(std::string_view text, std::span<const std::string_view> names) {
    text.remove_prefix(1);
    if (text.starts_with('/')) text.remove_prefix(1);
    const std::size_t end = text.find_first_of(" \t\r\n/>");
    const std::string_view name = text.substr(0, end);
    return std::ranges::any_of(
        names, [&](std::string_view one) { return end == text.npos ? one.starts_with(name) : one == name; });
}

// Behind the thinking block with which the text begins. 0: it begins with something else. npos: that isn't known yet.
std::size_t EndOfThinking(std::string_view text, bool is_final) {
    if (!text.starts_with('<')) return 0;
    const std::size_t end = text.find('>');
    if (end == text.npos) return !is_final && MayBecome(text, kThinking) ? text.npos : 0;
    if (!IsOneOf(text.substr(1, end - 1), kThinking)) return 0;
    // Some models close it by another of its names.
    std::size_t closed = text.npos;
    for (const std::string_view name : kThinking)
        if (const auto at = text.find("</" + std::string(name) + ">", end); at != text.npos)
            closed = std::min(closed, at + name.size() + 3);
    return closed;
}

// Behind the tag of a call stand its arguments, as tags or as JSON.
bool BeginsArguments(std::string_view text) {
    text = base::Trim(text);
    return text.starts_with('<') || text.starts_with('{');
}

std::string OptionLines(std::string_view text) {
    const auto options = OptionsIn(text);
    if (!options) return std::string(text);
    std::string lines;
    for (const std::string& option : *options) lines += (lines.empty() ? "- " : "\n- ") + option;
    return lines;
}

struct WrittenCall {
    std::string name;
    json::Value arguments;
};
BOOST_DESCRIBE_STRUCT(WrittenCall, (), (name, arguments))

// What a call in JSON tells people.
std::string WordsIn(std::string_view text) try {
    const auto call = json::To<WrittenCall>(json::Parse(text));
    const json::Value arguments =
        call.arguments.is_string() ? json::Parse(call.arguments.get_string()) : call.arguments;
    const auto argument = [&](std::string_view name) {
        const json::Value* const value = arguments.is_object() ? arguments.get_object().if_contains(name) : nullptr;
        return !value ? "" : value->is_string() ? std::string(value->get_string()) : json::Text(*value);
    };
    if (call.name == kCompletion) return argument("result");
    if (call.name != kQuestion) return {};
    const std::string options = OptionLines(argument(kOptions));
    return argument("question") + (options.empty() ? "" : "\n") + options;
} catch (const base::Error&) {
    // Other tags within it are the arguments of a call.
    return base::Trim(text).starts_with('<') ? "" : std::string(text);
}

}  // namespace

void StreamSanitizer::Write(std::string_view piece) {
    pending_ += piece;
    if (has_begun_) Process(false);
    else Begin(false);
}

void StreamSanitizer::Flush(bool is_whole) {
    if (has_begun_) Process(true);
    else Begin(true);
    if (is_whole && std::exchange(depth_, 0) > 0) Emit(std::exchange(hidden_, {}));
}

void StreamSanitizer::Begin(bool is_final) {
    for (std::string_view rest = pending_;;) {
        rest.remove_prefix(std::min(rest.find_first_not_of(kWhiteSpace), rest.size()));
        const std::size_t end = rest.empty() ? rest.npos : EndOfThinking(rest, is_final);
        if (end == 0) break;
        if (end == rest.npos) {
            if (is_final) pending_.clear();
            return;
        }
        rest.remove_prefix(end);
    }
    has_begun_ = true;
    Process(is_final);
}

void StreamSanitizer::Process(bool is_final) {
    std::string_view rest = pending_;
    while (!rest.empty()) {
        if (!held_.empty()) {
            const std::size_t taken = TakeHeld(rest, is_final);
            if (taken == rest.npos) break;
            rest.remove_prefix(taken);
            continue;
        }
        const std::size_t tag = std::min(rest.find('<'), rest.size());
        Emit(rest.substr(0, tag));
        rest.remove_prefix(tag);
        if (rest.empty()) break;
        const std::size_t end = rest.find('>');
        if (!MayHide(rest)) {
            // It may hold another "<".
            Emit(rest.substr(0, 1));
            rest.remove_prefix(1);
        } else if (end == rest.npos) {
            if (!is_final) break;
            Emit(rest);
            rest = {};
        } else {
            const std::string_view behind = rest.substr(end + 1);
            if (!is_final && IsWithinLine() && base::Trim(behind).empty()) break;
            TakeTag(rest.substr(0, end + 1), behind);
            rest = behind;
        }
    }
    pending_.erase(0, pending_.size() - rest.size());
}

bool StreamSanitizer::MayHide(std::string_view text) const {
    return MayBecome(text, kThinking) || MayBecome(text, kCalls) || MayBecome(text, tools_) ||
           (!call_.empty() && MayBecome(text, kArguments));
}

bool StreamSanitizer::IsWithinLine() const { return !base::Trim(line_).empty(); }

void StreamSanitizer::TakeTag(std::string_view tag, std::string_view behind) {
    if (IsOneOf(NameOf(tag.substr(1, tag.size() - 2)), kThinking)) TakeThinking(tag);
    else if (!IsOfCall(tag, behind)) Emit(tag);
}

// A call stands on lines of its own, or has its arguments. Anywhere else, its name is only mentioned.
bool StreamSanitizer::IsOfCall(std::string_view tag, std::string_view behind) {
    const std::string_view name = NameOf(tag.substr(1, tag.size() - 2));
    if (depth_ > 0 || is_code_) return false;
    if (!call_.empty()) {
        if (name == call_) call_.clear();
        if (name == kOptions && tag[1] != '/') held_ = name;
        return call_.empty() || IsOneOf(name, kArguments);
    }
    const bool tells_people = IsOneOf(name, kCalls);
    if (!tells_people && !IsOneOf(name, tools_)) return false;
    const bool is_held = name == kJsonCall || !tells_people;
    if (tag[1] == '/' || (IsWithinLine() && !(is_held && BeginsArguments(behind)))) return false;
    if (tag.ends_with("/>")) return true;
    if (is_held) held_ = name;
    else call_ = name;
    return true;
}

// Returns how much of the text it has taken; npos: the rest must come first.
std::size_t StreamSanitizer::TakeHeld(std::string_view text, bool is_final) {
    const std::string end = "</" + held_ + ">";
    const std::size_t size = text.find(end);
    if (size == text.npos && !is_final) return text.npos;
    const std::string tag = std::exchange(held_, {});
    const bool is_silent = tag != kOptions && tag != kJsonCall;
    if (size == text.npos) {
        // The model has stopped before the end of the call, as the arguments in it show.
        if (is_silent && !IsWithinLine() && BeginsArguments(text)) return text.size();
        // It was only mentioned.
        Emit("<" + tag + ">");
        return 0;
    }
    const std::string_view inner = text.substr(0, size);
    const std::string shown = is_silent ? "" : tag == kOptions ? OptionLines(inner) : WordsIn(inner);
    if (tag == kOptions && !base::Trim(line_).empty()) Emit("\n");
    Emit(shown);
    return size + end.size();
}

void StreamSanitizer::TakeThinking(std::string_view tag) {
    const std::string_view inner = tag.substr(1, tag.size() - 2);
    const bool closes = inner.starts_with('/');
    if (closes && depth_ == 0) return Emit(tag);
    depth_ += closes ? -1 : 1;
    if (depth_ == 0) hidden_.clear();
    else hidden_ += tag;
}

void StreamSanitizer::Emit(std::string_view text) {
    if (depth_ > 0) hidden_ += text;
    if (depth_ > 0 || text.empty()) return;
    for (const char c : text)
        if (c == '\n') {
            if (line_ == "```") is_code_ = !is_code_;
            line_.clear();
        } else if (line_.size() < kFence) {
            line_ += c;
        }
    on_text_(text);
}

std::string VisibleText(std::string_view answer, std::vector<std::string_view> tools) {
    std::string visible;
    StreamSanitizer sanitizer([&](std::string_view text) { visible += text; }, std::move(tools));
    sanitizer.Write(answer);
    sanitizer.Flush();
    return std::string(base::Trim(visible));
}

}  // namespace agents
