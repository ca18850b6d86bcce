#include <fmt/format.h>

#include <algorithm>
#include <variant>

#include "base/files.h"
#include "engine/parameters.h"
#include "engine/path.h"
#include "nodes/nodes.h"
#include "nodes/scripts/shell_code.h"
#include "scripts/runner.h"
#include "workspace/snippets.h"

namespace nodes {
namespace {

using scripts::Embedded;
using scripts::Ended;
using scripts::Language;

// The ways to run code, by the names under which settings know them.
struct Way {
    std::string_view name;
    std::variant<Language, Embedded> how;
};
constexpr Way kWays[] = {
    {"python3", Language::Python},
    {"javascript", Language::JavaScript},
    {"javascript_vm", Embedded::JavaScript},
    {"php", Language::Php},
    {"shell", Language::Shell},
    {"lua_vm", Embedded::Lua},
    {"go_vm", Language::GoVm},
    {"go", Language::Go},
};

constexpr std::int64_t kUsualSeconds = 60;
constexpr std::int64_t kMostLuaSeconds = 28800;

void ReplaceAll(std::string& text, std::string_view old, std::string_view replacement) {
    for (std::size_t at = text.find(old); at != std::string::npos; at = text.find(old, at + replacement.size()))
        text.replace(at, old.size(), replacement);
}

// Runs code that its author wrote, or a stored snippet. What it prints or returns is the output.
class Script final : public engine::BaseApp {
public:
    Script(const engine::NodeSetup& setup, scripts::Runner& runner, workspace::Snippets& snippets,
           accounts::EnvVars& environment)
        : BaseApp(setup), runner_(runner), snippets_(snippets), environment_(environment), way_(WayOf()) {
        if (Settings().Text("snippet_operation") == "reference") snippet_ = Settings().Text("snippet");
        const std::string type = Settings().Text("type");
        params_as_files_ = type == "file" && !Is(Language::Shell);
        ReadParams();
        if (Is(Embedded::Lua)) {
            CheckLua();
            return;
        }
        if (type != "cmd" && type != "file" && App().template_ != "shell-script")
            throw base::Error(base::codes::kInvalidParams, "invalid param type, only cmd/file is required");
        if (Is(Language::Python)) CheckPython();
        const double seconds = Settings().Number("timeout");
        seconds_ = seconds > 0.1 ? Settings().Integer("timeout") : kUsualSeconds;
        if (seconds_ <= 0 && App().template_ != "shell-script") Refuse("timeout should be > 0");
    }

    engine::Outcome Run() override {
        const std::string file = snippet_.empty() ? "" : snippets_.FileToRun(Execution().About().project, snippet_);
        if (const auto* language = std::get_if<Embedded>(&way_.how)) return Evaluate(*language, file);
        const auto language = std::get<Language>(way_.how);
        std::string printed = runner_.Run({.language = language,
                                           .code = file.empty() ? Code() : "",
                                           .file = file,
                                           .params = params_,
                                           .paramsAsFiles = params_as_files_,
                                           .limit = Limit(),
                                           .project = Execution().About().project,
                                           .name = Execution().Uid() + "#" + App().instId},
                                          StopToken());
        return Done(engine::StrToJsonObj(std::move(printed)));
    }

private:
    template <class T>
    bool Is(T how) const {
        return way_.how == std::variant<Language, Embedded>(how);
    }

    const Way& WayOf() const {
        const std::string_view kind = App().template_;
        std::string name = Settings().Text("language");
        if (kind == "python-script") name = "python3";
        if (kind == "javascript-script" && name != "javascript_vm") name = "javascript";
        if (kind == "php-script") name = "php";
        if (kind == "shell-script") name = "shell";
        if (kind == "lua-function") name = "lua_vm";
        const auto way = std::ranges::find(kWays, name, &Way::name);
        if (way == std::end(kWays)) throw base::Error(base::codes::kInvalidParams, "invalid language " + name);
        return *way;
    }

    // A whole list may come from one expression.
    void ReadParams() {
        const json::Value list = engine::StrToJsonObj(Settings().Text("params"));
        if (!list.is_array()) return;
        for (const json::Value& param : list.get_array()) params_.push_back(engine::TextOf(param));
    }

    void CheckPython() const {
        const std::string code = Settings().Text("code");
        for (const std::string_view word : {"os.environ", "func_globals"})
            if (code.find(word) != std::string::npos) Refuse(fmt::format("can not use dangerous function: {}", word));
    }

    void CheckLua() {
        seconds_ = Settings().Integer("timeout");
        if (seconds_ < 1 || seconds_ > kMostLuaSeconds) Refuse("timeout should be > 0 && < 8 hours");
        if (snippet_.empty() && Settings().Text("code").empty()) Refuse("code should be set");
    }

    std::chrono::seconds Limit() const { return std::chrono::seconds(std::min(seconds_, std::int64_t(1) << 31)); }

    // What callers send must not become code. The engine keeps it within usual quotes; some languages need more.
    std::string Code() const {
        const auto& node = Execution().NodeOf(Instance());
        const auto found = std::ranges::find(node.expressions, "code", &workflows::Definition::Parameter::key);
        const auto* code = found == node.expressions.end() ? nullptr : std::get_if<workflows::Template>(&found->value);
        const bool has_templates = Is(Language::JavaScript) || Is(Embedded::JavaScript) || Is(Language::Php);
        if (!code || code->IsWhole() || !(has_templates || Is(Language::Shell))) return Settings().Text("code");

        std::vector<std::string> values;
        std::string script;
        {
            const std::lock_guard lock(Execution().mutex);
            const engine::Scope scope{.run = Execution(), .instance = Instance(), .environment = environment_};
            for (const auto& piece : code->pieces) {
                if (!piece.isExpression) {
                    script += piece.text;
                } else if (Is(Language::Shell)) {
                    values.push_back(engine::GetParsedParameters({{piece}}, scope));
                } else {
                    std::string value = engine::GetParsedParameters({{{}, piece}}, scope);
                    ReplaceAll(value, "${", "\\${");
                    if (!Is(Language::Php)) ReplaceAll(value, "`", "\\`");
                    script += value;
                }
            }
        }
        return Is(Language::Shell) ? ShellCode(*code, values) : script;
    }

    engine::Outcome Evaluate(Embedded language, const std::string& file) {
        scripts::Job job{.code = file.empty() ? Code() : base::ReadFile(file).value_or("")};
        for (std::size_t at = 0; at < params_.size(); ++at) job.parameters[fmt::format("argv{}", at)] = params_[at];
        auto [why, returned] =
            runner_.Evaluate(language, std::move(job), Limit(), Execution().About().project, StopToken());
        if (why == Ended::Why::Stopped) return Fail(std::string(scripts::Runner::kCanceled));
        if (why == Ended::Why::TimedOut)
            return Fail(language == Embedded::Lua ? "context deadline exceeded"
                                                  : std::string(scripts::Runner::kTimeout));
        if (!returned.error.empty()) return Fail(std::move(returned.error));
        if (returned.mayHoldJson) return Done(engine::StrToJsonObj(std::string(returned.value.as_string())));
        return Done(std::move(returned.value));
    }

    scripts::Runner& runner_;
    workspace::Snippets& snippets_;
    accounts::EnvVars& environment_;
    const Way& way_;
    std::string snippet_;  // the path of the stored file to run in place of the code
    std::vector<std::string> params_;
    bool params_as_files_ = false;
    std::int64_t seconds_ = 0;
};

}  // namespace

void AddScript(engine::Factory& factory, const Services& services) {
    for (const char* kind :
         {"python-script", "javascript-script", "php-script", "shell-script", "script-task", "lua-function"})
        factory.Add<Script>(kind, services.scripts, services.snippets, services.environment);
}

}  // namespace nodes
