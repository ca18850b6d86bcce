#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "agents/bundle.h"
#include "agents/hosts/bot_chat.h"
#include "agents/hosts/quiet_run.h"
#include "agents/hosts/web_profile.h"
#include "agents/loop/stream_sanitizer.h"
#include "agents/places/work_places.h"
#include "agents/tools/platform/execute_workflow.h"
#include "agents/tools/platform/secrets.h"
#include "ai/bundle.h"
#include "ai/models/bot_message.h"
#include "ai/models/completions.h"
#include "ai/models/llm_settings.h"
#include "base/backoff.h"
#include "base/files/paths.h"
#include "base/text/fair_share.h"
#include "base/text/values.h"
#include "chat/bots/chat_texts.h"
#include "chat/bundle.h"
#include "chat/messages/run_chats.h"
#include "chat/platforms/post.h"
#include "engine/parameters/escaping.h"
#include "engine/parameters/parameters.h"
#include "nodes/ai/agent_node.h"
#include "nodes/ai/memory.h"
#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/runs.h"
#include "workflows/bundle.h"
#include "workflows/workflows.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

// So long an answer waits for its chat, with longer and longer pauses between the attempts.
constexpr auto kMaxOutage = 1h;
constexpr base::Backoff kBackoff(2s, 1min);

// What the agent has yet to say in its chat.
struct Unsent {
    std::string text;
    bool isCutOff = false;   // the model had no room for more
    std::string question;    // with which it ends, if it does: the person can answer once it has arrived
    std::int64_t asked = 0;  // the question's number, while he may have got it
    // When its first message goes out once more, in milliseconds since 1970: he has probably got it. 0 for any other.
    std::int64_t repeatAt = 0;
};
BOOST_DESCRIBE_STRUCT(Unsent, (), (text, isCutOff, question, asked, repeatAt))

json::Object With(json::Object output, const Unsent& unsent) {
    output[chat::RunChats::kUnsent] = json::ToValue(unsent);
    return output;
}

// The whole numbers among the elements of a list.
std::vector<std::int64_t> NumbersIn(const json::Value* value) {
    std::vector<std::int64_t> numbers;
    if (const json::Array* const list = value ? value->if_array() : nullptr)
        for (const json::Value& element : *list)
            if (element.is_int64()) numbers.push_back(element.get_int64());
    return numbers;
}

// The editor stores a path for each chosen tool, on which only the tool itself is a number.
std::vector<std::int64_t> McpTools(const json::Value* value) {
    std::vector<std::int64_t> tools;
    if (const json::Array* const paths = value ? value->if_array() : nullptr)
        for (const json::Value& path : *paths) std::ranges::move(NumbersIn(&path), std::back_inserter(tools));
    return tools;
}

// Each once and none blank, in their order.
std::vector<std::string> Distinct(const std::vector<std::string>& texts) {
    std::vector<std::string> kept;
    for (const std::string& text : texts)
        if (const auto trimmed = base::Trim(text); !trimmed.empty() && std::ranges::find(kept, trimmed) == kept.end())
            kept.emplace_back(trimmed);
    return kept;
}

// An agent that the node describes itself: its instructions, its tools and what it remembers. If a chat has started the
// workflow, the agent talks there. Its answer stands in the node's output until the chat has it; further steps only try
// to send it.
class QuenriftAgent final : public AgentNode, engine::Waits {
public:
    QuenriftAgent(const engine::NodeSetup& setup, agents::Bundle& agents, workflows::Workflows& workflows,
                  accounts::Accounts& accounts, const config::Catalogues& catalogues, ai::Bundle& ai,
                  chat::Bundle& chats, runs::Runs& runs)
        : AgentNode(setup, agents, workflows),
          has_worked_(HasUnsent()),
          credential_(has_worked_ ? ai::LLMApiKey()
                                  : accounts.credentials.Need<ai::LLMApiKey>(Execution().Record().project, "llm-apikey",
                                                                             Settings().Integer("cred"), App().name)),
          chat_(agents.botChats ? agents.botChats->Of(Execution(), AgentStop()) : nullptr),
          memory_({ai, accounts.languages, catalogues, agents.botChats}, Execution(), App().instId, Settings(), "", ""),
          workflow_tools_(NumbersIn(Settings().Find("workflow_tools"))),
          run_chats_(chats.runChats),
          texts_(chats.texts),
          runs_(runs) {}

    static constexpr std::nullptr_t Cancelled = nullptr;

    engine::Outcome Run() override {
        if (!has_worked_) return Work();
        json::Object output = ReadRun([this](const runs::Run&) { return Instance().output->get_object(); });
        auto unsent = json::To<Unsent>(output.at(chat::RunChats::kUnsent));
        output.erase(chat::RunChats::kUnsent);
        return Tell(std::move(unsent), std::move(output));
    }

private:
    bool HasUnsent() const {
        return ReadRun([this](const runs::Run&) {
            const json::Object* const output = Instance().output ? Instance().output->if_object() : nullptr;
            return output && output->contains(chat::RunChats::kUnsent);
        });
    }

    engine::Outcome Work() {
        const agents::WebChatConfig config = Config();
        ai::Message question = Question();
        if (question.content.empty() && question.images.empty())
            if (const auto answer = memory_.AnswerToNoWords())
                return Done(json::ToValue(AgentOutput{.content = *answer, .runId = Execution().Uid()}));
        question.content = WithSentFiles(config, question.content);
        // A command without anything behind it does ask the agent of a chat.
        if (!chat_ && question.content.empty() && question.images.empty())
            return Fail("input is required", base::Because("empty").At("input"));
        const agents::RunResult result =
            Trace(config, question.content, [&](std::vector<agents::Tool> sub_agents, agents::TraceHook* trace) {
                ai::StreamUsage summary;
                agents::Messages messages = Recall(config, question, trace, summary);
                Remember({.role = "user", .content = question.content});
                agents::RunResult done = Converse(config, std::move(messages), std::move(sub_agents), trace);
                done.promptTokens += summary.promptTokens;
                done.completionTokens += summary.completionTokens;
                return done;
            });
        const std::string asked = result.askUser ? QuestionText(*result.askUser) : "";
        if (result.stopReason == agents::stop_reason::kMaxTurns)
            Warn(fmt::format("turns:{} reached MaxIteration", result.turns));
        const bool goes_on = memory_.IsKept() || result.askUser;
        const bool has_ended = !goes_on || result.stopReason == agents::stop_reason::kEndSession;
        engine::Outcome outcome =
            End(config, result,
                {.isSessionFinish = has_ended, .sessionId = memory_.Session(), .userId = chat_ ? chat_->ChatId() : ""});
        if (!chat_) {
            Ask(asked);
            if (IsHandedOn()) {
                json::Value& content = outcome.output.get_object().at("content");
                content = Said(result, std::string(content.as_string()));
            }
            return outcome;
        }
        // Failures are told by chat::MissingAnswers, without their reasons.
        if (result.error) chat_->EndTurn();
        if (result.error || result.stopReason == agents::stop_reason::kStopped) return outcome;
        json::Object& output = outcome.output.get_object();
        Unsent unsent{.text = Said(result, std::string(output.at("content").as_string())),
                      .isCutOff = result.isCutOff,
                      .question = asked};
        if (!Keep(With(output, unsent), base::Now() + kMaxOutage)) return Interrupted("stopped before it could answer");
        return Tell(std::move(unsent), std::move(output));
    }

    // `spent` is told what a summary of the conversation has cost.
    agents::Messages Recall(const agents::WebChatConfig& config, const ai::Message& question, agents::TraceHook* trace,
                            ai::StreamUsage& spent) {
        const agents::LLMCaller model = QuietCaller(agents_.hostServices, config, false, trace);
        const auto summarize = [&](const agents::Messages& messages) {
            ai::Completion summary = model(messages, {}, AgentStop());
            spent = summary.usage.value_or(spent);
            return summary;
        };
        // A quarter is for the prompt, the tools and the steps of this run. What the run itself sums up is lost to
        // later ones, so each of them would pay for it again.
        return memory_.Recall(summarize, question, config.compaction.window.Room() / 4);
    }

    // Nobody would look for an answer that has got lost behind a node that is done.
    engine::Outcome Tell(Unsent unsent, json::Object output) {
        std::string problem;
        try {
            if (!chat_) base::ThrowInvalid("the bot is gone");
            // The end of another answer may have woken this node. Somebody may also have set the clock back.
            const auto left = base::Time(std::chrono::milliseconds(unsent.repeatAt)) - base::Now();
            if (left > 0ms && left <= chat::Unconfirmed::kPause)
                return WaitForChat(unsent, std::move(output), "it has probably arrived", left);
            if (!TimedOut() && !chat_->HasBegun(unsent.text) && run_chats_.FindUnsentBefore(Execution()))
                return WaitForChat(unsent, std::move(output), "an earlier answer comes first");
            memory_.GoOn(std::string(output.at("sessionId").as_string()));
            if (unsent.asked == 0) unsent.asked = Ask(unsent.question);
            const bool is_repeated = std::exchange(unsent.repeatAt, 0) > 0;
            const auto failure = chat_->Answer(unsent.text, is_repeated, [&](const std::string& rest) {
                unsent.text = rest;
                Keep(With(output, unsent));
            });
            if (!failure) {
                run_chats_.NoteAnswer(Execution(), chat_->ChatId());
                return LetNextAnswer(unsent.isCutOff ? CutOff(std::move(output)) : Done(std::move(output)));
            }
            unsent.text = failure->text;
            const bool has_probably_arrived = failure->pause > 0ms;
            if (has_probably_arrived) unsent.repeatAt = (base::Now() + failure->pause).time_since_epoch().count();
            else Withdraw(std::exchange(unsent.asked, 0));
            if (!TimedOut() || has_probably_arrived || AgentStop().stop_requested())
                return WaitForChat(unsent, std::move(output), failure->reason, failure->pause);
            problem = failure->reason;
        } catch (const base::Error& error) {
            Withdraw(unsent.asked);
            problem = error.what();
        }
        problem = "the answer can't be sent to the chat: " + problem;
        return LetNextAnswer(Fail(problem, base::Because("other").Quoting(problem), std::move(output)).WithoutRetry());
    }

    engine::Outcome WaitForChat(const Unsent& unsent, json::Object output, const std::string& reason,
                                std::chrono::milliseconds min_pause = 0ms) const {
        const base::Time now = base::Now();
        // The end of the server may have cut off the last attempt.
        const base::Time end = TimedOut() ? now + kMaxOutage : Instance().deadline.time;
        if (!has_worked_) Warn("the answer has to wait for the chat: " + reason);
        const auto pause = std::max(kBackoff.ForAge(kMaxOutage - (end - now)), min_pause);
        return Wait(With(std::move(output), unsent), TimedOut() ? end : base::Time()).AgainAt(now + pause);
    }

    // Who has waited for this answer needn't wait until the end of its pause.
    engine::Outcome LetNextAnswer(engine::Outcome outcome) const {
        const auto next = run_chats_.FindUnsentAfter(Execution());
        if (!next) return outcome;
        return std::move(outcome).Writing(
            [&runs = runs_, next](storage::Connection& connection) { runs.Signal(connection, *next); });
    }

    // From now on, what the person writes next is the answer: he may be quicker than the chat's confirmation. Returns
    // the question's number, or 0.
    std::int64_t Ask(const std::string& question) const {
        std::int64_t asked = 0;
        if (!question.empty()) Try([&] { asked = memory_.Ask(question); });
        return asked;
    }
    void Withdraw(std::int64_t question) const {
        if (question > 0) Try([&] { memory_.Withdraw(question); });
    }

    // Keeps what is said for later runs.
    class Listener final : public agents::Hook {
    public:
        explicit Listener(const QuenriftAgent& node) : node_(node) {}

        // Whatever cuts the tool off, it may have done its work.
        void OnToolStart(const agents::ToolCall& call) override {
            node_.Try([&] {
                begun_[call.id] =
                    node_.Remember({.role = "user", .content = "(its result is unknown)", .log = LogOf(call)});
            });
        }

        void OnToolResult(const agents::ToolCall& call, const agents::ToolResult& result) override {
            node_.Try([&] {
                if (result.isCompletion)
                    node_.Remember({.role = "assistant", .content = agents::VisibleText(result.observation)});
                if (!result.EndsRun())
                    node_.Remember({.subExecutionUid = result.subExecutionUid,
                                    .role = "user",
                                    .content = result.observation,
                                    .log = LogOf(call),
                                    .createAt = result.startTime,
                                    .cost = result.cost * 1000});
                // Not before its result is stored.
                node_.Withdraw(begun_[call.id]);
            });
            if (!result.EndsRun() && node_.chat_) node_.chat_->EndTurn();
        }

        void Heard(const ai::Completion& answer) {
            const bool ends =
                std::ranges::find(answer.toolCalls, "end_session", &ai::FunctionCall::name) != answer.toolCalls.end();
            node_.TryToRemember(
                {.role = "assistant", .content = agents::VisibleText(answer.text), .isSessionFinish = ends});
        }

    private:
        static std::string LogOf(const agents::ToolCall& call) {
            constexpr std::size_t kMaxArguments = 2000;
            return json::Text(json::ToValue(
                UsedTool{call.name, base::BothEnds(agents::WithoutSecrets(call).ArgsJson(), kMaxArguments)}));
        }

        const QuenriftAgent& node_;
        std::map<std::string, std::int64_t> begun_;  // the rows of calls without a result, by their ids
    };

    agents::WebChatConfig Config() const {
        agents::WebChatConfig config{Asker()};
        config.product = credential_.product;
        config.model = Settings().Trimmed("model");
        config.apiKey = credential_.apiKey;
        config.temperature = credential_.temperature;
        if (const std::int64_t turns = Settings().Integer("max_iteration"); turns != 0)
            config.maxTurns = static_cast<int>(std::clamp<std::int64_t>(turns, 0, 1'000'000));
        config.compaction.enabled = Settings().Flag("enable_memory_compression");
        config.systemMessage = Settings().Text("system_message");
        config.hasOnlyChosen = true;
        agents::WorkPlaces::WorkIn(
            config, config.workDir,
            std::filesystem::path(std::to_string(config.node.workflowId)) / base::Segment(App().instId));
        config.enableThinking = Settings().Flag("enable_thinking");
        config.mcpTools = McpTools(Settings().Find("mcp_tools"));
        config.knowledges = NumbersIn(Settings().Find("knowledges"));
        config.builtInTools = Settings().Texts("builtin_tools");
        config.skills = Distinct(Settings().Texts("skills"));
        config.subAgents = Distinct(Settings().Texts("sub_agents"));
        config.agentName = App().name;
        return config;
    }

    // Whether a message to WeCom's customer service or to an official account has started the run, or a workflow that a
    // message has started has called it. There, other nodes hand on what the agent says.
    bool IsHandedOn() const {
        const auto key = agents_.botChats ? agents_.botChats->ConversationOf(Execution()) : std::nullopt;
        return !chat_ && key && (key->isDirect || Execution().link);
    }

    // Whoever says goodbye hears something, though the model may end the session without a word. And nobody takes half
    // an answer for all of it.
    std::string Said(const agents::RunResult& result, std::string answer) const {
        if (result.isCutOff) return answer.append(answer.empty() ? "" : "\n\n") + texts_("notice_agent_cut_off");
        const bool is_silent = answer.empty() && result.stopReason == agents::stop_reason::kEndSession;
        return is_silent ? texts_("session_finished_and_goodbye") : std::move(answer);
    }

    // A text, or a message as a record in JSON: the triggers of the chat platforms give one with a text. Pictures come
    // only in a record that the workflow's author has written. Whoever asks may type one, too, and would choose what
    // the server fetches.
    ai::Message Question() const {
        ai::Message question{"user", Settings().Trimmed("input")};
        const std::optional<std::string> written = WrittenJson("input");
        try {
            const auto message = json::To<ai::BotRespMessage>(json::Parse(written.value_or(question.content)));
            if (message.type != "text" && (message.type != "vision" || !written)) return question;
            question.content = message.text;
            if (IsSupportVisionMessage(credential_.product, Settings().Trimmed("model"), message)) {
                ai::Message seen = VisionMessage(message);
                question.images = std::move(seen.images);
                if (question.content.empty()) question.content = std::move(seen.content);
            }
        } catch (const base::Error&) {
            // It is no JSON.
        }
        return question;
    }

    // A setting that its author has written as JSON, to which the values of its expressions add no members; nothing
    // when it may be JSON only by such a value.
    std::optional<std::string> WrittenJson(std::string_view key) const {
        const workflows::Template* const text = engine::TemplateOf(Node(), key);
        if (!text) return Settings().Text(key);
        const auto is_in_json = [](const auto& piece) { return piece.place != workflows::Template::Place::Text; };
        if (std::ranges::none_of(text->pieces, is_in_json)) return std::nullopt;
        return engine::FillText(*text, ValuesOf(*text), "");
    }

    agents::RunResult Converse(agents::WebChatConfig config, agents::Messages messages,
                               std::vector<agents::Tool> sub_agents, agents::TraceHook* trace) const {
        const agents::HostServices& services = agents_.hostServices;
        const agents::WorkPlace place = services.places.Of(config, config.agentUid, config.workDir);
        agents::Profile profile = services.profiles.BuildNodeProfile(config, place);
        if (!sub_agents.empty()) profile.sections.push_back(agents::SubAgentSection());
        profile.inlineTools = std::move(sub_agents);
        if (!memory_.MayAsk()) profile.LeaveOutQuestions();
        if (!AddWorkflowTools(config.project, profile)) config.workflows = workflow_tools_;
        messages.insert(messages.begin(), {"system", BuildSystemPrompt(profile, services.tools)});

        agents::ToolContext context = ContextFor(config, place, AgentStop());
        if (chat_) {
            context.chatId = chat_->ChatId();
            context.bot = chat_->Bot();
            context.enableStepOutput = Settings().Flag("enable_per_round_output");
            if (context.enableStepOutput) context.sink = chat_.get();
            context.fileSender = [this](const base::NamedFile& file) { chat_->SendFile(file); };
        }

        Listener listener(*this);
        std::function<void(const std::string&)> on_draft;
        // Nobody reads how an answer grows while an earlier one has yet to come.
        if (chat_ && !run_chats_.FindUnsentBefore(Execution()))
            on_draft = [this](const std::string& text) { chat_->OnDraft(text); };
        const agents::LLMCaller quiet = QuietCaller(services, config, config.enableThinking, trace, on_draft);
        const agents::LLMCaller model = [&](const agents::Messages& sent, const std::vector<ai::ToolSchema>& tools,
                                            const std::stop_token& stop) {
            ai::Completion answer = quiet(sent, tools, stop);
            listener.Heard(answer);
            return answer;
        };
        std::vector<agents::Hook*> hooks{&listener};
        if (trace) hooks.push_back(trace);
        return RunAgent(services, config,
                        {profile, services.tools, context, model, QuietCaller(services, config, false, trace), hooks},
                        std::move(messages), AgentStop());
    }

    // The chosen workflows are tools, too. True when a skill lets the agent run all others as well.
    bool AddWorkflowTools(const std::string& project, agents::Profile& profile) const {
        const auto has = [](const std::vector<std::string>& tools) {
            return std::ranges::find(tools, agents::kExecuteWorkflow) != tools.end();
        };
        const bool may_run_any = has(profile.tools) || has(profile.parseOnly);
        if (workflow_tools_.empty()) return may_run_any;
        profile.parseOnly.emplace_back(agents::kExecuteWorkflow);
        const auto workflows = workflows_.GetWorkflowsByIds(project, workflow_tools_);
        if (!workflows.empty())
            profile.sections.push_back({"WORKFLOW TOOLS", agents::WorkflowAgentToolsPrompt(workflows)});
        return may_run_any;
    }

    std::int64_t Remember(ai::LLMChatHistory row) const {
        row.isSessionFinish = row.isSessionFinish || !memory_.IsKept();
        return memory_.Add(std::move(row));
    }
    void TryToRemember(ai::LLMChatHistory row) const {
        Try([&] { Remember(std::move(row)); });
    }
    template <class Store>
    void Try(const Store& store) const try {
        store();
    } catch (const base::Error& error) {
        Warn(fmt::format("AddLLMChatHistory failed: {} {}", error.what(), error.Cause()));
    }

    const bool has_worked_;  // in an earlier step: then only its answer is left to send, which needs no model
    const ai::LLMApiKey credential_;
    const std::unique_ptr<agents::BotChat> chat_;
    Memory memory_;
    const std::vector<std::int64_t> workflow_tools_;
    chat::RunChats& run_chats_;
    const chat::ChatTexts& texts_;
    runs::Runs& runs_;
};

}  // namespace

void AddQuenriftAgent(engine::Factory& factory, const Services& services) {
    factory.Add<QuenriftAgent>("quenrift-agent", services.agents, services.workflows.store, services.accounts,
                               services.catalogues, services.ai, services.chat, services.runs.live);
}

}  // namespace nodes
