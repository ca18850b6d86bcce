/*
 * Filters an answer while it arrives. Write appends a piece to pending_, and Process lets Take
 * consume it from the front until the rest can't be decided yet; that rest waits for the next
 * piece. A complete tag is parked in tag_ until the text behind it is known, and may then open a
 * thinking block, a call, or a held element whose end must come first. Emit sorts text into shown_
 * or, within thinking tags, hidden_, and Show hands shown_ to the callback. Flush comes last and
 * settles what is still open.
 */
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
constexpr std::string_view kNameEnds = " \t\r\n/>";

bool IsOneOf(std::string_view name, std::span<const std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
}

// Takes a tag without its brackets: "/think" and "think a=1" both give "think".
std::string_view NameOf(std::string_view tag) {
    if (tag.starts_with('/')) tag.remove_prefix(1);
    tag = base::Trim(tag);
    return tag.substr(0, tag.find_first_of(kNameEnds));
}

std::string EndTag(std::string_view name) { return "</" + std::string(name) + ">"; }

// Whether a text that begins with "<" may still become a tag with one of these names.
bool MayBecome(std::string_view text, std::span<const std::string_view> names) {
    text.remove_prefix(1);
    if (text.starts_with('/')) text.remove_prefix(1);
    return std::ranges::any_of(names, [&](std::string_view name) {
        // Too short to decide: "<" fits every name, and "<thi" still fits "think".
        if (text.size() <= name.size()) return name.starts_with(text);
        // The name must end here: "<think>" fits, "<thinker" doesn't.
        return text.starts_with(name) && kNameEnds.find(text[name.size()]) != kNameEnds.npos;
    });
}

// Whether something follows on the last thinking block of a text.
bool HoldsAnswer(std::string_view text) {
    // The position behind the last end tag of any of the names; 0 means that there is none. In
    // "<think><think>a</think>b" it is that of "b", so there is an answer although one tag is
    // still open.
    std::size_t answer = 0;
    for (const std::string_view name : kThinking) {
        const std::string end = EndTag(name);
        if (const std::size_t at = text.rfind(end); at != text.npos) answer = std::max(answer, at + end.size());
    }
    return answer > 0 && !base::Trim(text.substr(answer)).empty();
}

// Behind the tag of a call stand its arguments, as tags or as JSON.
bool BeginsArguments(std::string_view text) {
    // find_first_not_of gives npos for a text of blanks; min then removes all of it, and the
    // answer is no.
    text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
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
// Boost.Describe knows just the members listed here, so a new one has to be added in both places.
BOOST_DESCRIBE_STRUCT(WrittenCall, (), (name, arguments))

// What a call in JSON tells people.
std::string WordsIn(std::string_view text) try {
    const auto call = json::To<WrittenCall>(json::Parse(text));
    // Some calls carry their arguments as a string that holds JSON in turn, which takes a second
    // parse.
    const json::Value arguments =
        call.arguments.is_string() ? json::Parse(call.arguments.get_string()) : call.arguments;
    const auto argument = [&](std::string_view name) {
        // A missing argument gives "", and one that isn't a string its JSON, so a list of options
        // reaches OptionLines as text.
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
    Process(false);
}

// Whatever is undecided is decided now. With a tag still open, the hidden text comes out if
// something was shown before, or if words follow its last closed block; "<think>hm" alone stays
// hidden. depth_ has to be 0 before Emit, which would otherwise put the text back into hidden_.
void StreamSanitizer::Flush(bool is_whole) {
    Process(true);
    if (!is_whole || std::exchange(depth_, 0) == 0) return;
    if (has_begun_ || HoldsAnswer(hidden_)) Emit(std::exchange(hidden_, {}));
    Show();
}

void StreamSanitizer::Process(bool is_final) {
    std::string_view rest = pending_;
    std::size_t known = std::exchange(known_, 0);
    // A result of 0 is no standstill: it means that tag_ or held_ was settled, and the same text
    // is looked at again. known applies to the first round alone, since it counts from the
    // beginning of what was left over.
    for (std::size_t taken = 0; (taken = Take(rest, known, is_final)) != rest.npos; known = 0)
        rest.remove_prefix(taken);
    // All of the rest was searched in vain. The next search starts behind it, so a long wait
    // doesn't read the same text again with each piece.
    known_ = rest.size();
    // rest points into pending_, which therefore must not change before the loop is over.
    pending_.erase(0, pending_.size() - rest.size());
    Show();
}

// Returns how much of the text it has dealt with; npos: the rest must come first. The end of what the text begins with
// doesn't lie in the part that is known.
std::size_t StreamSanitizer::Take(std::string_view text, std::size_t known, bool is_final) {
    if (!held_.empty()) return TakeHeld(text, known, is_final);
    if (!tag_.empty()) {
        // Blanks don't tell whether arguments follow, so the tag waits for the first other
        // character, or for the end of the answer.
        const std::size_t begin = text.find_first_not_of(kWhiteSpace, known);
        if (begin == text.npos && !is_final) return text.npos;
        TakeTag(std::exchange(tag_, {}), text.substr(std::min(begin, text.size())));
        // The blanks behind the tag are still to be dealt with as text.
        return 0;
    }
    if (text.empty()) return text.npos;
    if (const std::size_t size = std::min(text.find('<'), text.size()); size > 0) {
        Emit(text.substr(0, size));
        return size;
    }
    if (!MayHide(text)) {
        // It may hold another "<".
        Emit(text.substr(0, 1));
        return 1;
    }
    if (const std::size_t end = text.find('>', known); end != text.npos) {
        tag_ = text.substr(0, end + 1);
        return end + 1;
    }
    // At the end of the answer an unfinished tag such as "<th" is plain text.
    if (!is_final) return text.npos;
    Emit(text);
    return text.size();
}

// Argument names count within an open call alone; elsewhere "<result>" is shown like any other
// tag.
bool StreamSanitizer::MayHide(std::string_view text) const {
    return MayBecome(text, kThinking) || MayBecome(text, kCalls) || MayBecome(text, tools_) ||
           (!call_.empty() && MayBecome(text, kArguments));
}

bool StreamSanitizer::IsWithinLine() const { return !base::Trim(line_).empty(); }

void StreamSanitizer::TakeTag(std::string_view tag, std::string_view behind) {
    if (IsOneOf(NameOf(tag.substr(1, tag.size() - 2)), kThinking)) TakeThinking(tag);
    else if (!IsOfCall(tag, behind)) Emit(tag);
}

// A call stands on lines of its own, or has its arguments or its end. Anywhere else, its name is only mentioned.
bool StreamSanitizer::IsOfCall(std::string_view tag, std::string_view behind) {
    const std::string_view name = NameOf(tag.substr(1, tag.size() - 2));
    // Within reasoning the tag goes to hidden_ as text, and in a block of code it is shown.
    if (depth_ > 0 || is_code_) return false;
    if (!call_.empty()) {
        // Once the end tag has cleared call_, the result below is true, so that tag is hidden as
        // well.
        if (name == call_ && tag[1] == '/') call_.clear();
        if (name == kOptions && tag[1] != '/') held_ = name;
        return call_.empty() || name == call_ || IsOneOf(name, kArguments);
    }
    const bool is_silent = !IsOneOf(name, kCalls);
    if (tag[1] == '/' || (is_silent && !IsOneOf(name, tools_))) return false;
    const bool is_within = IsWithinLine();
    const bool is_held = is_silent || name == kJsonCall;
    const bool has_arguments = is_held && BeginsArguments(behind);
    // A tag that closes itself has no content to wait for. On its own line it is hidden at once,
    // as in "<bash/>Hi".
    if (tag.ends_with("/>")) return !is_within || has_arguments;
    if (!is_held && !is_within) {
        // The content is shown as it comes, and just the tags of the call and its arguments are
        // dropped.
        call_ = name;
        return true;
    }
    // An answer in XML may have elements that are named like tools.
    if (is_held && !has_arguments && (is_within || (is_silent && !behind.empty()))) return false;
    // This also takes "<attempt_completion>" in the middle of a line: whether it is a call depends
    // on its end tag, which TakeHeld looks for.
    held_ = name;
    return true;
}

std::size_t StreamSanitizer::TakeHeld(std::string_view text, std::size_t known, bool is_final) {
    const std::string end = EndTag(held_);
    // The search steps back by the length of the end tag, because a cut may have split it: "</ba"
    // came before, "sh>" comes now. Names in unclosed_ are known to have no end in the rest, which
    // saves a search for each mention.
    const std::size_t size =
        unclosed_.contains(held_) ? text.npos : text.find(end, known - std::min(known, end.size()));
    if (size == text.npos && !is_final) return text.npos;
    const std::string tag = std::exchange(held_, {});
    const bool is_silent = tag != kOptions && !IsOneOf(tag, kCalls);
    if (size == text.npos) {
        // The model has stopped before the end of the call, as the arguments in it show.
        if (!IsWithinLine() && (text.empty() || (is_silent && BeginsArguments(text)))) return text.size();
        // It was only mentioned.
        unclosed_.insert(tag);
        Emit("<" + tag + ">");
        // The text behind the tag is then read anew, as if the tag had been ordinary text.
        return 0;
    }
    if (tag == kOptions || tag == kJsonCall) {
        const std::string_view inner = text.substr(0, size);
        if (tag == kOptions && IsWithinLine()) Emit("\n");
        Emit(tag == kOptions ? OptionLines(inner) : WordsIn(inner));
    } else if (!is_silent) {
        // The end exists, so it is a call after all; its content is read from the start, and the
        // end tag will clear call_.
        call_ = tag;
        return 0;
    }
    // For a silent tool nothing was emitted: its content and end tag just vanish.
    return size + end.size();
}

void StreamSanitizer::TakeThinking(std::string_view tag) {
    const std::string_view inner = tag.substr(1, tag.size() - 2);
    const bool closes = inner.starts_with('/');
    // Names needn't match, so "</thinking>" closes "<think>". An end with nothing open is shown.
    if (closes && depth_ == 0) return Emit(tag);
    depth_ += closes ? -1 : 1;
    if (depth_ == 0) hidden_.clear();
    else hidden_ += tag;
}

void StreamSanitizer::Emit(std::string_view text) {
    if (depth_ > 0) hidden_ += text;
    if (depth_ > 0 || text.empty()) return;
    has_begun_ |= text.find_first_not_of(kWhiteSpace) != text.npos;
    for (const char c : text)
        if (c == '\n') {
            // A fence takes effect when its line ends. line_ keeps three characters at most, so
            // "```xml" counts as well.
            if (line_ == "```") is_code_ = !is_code_;
            line_.clear();
        } else if (line_.size() < kFence) {
            line_ += c;
        }
    shown_ += text;
}

void StreamSanitizer::Show() {
    // Blanks before the first words stay in shown_ and go out together with them; if no words
    // come, they are dropped.
    if (has_begun_ && !shown_.empty()) on_text_(std::exchange(shown_, {}));
}

std::string VisibleText(std::string_view answer, std::vector<std::string_view> tools) {
    std::string visible;
    StreamSanitizer sanitizer([&](std::string_view text) { visible += text; }, std::move(tools));
    sanitizer.Write(answer);
    sanitizer.Flush();
    return std::string(base::Trim(visible));
}

}  // namespace agents
