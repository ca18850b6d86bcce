/*
 * Runs an agent that people have described, found by its uid, as the workflow node "agent-app".
 * The constructor settles the input, so that Run starts with either a ready answer or a task. Run
 * then fills one config step by step, with the asker, the card, the model, the folder and the turn
 * limit, and passes it to Work, where the base class traces the agent's loop and turns its result
 * into the node's outcome. An error raised before the config is built becomes a failed outcome
 * with a trace of its own; what is thrown later leaves Run.
 */
#include <fmt/format.h>

#include "agents/bundle.h"
#include "agents/cards/agent_cards.h"
#include "agents/hosts/bot_chat.h"
#include "agents/hosts/quiet_run.h"
#include "agents/places/work_places.h"
#include "agents/tools/platform/secrets.h"
#include "ai/bundle.h"
#include "ai/models/llm_settings.h"
#include "nodes/ai/agent_node.h"
#include "nodes/nodes.h"
#include "workflows/bundle.h"
#include "workspace/bundle.h"
#include "workspace/files/named_files.h"

namespace nodes {
namespace {

// Holds where max_iteration is not positive. It is no ceiling: MaxTurns accepts up to a hundred
// times as many.
constexpr int kUsualMaxTurns = 10'000;

// Has one of the agents that people have described carry out a task.
class AgentApp final : public AgentNode {
public:
    AgentApp(const engine::NodeSetup& setup, agents::Bundle& agents, workflows::Workflows& workflows,
             ai::LLMSettings& models, const workspace::NamedFiles& files)
        : AgentNode(setup, agents, workflows),
          models_(models),
          files_(files),
          agent_uid_(Settings().Trimmed("agent_uid")),
          input_(Settings().Trimmed("input")) {
        // Has to be settled before the check below, which excuses an empty input when there is an
        // answer to it. An empty agent_uid is not excused.
        if (input_.empty() && agents.botChats) no_words_ = agents.botChats->AnswerToNoWords(Execution());
        for (const auto& [key, value] : {std::pair("agent_uid", &agent_uid_), std::pair("input", &input_)})
            if (value->empty() && !(no_words_ && value == &input_))
                Refuse(fmt::format("app {}: {} is required", App().name, key), base::Because("empty").At(key));
    }

    engine::Outcome Run() override {
        // Ends here without loading the card or asking a model, so the output's token stays 0 and
        // its folder empty.
        if (no_words_) return Done(json::ToValue(AgentOutput{.content = *no_words_, .runId = Execution().Uid()}));
        // The asker's part carries the author, the project and the node's origin, which the card's
        // checks and the model's lookup read below.
        agents::WebChatConfig config{Asker()};
        config.agentUid = agent_uid_;
        try {
            const agents::AgentCard card = LoadAgentForUser(config);
            config.agentName = card.name;
            const ai::ResolvedLLM model = ResolveModel(config.project);
            config.product = model.product;
            config.model = model.model;
            config.apiKey = model.apiKey;
            // Comes last in the block, since it builds on the name, model and key set above and
            // its result replaces the whole config.
            config = BuildWebChatConfig(config, {}, card, agents_.cards.CallableSubAgentUids(card));
        } catch (const base::Error& error) {
            // The config holds what was filled in before the throw: after a refused card, for
            // example, the name and the model are still unset here.
            TraceFailure(config, input_, error.what());
            return Fail(fmt::format("agent-app node \"{}\": {}", App().name, error.what()), base::ReasonOf(error));
        }
        // The folder and the turn limit follow BuildWebChatConfig, or its result would overwrite
        // them.
        ChooseFolder(config);
        config.maxTurns = MaxTurns();
        return Work(config);
    }

private:
    // Tells in the log which tools the agent calls.
    class ToolLog final : public agents::Hook {
    public:
        explicit ToolLog(const AgentApp& node) : node_(node) {}

        void OnToolStart(const agents::ToolCall& call) override {
            node_.Info(fmt::format("agent-app tool start: {} {}", call.name, WithoutSecrets(call).ArgsJson()));
        }
        void OnToolResult(const agents::ToolCall& call, const agents::ToolResult& result) override {
            // A result that ends the run gets no line here; Work logs the end with its stop
            // reason.
            if (!result.EndsRun())
                node_.Info(fmt::format("agent-app tool result: {} cost: {}", call.name, result.cost));
        }

    private:
        const AgentApp& node_;
    };

    // The author, not the user, must own the card, and the card must be of the run's project. Each
    // refusal is tied to the agent_uid setting and becomes the node's failure in Run.
    agents::AgentCard LoadAgentForUser(const agents::Asker& asker) const {
        const auto refuse = [&](const std::string& why) {
            base::ThrowInvalid(fmt::format("agent {} {}", agent_uid_, why), base::Because("gone").At("agent_uid"));
        };
        const auto card = agents_.cards.GetAgentByUid(agent_uid_);
        // The checks below dereference the card, so refuse must not return.
        if (!card) refuse("not found");
        if (card->userId != asker.author) refuse(fmt::format("does not belong to user \"{}\"", asker.author));
        if (card->projectId != asker.project) refuse(fmt::format("does not belong to project \"{}\"", asker.project));
        if (!card->parentAgentUid.empty())
            refuse(fmt::format("is an embedded sub-agent of {}; use the owner instead", card->parentAgentUid));
        return *card;
    }

    // Puts a prefix before the message but keeps the reason, so that Run's failure can still be
    // told apart by its cause.
    ai::ResolvedLLM ResolveModel(const std::string& project) const try {
        return models_.ResolveProjectLLM(project);
    } catch (const base::Error& error) {
        base::ThrowInternal(std::string("resolve project LLM: ") + error.what(), base::ReasonOf(error));
    }

    // Both 0 and -5 give 10,000, 50 stays 50, and 5,000,000 becomes 1,000,000. The limit is
    // applied in 64 bits, before the cast, so that a huge setting can't overflow the int.
    int MaxTurns() const {
        const std::int64_t wanted = Settings().Integer("max_iteration");
        return wanted <= 0 ? kUsualMaxTurns : static_cast<int>(std::min<std::int64_t>(wanted, 1'000'000));
    }

    // An empty work_dir leads to a place named after the workflow's id. One that equals the saved
    // setting is taken as it is, and one that came out differently once filled in has to pass both
    // checks at the end, which throw out of Run.
    void ChooseFolder(agents::WebChatConfig& config) const {
        const engine::FilledText folder = FileName("work_dir");
        config.workDir = folder.text;
        if (config.workDir.empty())
            return agents::WorkPlaces::WorkIn(config, config.workDir, std::to_string(config.node.workflowId));
        // Only one that was saved as it stands may lie elsewhere, for an administrator has saved it.
        if (engine::Settings(App().parameters).Trimmed("work_dir") == config.workDir) return;
        agents_.places.CheckNamedDir(config.project, config.workDir);
        files_.Path(Execution(), folder);  // throws for a value that leads up
    }

    engine::Outcome Work(const agents::WebChatConfig& config) const {
        Info(fmt::format("agent-app running agent: {} {} workDir: {}", config.agentUid, config.agentName,
                         config.workDir));
        // The run gets a pointer to this log, so it has to live until RunQuietly returns.
        ToolLog log(*this);
        // The files go to config.workDir, so ChooseFolder must have run before. The trace and the
        // agent get the same text.
        const std::string input = WithSentFiles(config, input_);
        const agents::RunResult result =
            Trace(config, input, [&](std::vector<agents::Tool> sub_agents, agents::TraceHook* trace) {
                return RunQuietly(agents_.hostServices, {.config = config,
                                                         .prompt = input,
                                                         .inlineTools = std::move(sub_agents),
                                                         .hooks = {&log},
                                                         .trace = trace,
                                                         .stop = AgentStop()});
            });
        Info(fmt::format("agent-app finished: {} turns: {} tokens: {}", result.stopReason, result.turns,
                         result.promptTokens + result.completionTokens));
        // Only userId is set here; End adds the content, the tokens, the run's uid and the folder.
        return End(config, result, {.userId = config.author});
    }

    ai::LLMSettings& models_;
    const workspace::NamedFiles& files_;
    const std::string agent_uid_;
    const std::string input_;
    std::optional<std::string> no_words_;  // the answer to a message that has none
};

}  // namespace

void AddAgentApp(engine::Factory& factory, const Services& services) {
    factory.Add<AgentApp>("agent-app", services.agents, services.workflows.store, services.ai.llmSettings,
                          services.workspace.namedFiles);
}

}  // namespace nodes
