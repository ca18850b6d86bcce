#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "config/catalogues.h"
#include "nodes/nodes.h"
#include "workflows/bindings/mcp.h"

namespace nodes {
namespace {

// Begins a run that an agent started by calling one of the workflow's tools. Only the branch of that tool follows.
class McpTrigger final : public engine::BaseApp {
public:
    McpTrigger(const engine::NodeSetup& setup, accounts::Languages& languages, const config::Catalogues& texts)
        : BaseApp(setup), saved_(App().parameters) {
        if (saved_.Text("name").empty()) Refuse("name required", base::Because("incomplete"));
        if (Execution().IsTest() && Execution().Record().workflowId == 0)
            Refuse(texts.Text(languages.GetLanguage(Execution().Record().user), "save_workflow_first_notice"));
    }

    engine::Outcome Run() override {
        json::Value call = Execution().IsTest() ? engine::StrToJsonObj(saved_.Text("debug")) : TriggerData();
        const auto tool = FindTool(call);
        return tool ? GoTo(*tool, std::move(call)) : EndBranch(std::move(call));
    }

private:
    std::optional<int> FindTool(const json::Value& call) const {
        boost::system::error_code missing;
        const json::Value* name = call.find_pointer("/params/name", missing);
        if (!name || !name->is_string()) return std::nullopt;
        for (const int next : Execution().NodeOf(Instance()).next) {
            if (next == workflows::Definition::kUnknown) continue;
            const workflows::AppData& app = *Execution().Definition().At(next).app;
            if (app.template_ == workflows::kMcpTool &&
                engine::Settings(app.parameters).Trimmed("name") == std::string_view(name->get_string()))
                return next;
        }
        return std::nullopt;
    }

    const engine::Settings saved_;  // expressions in them are not resolved
};

}  // namespace

void AddMcpTrigger(engine::Factory& factory, const Services& services) {
    factory.Add<McpTrigger>(std::string(workflows::kMcpTrigger), services.accounts.languages, services.catalogues);
}

}  // namespace nodes
