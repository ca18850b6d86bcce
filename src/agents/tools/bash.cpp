#include <fmt/format.h>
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
constexpr std::string_view kDangerous[] = {"rm -rf /",        "format ",      "mkfs",           "dd if=/dev/zero",
                                           "chmod 777 /",     "chown root /", ":(){ :|: & };:", "> /dev/sda",
                                           "mkfs.ext4 /dev/", "fdisk /dev/"};
constexpr std::string_view kSudo = "sudo ";
constexpr std::string_view kAllowedSudo[] = {"sudo apt update", "sudo apt install", "sudo apt upgrade",
                                             "sudo service",    "sudo systemctl",   "sudo docker"};

bool BeginsAllowedSudo(std::string_view text) {
    return std::ranges::any_of(kAllowedSudo, [&](std::string_view form) { return text.starts_with(form); });
}

void CheckCommandSafety(const std::string& command) {
    const std::string lower = base::Lower(command);
    for (const std::string_view pattern : kDangerous)
        if (lower.find(pattern) != lower.npos) base::ThrowInternal(fmt::format("检测到潜在危险操作: {}", pattern));
    for (std::size_t at = 0; (at = lower.find(kSudo, at)) != lower.npos; at += kSudo.size())
        if (!BeginsAllowedSudo(lower) || !BeginsAllowedSudo(std::string_view(lower).substr(at)))
            base::ThrowInternal(fmt::format("检测到sudo命令，需要额外确认: {}", command));
}

Clock::time_point DeadlineOf(std::int64_t seconds) {
    constexpr std::int64_t kMax = 365 * 24 * 3600;
    return seconds > 0 && seconds < kMax ? Clock::now() + std::chrono::seconds(seconds) : Clock::time_point::max();
}

scripts::Ended RunShell(scripts::Runner& runner, const ToolContext& context, const std::string& command,
                        std::int64_t timeout) {
    const auto deadline = DeadlineOf(timeout);
    try {
        CheckCommandSafety(command);
    } catch (const base::Error& error) {
        base::ThrowInternal(std::string("check command security failed: ") + error.what());
    }
    // Models write what bash understands.
    const std::string shell = runner.FindProgram("bash").value_or("sh");
    try {
        return runner.Processes().Run(CommandFor(runner, context, {shell, "-c", command}), deadline, context.stop);
    } catch (const base::Error& error) {
        base::ThrowInternal(std::string("start cmd failed: ") + error.what());
    }
}

// What is said of the end of a command, "" when it has succeeded.
std::string NoteOf(const scripts::Ended& ended, std::int64_t timeout) {
    using Why = scripts::Ended::Why;
    if (ended.why == Why::TimedOut) return fmt::format("Command timed out after {} seconds", timeout);
    if (ended.why == Why::Stopped) return "Command was stopped";
    if (ended.why == Why::Excess) return "Command was ended: " + ended.excess;
    if (ended.Succeeded()) return {};
    return fmt::format("Command exited with code {}", WIFEXITED(ended.status) ? WEXITSTATUS(ended.status) : -1);
}

std::string FormatCommandObservation(const scripts::Ended& ended, std::int64_t timeout) {
    const std::string_view output = base::Trim(ended.output);
    const std::string_view errors = base::Trim(ended.errors);
    std::string text(output);
    if (!output.empty() && !errors.empty()) text += '\n';
    text += errors;
    const std::string note = NoteOf(ended, timeout);
    if (!text.empty() && !note.empty()) text += "\n\n";
    text += note;
    return text.empty() ? "(no output)" : text;
}

}  // namespace

void AddBash(Tools& tools, const BuiltinServices& services) {
    const auto run = [&runner = services.runner](const ToolContext& context, const ToolCall& call) {
        const std::string command(base::Trim(call.Str("command")));
        const std::int64_t timeout = IntArg(call, "timeout");
        ToolResult result{.observation = {}, .argsSummary = Summary("command", command)};
        std::string error;
        try {
            result.observation = FormatCommandObservation(RunShell(runner, context, command, timeout), timeout);
        } catch (const base::Error& failure) {
            result.observation = error = failure.what();
        }
        context.EmitToolResult("Execute Command", command, error);
        return result;
    };
    tools.Register(
        {.name = "bash",
         .display = "bash",
         .description =
             "Execute a shell command in the working directory. Returns combined stdout and stderr unchanged. "
             "Optionally set timeout in seconds. A non-zero exit code is reported with the output. Programs that it "
             "leaves in the background end with it.{{#requires ask_followup_question}} For potentially destructive "
             "commands (like file deletions) or commands that could have significant side effects, you MUST ask the "
             "user for confirmation using ask_followup_question before proceeding.{{/requires}}",
         .params = {{"command", true, "", "The shell command to execute"},
                    {"timeout", false, "", "Timeout in seconds (optional, no default timeout)"}},
         .requires_ = {"ask_followup_question"},
         .run = run});
}

}  // namespace agents
