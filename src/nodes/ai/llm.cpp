/*
 * Sends a question to a language model with what the memory recalls, and stores both question and
 * answer. Run may first wait while an earlier question is ahead in the chat; then it recalls,
 * trims to the window, stores the question and asks. Recall must come before Store, because it
 * sets the session under which new rows are kept.
 */
#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "agents/bundle.h"
#include "agents/hosts/bot_chat.h"
#include "ai/models/llm_settings.h"
#include "ai/models/window.h"
#include "nodes/ai/memory.h"
#include "nodes/ai/model_app.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

// Limits one summary, counted from the moment it is asked for.
constexpr auto kSummaryTime = 120s;
// So long a question waits for those that the same person has asked before.
constexpr auto kMaxTurn = 2min;
// Within kMaxTurn this allows for about 240 looks.
constexpr auto kLookAgain = 500ms;

// Asks a language model, which may remember what was said here before. In a chat, it takes the questions in turn.
class Llm final : public ModelApp, engine::Waits {
public:
    Llm(const engine::NodeSetup& setup, accounts::Accounts& accounts, const config::Catalogues& catalogues,
        ai::Bundle& ai, agents::Bundle& agents)
        : ModelApp(setup, ai),
          credential_(accounts.credentials.Need<ai::LLMApiKey>(Execution().Record().project, "llm-apikey",
                                                               Settings().Integer("cred"), App().name)),
          input_(Settings().Trimmed("input")),
          chats_(agents.botChats),
          memory_({ai, accounts.languages, catalogues, agents.botChats}, Execution(), App().instId, Settings(),
                  Execution().Record().user, credential_.product) {}

    static constexpr std::nullptr_t Cancelled = nullptr;

    engine::Outcome Run() override {
        if (input_.empty()) {
            if (const auto answer = memory_.AnswerToNoWords())
                return Done({{"content", *answer}, {"history", json::Array()}});
            return Fail("input is required", base::Because("empty").At("input"));
        }
        // Once the wait has timed out, the question is asked even if others are still ahead.
        if (!TimedOut() && chats_ && chats_->HasModelBefore(Execution())) {
            const base::Time now = base::Now();
            // Only the first wait sets the deadline. Later looks pass an unset time, or every half
            // second would begin the two minutes anew.
            return Wait(nullptr, Instance().deadline.IsSet() ? base::Time() : now + kMaxTurn).AgainAt(now + kLookAgain);
        }
        ai::Request request{.project = Execution().Record().project,
                            .provider = credential_.product,
                            .model = Settings().Trimmed("model"),
                            .apiKey = credential_.apiKey,
                            .temperature = credential_.temperature,
                            .stop = StopToken()};
        const auto summarize = [&](const std::vector<ai::Message>& messages) {
            // Copied while Recall runs, before enable_thinking is read: a summary uses the same
            // model, key and stop token, but not that setting.
            ai::Request summary = request;
            summary.messages = messages;
            summary.deadline = std::chrono::steady_clock::now() + kSummaryTime;
            return ai_.completions.Complete(summary);
        };
        const ai::Message prompt{"system", Settings().Text("system_message")};
        // The prompt's size is reserved when the history is summed up. With room for 100,000
        // tokens, a question of 1,000 and a prompt of 4,000, the history gets 95,000.
        request.messages = memory_.Recall(summarize, {"user", input_}, TokensOf(prompt));
        request.messages.insert(request.messages.begin(), prompt);
        // Needed even after Recall, which shortens nothing unless the memory sums up.
        ai::LeaveOutOldest(request.messages, ai::Window().Room());
        request.thinking = Settings().Flag("enable_thinking");
        // Stored before the model is asked. If that fails, the row stays unanswered, and the
        // memory leaves it out when the same question comes again.
        Store("user", input_);
        engine::Outcome outcome = AskWithRoom(request);
        if (outcome.kind != engine::Outcome::Kind::Done) return outcome;
        try {
            Store("assistant", std::string(outcome.output.at("content").as_string()));
        } catch (const base::Error& error) {
            // The model has answered by now, so its output goes along with the failure.
            return Fail(error.what(), base::ReasonOf(error), std::move(outcome.output));
        }
        return outcome;
    }

private:
    // The provider has the last word on what its model can read.
    engine::Outcome AskWithRoom(ai::Request& request) {
        // Each refusal for size halves what is sent: 8,000 tokens are cut to 4,000, then 2,000.
        // The loop ends when nothing more was left out, which is also the case after an answer or
        // another error.
        for (;;) {
            engine::Outcome outcome = Ask(request);
            const std::size_t sent = request.messages.size();
            if (outcome.reason.code == "model_window")
                ai::LeaveOutOldest(request.messages, TokensOf(request.messages) / 2);
            if (request.messages.size() == sent) return outcome;
        }
    }

    // Leaves the log empty, by which the memory tells a person's question from a tool's result.
    void Store(const std::string& role, const std::string& content) const {
        memory_.Add({.role = role, .content = content});
    }

    const ai::LLMApiKey credential_;
    const std::string input_;
    // Null where there are no bot chats; questions then don't wait for each other.
    const agents::BotChats* const chats_;
    // Must stay declared after credential_, whose product its initialiser reads.
    Memory memory_;
};

}  // namespace

void AddLlm(engine::Factory& factory, const Services& services) {
    factory.Add<Llm>("llm", services.accounts, services.catalogues, services.ai, services.agents);
}

}  // namespace nodes
