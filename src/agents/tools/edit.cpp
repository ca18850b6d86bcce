/*
 * Changes a file by replacing exact pieces of its text. The replacements are read from the call
 * first, so a malformed call fails before any file is touched. Then RunOnFile supplies the path,
 * and inside WithFileMutation the file is read, edited in memory and written back as a whole. An
 * error on the way to the edited text means that nothing is written.
 */
#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include "agents/tools/arguments.h"
#include "agents/tools/files.h"
#include "agents/tools/text_edits.h"
#include "base/error.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// Missing members and those that aren't text give "". For new_text that means deleting the old
// text; an empty old_text is refused by EditsFromCall.
std::string TextIn(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

std::vector<TextEdit> EditsFromCall(const ToolCall& call) {
    const json::Value* given = call.args.if_contains("replacements");
    if (!given) given = call.args.if_contains("replacement");
    // `given` may point into this value below, so it has to live until the list has been copied.
    json::Value parsed;
    // Some models write lists as text.
    if (given && given->is_string()) try {
            given = &(parsed = json::Parse(given->get_string()));
        } catch (const base::Error& error) {
            base::ThrowInternal(fmt::format(
                "replacements must be a list [{{old_text, new_text}}], and this text is no JSON: {}", error.what()));
        }
    json::Array list;
    // A single object counts as a list of one. Anything else leaves the list empty and is refused.
    if (given && given->is_array()) list = given->get_array();
    else if (given && given->is_object()) list.push_back(*given);
    if (list.empty()) base::ThrowInternal("edit requires at least one replacement");
    std::vector<TextEdit> edits;
    for (const json::Value& one : list) {
        if (one.is_object())
            edits.push_back({TextIn(one.get_object(), "old_text"), TextIn(one.get_object(), "new_text")});
        // The test for an object comes first: only then has an edit just been added that back()
        // can refer to.
        if (!one.is_object() || edits.back().oldText.empty())
            base::ThrowInternal("each replacement needs old_text and new_text");
    }
    return edits;
}

// The changed content of a file, with the mark at its beginning and its line endings as they were.
std::string Edited(std::string_view content, const std::vector<TextEdit>& edits, const fs::path& path) {
    // The mark is taken off before the search and put back at the end, so the edits see the text
    // without it.
    const std::string_view mark = content.starts_with(kUtf8Mark) ? kUtf8Mark : "";
    content.remove_prefix(mark.size());
    // The search works on "\n" alone, so an old_text with "\n" also fits a file with "\r\n". If
    // the file had "\r\n", all line ends are turned back afterwards, those of new_text included.
    std::string edited = ApplyEdits(NormalizeToLF(std::string(content)), edits, path.native());
    if (DetectLineEnding(content) == "\r\n") boost::replace_all(edited, "\n", "\r\n");
    return edited.insert(0, mark);
}

// `from`: the file as the agent reads it, which may be one that it shares with others.
std::string EditFile(const fs::path& from, const fs::path& path, const std::vector<TextEdit>& edits) {
    // Puts the path in front of errors from reading and writing. Edited stays outside, since it is
    // given the path itself.
    const auto explained = [&](const auto& work) {
        try {
            return work();
        } catch (const base::Error& error) {
            base::ThrowInternal(fmt::format("could not edit file: {}. {}", path.native(), error.what()));
        }
    };
    const std::string content = explained([&] {
        auto read = ReadToolFile(from);
        if (!read) base::ThrowInternal("no such file or directory");
        return *std::move(read);
    });
    // All edits are applied before the write begins, so a failure here leaves the file as it was.
    const std::string edited = Edited(content, edits, path);
    explained([&] { WriteToolFile(path, edited, FileMode::Keep); });
    return fmt::format("Successfully replaced {} block(s) in {}.", edits.size(), path.native());
}

}  // namespace

void AddEdit(Tools& tools, const BuiltinServices& services) {
    // The services are copied, but they are references: what they refer to must outlive the tool.
    const auto edit = [services](const ToolContext& context, const ToolCall& call) -> ToolResult {
        constexpr const char* kTitle = "Edit";
        std::vector<TextEdit> edits;
        try {
            edits = EditsFromCall(call);
        } catch (const base::Error& error) {
            // RunOnFile hasn't begun yet, so this failure has to be reported here.
            context.EmitToolResult(kTitle, NormalizeToolPath(call.Str("path")), error.what());
            return {.observation = error.what(), .hasFailed = true};
        }
        return RunOnFile({kTitle, "edit"}, context, call, [&](const fs::path& path) {
            std::string done;
            WithFileMutation(services, context, path, [&] {
                // The file that is read may lie elsewhere than the one that is written, so its
                // path is worked out from the argument separately. Reading belongs inside
                // WithFileMutation, together with the write that depends on it.
                done = EditFile(context.reach.CheckReadPath(NormalizeToolPath(call.Str("path"))), path, edits);
            });
            return done;
        });
    };
    tools.Register({.name = "edit",
                    .display = "edit",
                    .description =
                        "Change a file by exact text replacement. Each old_text is a short part of the original file "
                        "that occurs only once there. Merge changes of the same or nearby lines into one replacement.",
                    .params = {{"path", true, "", ""}, {"replacements", true, "array", "[{old_text, new_text}]"}},
                    .sequential = true,
                    .run = edit});
}

}  // namespace agents
