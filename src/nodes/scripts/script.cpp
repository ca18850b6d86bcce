/*
 * Runs code in one of several languages, written in the node or stored as a snippet, and makes its
 * output the node's output. The constructor reads and checks the settings, BeforeRun fetches the
 * code, and Run passes both to the runner and sorts out what went wrong. Run uses the code up, so
 * each Run needs a BeforeRun ahead of it. One node kind first asks for a cloud version of the
 * script and falls back to the local one, and NewScript gives the local one to nodes that run
 * several scripts.
 */
#include "nodes/scripts/script.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

#include "base/log/log.h"
#include "base/not_begun.h"
#include "engine/parameters/parameters.h"
#include "nodes/code/code_failure.h"
#include "nodes/code/filled_code.h"
#include "nodes/code/params.h"
#include "nodes/nodes.h"
#include "nodes/scripts/cloud_script.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"
#include "workspace/bundle.h"
#include "workspace/snippets.h"

namespace nodes {
namespace {

using scripts::Language;

// By the names under which settings know them.
constexpr std::pair<std::string_view, Language> kLanguages[] = {
    {"python3", Language::Python},
    {"javascript", Language::JavaScript},
    {"javascript_vm", Language::JavaScriptVm},
    {"php", Language::Php},
    {"shell", Language::Shell},
    {"lua_vm", Language::Lua},
    {"go_vm", Language::GoVm},
    {"go", Language::Go},
};

constexpr std::int64_t kDefaultSeconds = 60;
// 8 hours of 3600 seconds each.
constexpr std::int64_t kMaxLuaSeconds = 28800;
// Keeps the limit within 64 bits even when it is counted in nanoseconds, where it comes to about
// 2.1e18.
constexpr std::int64_t kMaxSeconds = std::int64_t(1) << 31;

// A language's names in log lines.
struct LogWords {
    std::string_view name;
    std::string_view program;  // empty: an embedded interpreter runs it
    std::string_view failure = "return Output error:";
};

LogWords LogWordsOf(Language language) {
    switch (language) {
        case Language::Python: return {"python", "python3"};
        case Language::JavaScript: return {"js", "node"};
        case Language::Php: return {"php", "php"};
        case Language::Shell: return {"shell", "sh"};
        case Language::Go: return {"go", "go run"};
        case Language::GoVm: return {"go", "", "go vm eval error:"};
        case Language::JavaScriptVm: return {"js", ""};
        case Language::Lua: break;
    }
    // Lua stands outside the switch so that the function returns something on every path. Its
    // failure text is empty, so its errors are logged without words in front.
    return {"lua", "", ""};
}

// Runs code that its author wrote, or a stored snippet. What it prints or returns is the output.
class Script final : public engine::BaseApp {
public:
    Script(const engine::NodeSetup& setup, scripts::Runner& runner, workspace::Snippets& snippets)
        : BaseApp(setup), runner_(runner), snippets_(snippets) {
        const std::string type = Settings().Text("type");
        // These two kinds go without a "type"; the others have to say "cmd" or "file".
        const bool needs_type = App().template_ != "shell-script" && App().template_ != "lua-function";
        if (needs_type && type != "cmd" && type != "file")
            throw base::Error(base::codes::kInvalidParams, "invalid param type, only cmd/file is required");
        language_ = ReadLanguage();
        // A shell script doesn't get its parameters as files, even when the type is "file".
        params_as_files_ = type == "file" && language_ != Language::Shell;
        // Stays empty for any other operation, and an empty path means that the "code" setting is
        // run.
        if (Settings().Text("snippet_operation") == "reference") snippet_ = Settings().Text("snippet");
        if (language_ == Language::Python) CheckPython();
        seconds_ = Settings().Integer("timeout");
        // An expression may give nothing.
        const bool is_blank = Settings().Trimmed("timeout").empty();
        // A blank timeout gives 60 seconds in every language. In the others 0 or -5 gives 60 as
        // well, but Lua keeps such a number, and CheckLua then refuses it.
        if (is_blank || (language_ != Language::Lua && Settings().Number("timeout") <= 0.1)) seconds_ = kDefaultSeconds;
        // Both checks need seconds_ in its final state, and CheckLua also needs snippet_, so they
        // come last.
        if (language_ == Language::Lua) CheckLua();
        else if (seconds_ <= 0 && language_ != Language::Shell)
            Refuse("timeout should be > 0", base::Because("no_time").At("timeout"));
    }

    void BeforeRun() override {
        // A snippet is looked up under the project of the run, and this happens anew at each call
        // because Run moves code_ away.
        code_ = snippet_.empty() ? Code() : snippets_.CodeToRun(Execution().Record().project, snippet_);
    }

    engine::Outcome Run() override {
        // The name joins the run, the node, its index and its loop index: "r7", "a1", 0 and 2 give
        // "r7#a1#0#2".
        scripts::Script script{.language = language_,
                               .params = ParamsOf(Settings()),
                               .paramsAsFiles = params_as_files_,
                               .limit = std::chrono::seconds(std::min(seconds_, kMaxSeconds)),
                               .project = Execution().Record().project,
                               .name = fmt::format("{}#{}#{}#{}", Execution().Uid(), App().instId, Instance().index,
                                                   Instance().loopIndex)};
        // Leaves code_ without its text, so a second Run has to wait for another BeforeRun.
        script.code = std::move(code_);
        if (!snippet_.empty()) script.file = snippets_.FileOf(snippet_);
        const LogWords words = LogWordsOf(language_);
        // The parameters are joined only if someone will see the line. Languages with an embedded
        // interpreter have no command to show. The precision in the format cuts the parameters
        // after 1000 characters.
        if (!words.program.empty() && base::log::Enabled(base::log::Level::Debug))
            Debug(fmt::format("'{} {} {:.1000}'", words.program, script.file.empty() ? script.name : script.file,
                              engine::ForLog(Node(), fmt::format("{}", fmt::join(script.params, " ")))));
        try {
            auto [value, may_hold_json] = runner_.Run(script, StopToken());
            Debug(fmt::format("{} script done...", words.name));
            // as_string throws unless the value is a string, so the flag may be set only for text.
            return Done(may_hold_json ? engine::StrToJsonObj(std::string(value.as_string())) : std::move(value));
        } catch (const base::NotBegun&) {
            // Goes on to the caller, which can try again later: MultiScript waits and calls
            // BeforeRun and Run once more.
            throw;
        } catch (const base::Error& error) {
            const std::string_view text = error.what();
            if (text == scripts::kCanceled) Warn(fmt::format("{} script receive stop signal", words.name));
            // These two texts are fixed, so they are logged as they stand. Any other may quote
            // what the script worked with and goes through ForLog.
            if (text == scripts::kCanceled || text == scripts::kTimeout) Error(text);
            else Error(fmt::format("{}{}", words.failure, engine::ForLog(Node(), text)));
            // Null for an error of another type, in which case nothing counts as printed.
            const auto* const failure = dynamic_cast<const scripts::ScriptFailure*>(&error);
            // Blame gets the whole error and not the shortened text, because CodeFailure takes the
            // line from the interpreter's words.
            return Fail(WithoutLine(text), Blame(error)).HavingPrinted(failure ? failure->printed : "");
        }
    }

private:
    // The reason that comes with the error is kept, and only its setting is filled in where the
    // author can act on it. Without one, CodeFailure reads the text. Line numbers help only if the
    // code stands in the node, so a stored snippet goes without them.
    base::Reason Blame(const base::Error& error) const {
        const std::string_view code_setting = snippet_.empty() ? "code" : "snippet";
        base::Reason reason = base::ReasonOf(error);
        if (reason.empty()) return CodeFailure(error.what(), code_setting, snippet_.empty());
        if (reason.code == "too_slow") reason.setting = "timeout";
        if (reason.code == "no_handler") reason.setting = code_setting;
        return reason;
    }

    Language ReadLanguage() const {
        // A language fixed by the node's type wins over the setting.
        std::string name = Node().type->language.empty() ? Settings().Text("language") : Node().type->language;
        // Here anything but "javascript_vm", even an empty setting, means "javascript". In the
        // other kinds an unknown name is refused below.
        if (App().template_ == "javascript-script" && name != "javascript_vm") name = "javascript";
        for (const auto& [known, language] : kLanguages)
            if (known == name) return language;
        throw base::Error(base::codes::kInvalidParams, "invalid language");
    }

    // The values of expressions are not code, unless a single expression is the whole script.
    void CheckPython() const {
        const workflows::Template* written = engine::TemplateOf(Node(), "code");
        const std::string code =
            (written && written->IsWhole() ? Settings() : engine::Settings(Node().parameters)).Text("code");
        for (const std::string_view word : {"os.environ", "func_globals"})
            if (code.find(word) != std::string::npos)
                Refuse(fmt::format("can not use dangerous function: {}", word),
                       base::Because("forbidden").At("code").With("name", word));
    }

    void CheckLua() const {
        // Both ends are allowed: 1 and 28800 pass, 0 and 28801 don't.
        if (seconds_ < 1 || seconds_ > kMaxLuaSeconds)
            Refuse("timeout should be > 0 && < 8 hours", base::Because("no_time").At("timeout"));
        if (snippet_.empty() && Settings().Text("code").empty())
            Refuse("code should be set", base::Because("empty").At("code"));
    }

    // In the setting the engine has pasted the values as they are, which doesn't keep them from becoming code.
    // Code that is one expression as a whole is meant to be code.
    std::string Code() const {
        const workflows::Template* code = engine::TemplateOf(Node(), "code");
        // Code such as "{{x}}" alone is taken with its value in place. In "print({{x}})" the
        // expression is only a part, so FilledCode puts the value in by the rules of the language.
        if (!code || code->IsWhole()) return Settings().Text("code");
        return FilledCode(language_, *code, ValuesOf(*code));
    }

    scripts::Runner& runner_;
    workspace::Snippets& snippets_;
    Language language_ = Language::Python;
    std::string snippet_;  // the path of the stored file to run in place of the code
    std::string code_;
    bool params_as_files_ = false;
    std::int64_t seconds_ = 0;
};

// Runs a script in the language of its author's choice, on this machine or in the cloud.
class ScriptTask final : public engine::BaseApp {
public:
    ScriptTask(const engine::NodeSetup& setup, scripts::Runner& runner, workspace::Bundle& workspace)
        : BaseApp(setup), script_(NewCloudScript(setup, workspace)) {
        // Only made when there is no cloud version, so the checks in Script's constructor apply to
        // local runs alone.
        if (!script_) script_ = std::make_unique<Script>(setup, runner, workspace.snippets);
    }

    // The inner script does the preparing and the running. Both calls have to be passed on, as Run
    // relies on the code that BeforeRun fetched.
    void BeforeRun() override { script_->BeforeRun(); }
    engine::Outcome Run() override { return script_->Run(); }

private:
    std::unique_ptr<engine::BaseApp> script_;
};

}  // namespace

// Makes a Script directly, without asking for a cloud version, and lets other files use the class
// although it is hidden in this one. The caller has to call BeforeRun before Run itself.
std::unique_ptr<engine::BaseApp> NewScript(const engine::NodeSetup& setup, scripts::Runner& runner,
                                           workspace::Snippets& snippets) {
    return std::make_unique<Script>(setup, runner, snippets);
}

void AddScript(engine::Factory& factory, const Services& services) {
    // These kinds share one class, which tells them apart by the node's type and template.
    for (const char* kind : {"python-script", "javascript-script", "php-script", "shell-script", "lua-function"})
        factory.Add<Script>(kind, services.scripts.runner, services.workspace.snippets);
    // Takes the whole workspace and not just the snippets, because NewCloudScript needs it.
    factory.Add<ScriptTask>("script-task", services.scripts.runner, services.workspace);
}

}  // namespace nodes
