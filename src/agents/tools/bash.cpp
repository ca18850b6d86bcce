/*
 * Runs a shell command for an agent and turns its end into text that the model can read. The
 * registered function trims the command and works out its timeout; RunShell checks the command,
 * starts it with the rights of the person and passes output on to whoever watches; the formatting
 * then joins output, errors and a note on how it ended. A base::Error on this way becomes the
 * observation of a failed result instead of leaving the tool.
 */
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <re2/re2.h>
#include <sys/wait.h>

#include <algorithm>
#include <chrono>

#include "agents/tools/arguments.h"
#include "agents/tools/builtin_tools.h"
#include "agents/tools/commands.h"
#include "base/error.h"
#include "base/text/values.h"
#include "scripts/runner.h"

namespace agents {
namespace {

using Clock = std::chrono::steady_clock;

// No protection, since it misses much: it keeps a model from obvious mistakes.
constexpr std::string_view kDangerous[] = {"rm -rf /",     "mkfs",           "dd if=/dev/zero", "chmod 777 /",
                                           "chown root /", ":(){ :|: & };:", "> /dev/sda",      "fdisk /dev/"};
constexpr std::string_view kSudo = "sudo ";
constexpr std::string_view kAllowedSudo[] = {"sudo apt update", "sudo apt install", "sudo apt upgrade",
                                             "sudo service",    "sudo systemctl",   "sudo docker"};

// Only the beginning is compared, so whatever follows an allowed form, such as the name of a
// package, is accepted.
bool BeginsAllowedSudo(std::string_view text) {
    return std::ranges::any_of(kAllowedSudo, [&](std::string_view form) { return text.starts_with(form); });
}

// The message ends up as the observation, so it tells the model what it can do instead.
[[noreturn]] void Refuse(std::string_view pattern) {
    base::ThrowInternal(
        fmt::format("Refused: \"{}\" may destroy data. If the user wants that, ask them to run it themselves. If it is "
                    "only part of a text, write that to a file with another tool.",
                    pattern));
}

// Throws at the first match and otherwise does nothing. Everything is compared in lower case and
// as a part of the text, so "rm -rf /" is also found in "rm -rf /tmp/x".
void CheckCommandSafety(const std::string& command) {
    const std::string lower = base::Lower(command);
    for (const std::string_view pattern : kDangerous)
        if (lower.find(pattern) != lower.npos) Refuse(pattern);
    // Only where it would format a disk: it is an option of many programs, and a word of many texts.
    static const RE2 kFormat(R"((?:^|[;&|(`\n])\s*(?:sudo )?format (?:[^;&|\n]* )?(?:[a-z]:|/dev/))");
    // "format c:" and "ls; format /q d:" match, while "echo format c:" doesn't, because there the
    // word doesn't begin a command.
    if (RE2::PartialMatch(lower, kFormat)) Refuse("format ");
    // Each "sudo " must begin an allowed form, and so must the command as a whole: "sudo apt
    // update && sudo apt install x" passes, "cd /x && sudo apt update" doesn't. A command without
    // the word never enters the loop.
    for (std::size_t at = 0; (at = lower.find(kSudo, at)) != lower.npos; at += kSudo.size())
        if (!BeginsAllowedSudo(lower) || !BeginsAllowedSudo(std::string_view(lower).substr(at)))
            base::ThrowInternal(fmt::format(
                "Refused: sudo may only begin a command, and one of these: {}. Do it without sudo, or ask the "
                "user to run it. If the word is only part of a text, write that to a file with another tool.",
                fmt::join(kAllowedSudo, ", ")));
}

// In bytes, for all pieces of one command together: 16384. The observation is formed from the
// ended command and doesn't depend on this.
constexpr std::size_t kMaxWatched = std::size_t(16) << 10;

// Whoever watches sees that it gets on. A slow reader must not hold it up, so there is an end to it.
scripts::Processes::Listener ListenerOf(const ToolContext& context, const ToolCall& call) {
    if (!context.outputEmitter) return {};
    // `left` lives on from piece to piece. With 10 left, a piece of 16 is cut to 10, and later
    // ones become empty and aren't passed on. The context and the call are held by reference, so
    // the listener must not outlive them.
    return [&, left = kMaxWatched](std::string_view piece) mutable {
        piece = piece.substr(0, left);
        left -= piece.size();
        if (!piece.empty()) context.outputEmitter(call, piece);
    };
}

scripts::Ended RunShell(scripts::Runner& runner, const ToolContext& context, const ToolCall& call,
                        const std::string& command, std::chrono::seconds timeout) {
    // A timeout of 0 means no deadline. SecondsArg allows at most 1e9 seconds, which keeps the sum
    // within the range of the clock.
    const auto deadline = timeout.count() > 0 ? Clock::now() + timeout : Clock::time_point::max();
    // Outside the try block, so that a refusal doesn't read as a failure to start.
    CheckCommandSafety(command);
    // Models write what bash understands.
    const std::string shell = runner.FindProgram("bash").value_or("sh");
    try {
        // The command is a single argument of the shell and needs no quoting here.
        return runner.Processes().Run(CommandFor(runner, context, {shell, "-c", command}), deadline, context.stop,
                                      ListenerOf(context, call));
    } catch (const base::Error& error) {
        base::ThrowInternal(std::string("start cmd failed: ") + error.what());
    }
}

// What is said of the end of a command, "" when it has succeeded.
std::string NoteOf(const scripts::Ended& ended, std::chrono::seconds timeout) {
    using Why = scripts::Ended::Why;
    // The reasons for which a command was ended come before its status, which would only show the
    // effect of that.
    if (ended.why == Why::TimedOut) return fmt::format("Command timed out after {} seconds", timeout.count());
    if (ended.why == Why::Stopped) return "Command was stopped";
    if (ended.why == Why::Excess) return "Command was ended: " + ended.excess;
    if (ended.Succeeded()) return {};
    // An exit code exists only when the process exited by itself; for one that a signal ended, -1
    // stands in.
    return fmt::format("Command exited with code {}", WIFEXITED(ended.status) ? WEXITSTATUS(ended.status) : -1);
}

// With output "a", errors "b" and exit code 1 the text is "a", "b" on the next line, then an empty
// line and the note. Separators appear only between parts that aren't empty, and a silent success
// gives kNoOutput.
std::string FormatCommandObservation(const scripts::Ended& ended, std::chrono::seconds timeout) {
    const std::string_view output = base::Trim(ended.output);
    const std::string_view errors = base::Trim(ended.errors);
    std::string text(output);
    if (!output.empty() && !errors.empty()) text += '\n';
    text += errors;
    const std::string note = NoteOf(ended, timeout);
    if (!text.empty() && !note.empty()) text += "\n\n";
    text += note;
    return text.empty() ? std::string(kNoOutput) : text;
}

}  // namespace

void AddBash(Tools& tools, const BuiltinServices& services) {
    // Keeps a reference to the runner alone, which must live as long as the registered tool.
    const auto run = [&runner = services.runner](const ToolContext& context, const ToolCall& call) {
        const std::string command(base::Trim(call.Str("command")));
        ToolResult result{.observation = {}, .argsSummary = Summary("command", command)};
        std::string error;
        try {
            // Inside the try block because a timeout that can't be read throws.
            const std::chrono::seconds timeout = TimeoutOf(context, call);
            const scripts::Ended ended = RunShell(runner, context, call, command, timeout);
            result.observation = FormatCommandObservation(ended, timeout);
            result.hasFailed = !ended.Succeeded();
        } catch (const base::Error& failure) {
            result.observation = error = failure.what();
            result.hasFailed = true;
        }
        // `error` is set only when the command was refused or couldn't be run. One that ran and
        // exited with another code than 0 is a failed result, but has no error here.
        context.EmitToolResult("Execute Command", command, error);
        return result;
    };
    tools.Register(
        {.name = "bash",
         .display = "bash",
         .description =
             "Run a shell command in the working directory. Returns stdout and stderr, and an exit code other than 0. "
             "Programs that it leaves in the background end with it. Its output stays in the conversation and is paid "
             "for again with each further step: print only what you need. Save a web page or another long result to a "
             "file, and cut the part out of it by grep, sed or a script.{{#requires ask_followup_question}} Before a "
             "command that may destroy something or has other grave effects, you MUST ask the user to confirm it with "
             "ask_followup_question.{{/requires}}",
         .params = {{"command", true}, {"timeout", false, "", "In seconds. Give one to what takes more than an hour."}},
         .requires_ = {"ask_followup_question"},
         .run = run});
}

}  // namespace agents
