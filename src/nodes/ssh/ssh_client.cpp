/*
 * Runs a node's shell script and turns its end into the node's outcome. The constructor reads the
 * parameters and fetches the account; Run then either has ssh::RunScript send the script to the
 * other machine or, through RunHere, starts sh on a scratch file. Both ways get their text from
 * Script, which fills in the expressions, and pass the output of a success to Given, which accepts
 * only text.
 */
#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <optional>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "base/text/encoding.h"
#include "base/text/utf8.h"
#include "config/settings.h"
#include "engine/parameters/parameters.h"
#include "nodes/code/code_failure.h"
#include "nodes/code/filled_code.h"
#include "nodes/nodes.h"
#include "nodes/ssh/remote_script.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"
#include "scripts/scratch.h"
#include "workspace/bundle.h"

namespace nodes {
namespace {

// Applies to local scripts only; no such limit is passed on for a remote one.
constexpr std::chrono::seconds kLocalLimit{60};

// What isn't UTF-8 is a text of another encoding, or else a file: then nothing. Texts have no control characters but
// for blanks and those with which programs colour their words.
std::optional<std::string> TextIn(const std::string& printed) {
    // Valid UTF-8 is returned as it is, even with control characters in it; the check below
    // concerns decoded output only.
    if (base::IsUtf8(printed)) return printed;
    constexpr std::string_view kInTexts = "\a\b\t\n\v\f\r\x1b";
    std::string text = base::DecodeText(printed);
    // Where char is signed, the bytes of letters beyond ASCII are negative. Without the first
    // condition they would count as control characters.
    const auto is_of_file = [&](char c) { return c >= 0 && c < ' ' && kInTexts.find(c) == kInTexts.npos; };
    return std::ranges::any_of(text, is_of_file) ? std::nullopt : std::optional(std::move(text));
}

// Runs a shell script on another machine, or on the server itself.
class SshClient final : public engine::BaseApp {
public:
    SshClient(const engine::NodeSetup& setup, const config::CmdFlag& settings, accounts::Credentials& credentials,
              scripts::Runner& runner, workspace::HostKeys& host_keys)
        : BaseApp(setup),
          settings_(settings),
          runner_(runner),
          host_keys_(host_keys),
          is_local_(Settings().Flag("is_local")) {
        // An id of 0 or less leaves account_ empty, which is refused below; Run relies on an
        // account whenever is_local_ is false.
        const std::int64_t id = Settings().Integer("cred");
        // It never falls back on the project's default credential.
        if (!is_local_ && id > 0)
            account_ = credentials.Need<ssh::Account>(Execution().Record().project, "ssh", id, App().name);
        if (Settings().Text("script").empty()) Refuse("script is required", base::Because("empty").At("script"));
        if (!is_local_ && !account_) Refuse("cred is required", base::Because("no_credential").At("cred"));
    }

    engine::Outcome Run() override {
        if (is_local_) return RunHere();
        const ssh::Ended ended =
            ssh::RunScript(*account_, {.text = Script(), .holdsValues = HoldsValues()}, host_keys_, StopToken());
        if (ended.failure.empty()) return Given(ended.output);
        // Exit status 2 with "no such file" among the errors gives "exit status 2:no such file" as
        // the text to work on.
        const std::string text = scripts::ErrorText(fmt::format("{}:{}", ended.failure, ended.errors));
        // What was printed before the failure goes along, or an empty text if it was a file.
        return Fail(text, CodeFailure(text, "script", false)).HavingPrinted(TextIn(ended.output).value_or(""));
    }

private:
    // Shared by local and remote runs. A file as output is a failure without retry, since the
    // script itself has to change.
    static engine::Outcome Given(const std::string& printed) {
        if (const auto text = TextIn(printed)) return Done(json::Value(*text));
        return Fail("the script has printed a file, which no text can hold: fetch it by \"base64 FILE\"",
                    base::Because("printed_file").At("script"))
            .WithoutRetry();
    }

    engine::Outcome RunHere() {
        if (settings_.isCloudQuenriftHost) return Fail(std::string(base::codes::kPermissionDenied));
        scripts::Command command = runner_.CommandFor(Execution().Record().project, {"sh"});
        scripts::Scratch scratch(command.ownFolders.back(), Execution().Uid(), command.user);
        // With Windows line ends, sh would take the carriage return as part of the last word:
        // "ls\r\n" has to become "ls\n".
        command.arguments.push_back(scratch.AddFile(".sh", boost::replace_all_copy(Script(), "\r\n", "\n")));
        try {
            scripts::Ended ended =
                runner_.RunCommand(command, std::chrono::steady_clock::now() + kLocalLimit, StopToken());
            if (ended.Succeeded()) return Given(ended.output);
            Error("executeScriptLocal" + ended.Failure());
            return Fail(
                ended.Failure(),
                CodeFailure(ended.errors.empty() ? ended.Failure() : scripts::ErrorText(ended.errors), "script", true),
                json::Value(TextIn(ended.output).value_or("")));
        } catch (const base::Error& error) {
            Error(fmt::format("executeScriptLocal{}", error.what()));
            throw;
        }
    }

    // The values of expressions stay values, unless a single expression is the whole script.
    bool HoldsValues() const {
        // "echo {{x}}" holds a value. For "{{x}}" alone, or without a template, this is false, and
        // Script takes the setting's finished text as code.
        const workflows::Template* script = engine::TemplateOf(Node(), "script");
        return script && !script->IsWhole();
    }
    std::string Script() const {
        if (!HoldsValues()) return Settings().Text("script");
        // The pointer can be followed without a check because HoldsValues has just found the
        // template.
        const workflows::Template& script = *engine::TemplateOf(Node(), "script");
        return FilledCode(scripts::Language::Shell, script, ValuesOf(script));
    }

    // The node keeps references only, so these services must outlive it.
    const config::CmdFlag& settings_;
    scripts::Runner& runner_;
    workspace::HostKeys& host_keys_;
    const bool is_local_;
    std::optional<ssh::Account> account_;
};

}  // namespace

void AddSshClient(engine::Factory& factory, const Services& services) {
    factory.Add<SshClient>("ssh-client", services.settings, services.accounts.credentials, services.scripts.runner,
                           services.workspace.hostKeys);
}

}  // namespace nodes
