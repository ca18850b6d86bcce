/*
 * Runs a node's script in the cloud and gives its answer as JSON. NewCloudScript picks the runtime
 * by the language setting, BeforeRun settles the code, and Run derives the function's name from
 * it. The same script thus finds its function again on the next run, while a changed one gets
 * another. CallCloudFunction makes the call and is handed the means to create the function.
 */
#include "nodes/scripts/cloud_script.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "engine/parameters/parameters.h"
#include "nodes/code/filled_code.h"
#include "nodes/code/params.h"
#include "nodes/scripts/cloud_call.h"
#include "workspace/bundle.h"
#include "workspace/serverless/cloud_functions.h"
#include "workspace/serverless/deployments.h"
#include "workspace/snippets.h"

namespace nodes {
namespace {

using scripts::Language;

struct Runtime {
    std::string_view name;  // the service's own
    Language language;
    std::string_view extension;
};
// The names are matched exactly, so "python3.9" finds nothing. The nodes keep references to these
// entries, which last as long as the program.
constexpr Runtime kRuntimes[] = {
    {"Python3.7", Language::Python, "py"},
    {"Python3.9", Language::Python, "py"},
    {"Nodejs14.18", Language::JavaScript, "js"},
    {"Nodejs16.13", Language::JavaScript, "js"},
    {"Nodejs18.15", Language::JavaScript, "js"},
    {"Php7.4", Language::Php, "php"},
    {"Php8.0", Language::Php, "php"},
};

// Runs code in a cloud function of its own, which the first run of that code creates.
class CloudScript final : public engine::BaseApp {
public:
    CloudScript(const engine::NodeSetup& setup, const Runtime& runtime, workspace::Bundle& workspace)
        : BaseApp(setup), runtime_(runtime), workspace_(workspace) {
        const std::string type = Settings().Text("type");
        if (type != "cmd" && type != "file")
            throw base::Error(base::codes::kInvalidParams, "invalid param type, only cmd/file is required");
        // Values up to 0.1 count as not set and keep the 10 seconds. The next check refuses
        // whatever Integer makes 0 or less.
        if (Settings().Number("timeout") > 0.1) seconds_ = Settings().Integer("timeout");
        if (seconds_ <= 0) Refuse("timeout should be > 0", base::Because("no_time").At("timeout"));
    }

    // Run hashes, names and sends code_, so it has to be filled by then.
    void BeforeRun() override { code_ = Code(); }

    engine::Outcome Run() override {
        const runs::Execution& run = Execution().Record();
        // Whatever differs needs a function of its own.
        const std::string digest = base::MD5(fmt::format("{}\n{}\n{}", runtime_.name, seconds_, code_));
        // funcName joins the user with the digest of runtime, limit and code: a limit of 20
        // instead of 10 leads to another function, and so does another user. md5 covers the code
        // alone.
        const workspace::AppServerless function{
            .project = run.project,
            .user = run.user,
            .workflowId = run.workflowId,
            .mode = run.mode,
            .nodeId = App().instId,
            .name = App().name,
            .funcName = workspace::CloudFunctions::NameOf(fmt::format("{}_{}", run.user, digest)),
            .code = code_,
            .md5 = base::MD5(code_)};
        // Only handed over here. It refers to locals of Run, which is fine because the call is
        // over before Run returns.
        const auto create = [&] {
            workspace_.deployments.CreateScriptFunction(function, std::string(runtime_.name), runtime_.extension,
                                                        seconds_, StopToken());
        };
        const CloudCall call{.function = function.funcName,
                             .event = CloudParams(ParamsOf(Settings())),
                             .limit = std::chrono::seconds(seconds_),
                             .create = create};
        return Done(engine::StrToJsonObj(
            CallCloudFunction(workspace_.cloudFunctions, call, StopToken(), "ScriptApp can not be nil")));
    }

private:
    std::string Code() const {
        const std::string snippet = Settings().Text("snippet");
        // Any other operation leaves the snippet aside, and the node's own code is run.
        if (!snippet.empty() && Settings().Text("snippet_operation") == "reference")
            return workspace_.snippets.CodeToRun(Execution().Record().project, snippet);
        const workflows::Template* code = engine::TemplateOf(Node(), "code");
        // Only a template that isn't whole goes through FilledCode, which gets the language
        // together with the values.
        if (!code || code->IsWhole()) return Settings().Text("code");
        return FilledCode(runtime_.language, *code, ValuesOf(*code));
    }

    const Runtime& runtime_;
    workspace::Bundle& workspace_;
    std::int64_t seconds_ = 10;
    std::string code_;
};

}  // namespace

// Gives nullptr for a language that isn't in kRuntimes, so the caller has to check. The setting is
// read from `setup`, as there is no node yet.
std::unique_ptr<engine::BaseApp> NewCloudScript(const engine::NodeSetup& setup, workspace::Bundle& workspace) {
    const std::string language = engine::Settings(setup.parameters).Text("language");
    const auto runtime = std::ranges::find(kRuntimes, language, &Runtime::name);
    if (runtime == std::end(kRuntimes)) return nullptr;
    return std::make_unique<CloudScript>(setup, *runtime, workspace);
}

}  // namespace nodes
