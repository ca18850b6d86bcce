/*
 * Runs a conversation between a model and its tools until an answer, a tool, a stop, an error or
 * the limit of turns ends it. Agent::Run makes one Loop for each run. Turns asks the model through
 * Ask, and RunBatch executes the calls of the answer and adds their results for the next turn.
 * Before each request MakeRoom shortens the conversation to room_, by a summary or by leaving
 * messages out. Hooks are called on the thread of the run, while tools may run on several threads
 * at once.
 */
#include "agents/loop/agent.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <set>
#include <thread>

#include "agents/loop/call_check.h"
#include "agents/loop/stream_sanitizer.h"
#include "ai/models/model_error.h"
#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/text/fair_share.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

// Holds only where the profile sets no positive limit.
constexpr int kMaxTurns = 25;
// A tool's own concurrency can lower this, but not raise it.
constexpr int kMaxParallel = 16;
// Two cut-off answers in a row are handed back to the model; the third fails the run.
constexpr int kMaxTruncated = 3;
constexpr int kMaxRepeats = 3;
// What the model reads at most of a turn's results, also with a larger window.
constexpr std::size_t kMaxObservations = 200'000;
// An agent that reads nothing is of no use, whatever its card says.
constexpr std::size_t kMinObservations = 4000;
constexpr std::string_view kContinue = "You have not called a tool. Call one to continue.";
constexpr std::string_view kUseless =
    "\n\nThis call has failed {} times in a row with the same result. Repeating it is useless: find another way, or "
    "say what stands in your way.";
constexpr std::string_view kTruncated =
    "Tool call was not executed: the response hit the output token limit, so its arguments may be truncated. Re-issue "
    "the tool call with complete arguments.";

std::int64_t Seconds(base::Time time) {
    return std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count();
}

// One run of an agent.
class Loop {
public:
    // Keeps references to the agent and its profile, so the agent must outlive the Loop. The
    // messages must not be empty, as Turns reads the first and the last.
    Loop(const Agent& agent, Messages messages, const std::stop_token& stop)
        : agent_(agent), profile_(agent.profile), stop_(stop), messages_(std::move(messages)) {}

    RunResult Run() {
        if (base::SameIgnoringCase(profile_.product, "ollama"))
            Fail(std::make_exception_ptr(
                base::Error(base::codes::kInternal, "Ollama is not supported for agent conversations")));
        else Turns();
        // The conversation goes back to the caller after a failure as well. Both members are moved
        // out, so a Loop runs once.
        result_.messages = std::move(messages_);
        return std::move(result_);
    }

private:
    // `tool` stays null for an unknown name. A call with an error is not run, but still gets a
    // result, so the model learns why.
    struct Prepared {
        ToolCall call;
        const Tool* tool = nullptr;
        std::string error;  // why it can't run
    };

    void Turns() {
        const std::vector<ai::ToolSchema> schemas = profile_.ToolSchemas(agent_.tools);
        room_ = profile_.compaction.window.Room(schemas);
        // Measured before anything is added, while the last message is still the question.
        fixed_ = TokensOf(messages_.front()) + TokensOf(messages_.back());
        const int max_turns = profile_.maxTurns > 0 ? profile_.maxTurns : kMaxTurns;
        for (int turn = 1; turn <= max_turns; ++turn) {
            result_.turns = turn;
            for (Hook* hook : agent_.hooks) hook->OnTurnStart(turn);
            ai::Completion completion;
            try {
                // Within the try, so a base::Error from a hook's ShouldStop ends the run as an
                // error instead of leaving Run.
                if (stop_.stop_requested() ||
                    std::ranges::any_of(agent_.hooks, [&](Hook* hook) { return hook->ShouldStop(turn); }))
                    return End(stop_reason::kStopped);
                completion = Ask(schemas);
            } catch (const base::Error& error) {
                const auto* const failure = dynamic_cast<const ai::ModelError*>(&error);
                // Checked first, because a stop during the request can surface as an error of the
                // model, and the run should then count as stopped.
                if (stop_.stop_requested()) return End(stop_reason::kStopped);
                if (failure && failure->GetKind() == ai::ModelError::Kind::Silent && HasSaidAll()) return;
                return Fail(std::current_exception());
            }
            // Must come before the message is stored, so that the calls in it and the answers to
            // them carry the same ids.
            GiveIds(completion);
            messages_.push_back(completion.AsMessage());
            if (completion.toolCalls.empty()) {
                // Without this setting, text alone doesn't end the run: the model is told to call
                // a tool, and the turn counts toward the limit.
                if (profile_.textEndsTurn) {
                    result_.completion = base::Trim(completion.text);
                    result_.isCutOff = completion.IsCutOff();
                    return End(stop_reason::kCompletion);
                }
                messages_.push_back(
                    {"user", profile_.continueNote.empty() ? std::string(kContinue) : profile_.continueNote});
            } else if (completion.IsCutOff()) {
                if (++truncated_ == kMaxTruncated)
                    return Fail(std::make_exception_ptr(
                        base::Error(base::codes::kInternal,
                                    "the model's answers hit its output token limit again and again: raise the limit, "
                                    "or ask for smaller steps")));
                FailTruncated(completion);
                // Skips the reset below, so cut-off answers add up only while they follow each
                // other directly. The turn is used up nevertheless.
                continue;
            } else if (RunBatch(completion)) {
                return;
            }
            truncated_ = 0;
        }
        End(stop_reason::kMaxTurns);
    }

    // Some models say their answer beside their last call of a tool, and nothing after it.
    bool HasSaidAll() {
        // Goes back from the end to the last message of the user. After a question, an assistant's
        // "Done." with a call, and the call's result, this finds "Done."; messages without visible
        // text are passed over. Nothing before that user message counts, since it answered
        // something else.
        for (std::size_t at = messages_.size(); at-- > 0 && messages_[at].role != "user";) {
            if (messages_[at].role != "assistant") continue;
            result_.completion = base::Trim(VisibleText(messages_[at].content));
            if (result_.completion.empty()) continue;
            End(stop_reason::kCompletion);
            return true;
        }
        return false;
    }

    void End(std::string_view reason) { result_.stopReason = reason; }
    void Fail(std::exception_ptr error) {
        result_.error = std::move(error);
        End(stop_reason::kError);
    }

    void Count(const std::optional<ai::StreamUsage>& usage) {
        // An answer without usage leaves the sums alone and isn't counted in llmCalls either.
        if (!usage) return;
        result_.promptTokens += usage->promptTokens;
        result_.completionTokens += usage->completionTokens;
        result_.cachedTokens += usage->cachedTokens;
        result_.lastFinishReason = usage->finishReason;
        ++result_.llmCalls;
    }

    // Hosts tell the calls of a run apart by their ids, which some providers repeat.
    void GiveIds(ai::Completion& completion) {
        // The set holds the ids of all turns so far, so a provider that begins again with the same
        // id in each answer gets a fresh one from the second on.
        for (ai::FunctionCall& call : completion.toolCalls)
            if (call.id.empty() || !ids_.insert(call.id).second) {
                call.id = "call_" + base::RandomHex(12);
                ids_.insert(call.id);
            }
    }

    void Record(const ToolCall& call, const ToolResult& result) {
        result_.toolCalls.push_back({result_.turns, call, result});
        for (Hook* hook : agent_.hooks) hook->OnToolResult(call, result);
    }

    void Answer(const ToolCall& call, std::string text) {
        ai::Message message{"tool", std::move(text)};
        message.toolCallId = call.id;
        message.name = call.name;
        messages_.push_back(std::move(message));
    }

    // None of the calls is run, as even one that looks whole may lack something. Each gets an
    // answer all the same, since chat APIs commonly reject a conversation in which a call has no
    // result. Hooks see these results without a start before them.
    void FailTruncated(const ai::Completion& completion) {
        for (const ai::FunctionCall& wanted : completion.toolCalls) {
            const ToolCall call{wanted};
            ToolResult result;
            result.observation = kTruncated;
            result.hasFailed = true;
            result.argsSummary = call.ArgsJson();
            Record(call, result);
            Answer(call, std::string(kTruncated));
        }
    }

    // An unknown tool or a refused call is no exception: the error becomes the observation, and
    // the model can correct itself in the next turn.
    Prepared Prepare(const ai::FunctionCall& wanted) const {
        Prepared prepared{.call = {wanted}};
        const auto callable = profile_.CallableTools(agent_.tools);
        const auto found = std::ranges::find(callable, wanted.name, &Tool::name);
        if (found == callable.end()) {
            prepared.error =
                fmt::format("Error: tool '{}' is not available. Use one of the enabled tools.", wanted.name);
            return prepared;
        }
        prepared.tool = *found;
        prepared.error = RefusalOf(*prepared.tool, prepared.call);
        return prepared;
    }

    // Runs on several threads at once, so it must not change the Loop, which its const helps to
    // ensure. Exceptions have to end here, too: one that left a thread would terminate the
    // process.
    ToolResult Execute(const Prepared& prepared, const std::string& text) const {
        ToolResult result;
        if (!prepared.error.empty()) {
            result.observation = prepared.error;
            result.hasFailed = true;
        } else {
            const base::Time began = base::Now();
            try {
                agent_.context.EmitStep(text, prepared.tool->display);
                result = prepared.tool->run(agent_.context, prepared.call);
            } catch (const std::exception& error) {
                result.observation = std::string("Error: ") + error.what();
                result.hasFailed = true;
            }
            // A tool that has set its own start or cost keeps it.
            if (result.startTime == base::Time()) result.startTime = began;
            // Counts the borders of seconds that were crossed: from 10.9 to 11.1 costs 1, from
            // 10.1 to 10.9 costs 0.
            if (result.cost == 0) result.cost = Seconds(base::Now()) - Seconds(began);
        }
        if (result.argsSummary.empty()) result.argsSummary = prepared.call.ArgsJson();
        return result;
    }

    // How many of the calls may run at once.
    static std::size_t ParallelOf(const std::vector<Prepared>& batch) {
        // The strictest tool decides for the whole batch: five calls, one of them to a tool with a
        // concurrency of 3, run three at a time. One sequential tool, "edit" or "write" makes all
        // of them run one after another. Calls to unknown tools run nothing and set no limit.
        int parallel = kMaxParallel;
        for (const Prepared& prepared : batch) {
            if (!prepared.tool) continue;
            const Tool& tool = *prepared.tool;
            if (tool.sequential || tool.name == "edit" || tool.name == "write") return 1;
            if (tool.concurrency > 0) parallel = std::min(parallel, tool.concurrency);
        }
        return std::min(static_cast<std::size_t>(parallel), batch.size());
    }

    std::vector<ToolResult> ExecuteAll(const std::vector<Prepared>& batch, const std::string& text) const {
        // Sized beforehand, so each thread writes only to its own places, and the results keep the
        // order of the calls whichever ends first.
        std::vector<ToolResult> results(batch.size());
        std::atomic<std::size_t> next = 0;
        const auto work = [&] {
            // The atomic counter hands out each index once; a thread that is done early takes the
            // next call.
            for (std::size_t at = 0; (at = next++) < batch.size();) results[at] = Execute(batch[at], text);
        };
        std::vector<std::jthread> threads;
        // Begins at 1 because this thread works, too. With a limit of 1 no thread is started, and
        // the calls run in order.
        for (std::size_t at = 1; at < ParallelOf(batch); ++at) threads.emplace_back(work);
        work();
        // Destroying the jthreads joins them. Without this, results would be read below while
        // tools still write them.
        threads.clear();
        std::vector<std::size_t> sizes;
        for (ToolResult& result : results) {
            // The marks that replace invalid bytes are longer than these, so they come before the cut.
            result.observation = base::ToUtf8(result.observation);
            if (base::Trim(result.observation).empty() && !result.EndsRun()) result.observation = kNoOutput;
            sizes.push_back(result.observation.size());
        }
        // One limit for all results of the turn, worked out from their sizes after the change to
        // UTF-8.
        const std::size_t max = base::FairShare(std::move(sizes), MaxObservations());
        for (ToolResult& result : results)
            result.observation = base::BothEnds(std::move(result.observation), max, result.firstLine);
        return results;
    }

    // A turn's results stay in the conversation whole until the next turn, so larger ones would end the session for
    // good. Half the room is for what else was said.
    std::size_t MaxObservations() const {
        // With a room of 100,000 tokens and 70,000 for prompt and question, 30,000 are left, less
        // than half the room, so they decide. A negative rest becomes 0 before the cast, which
        // would otherwise make it huge, and the clamp then raises it to kMinObservations.
        const std::int64_t tokens = std::max<std::int64_t>(std::min(room_ / 2, room_ - fixed_), 0);
        return std::clamp(static_cast<std::size_t>(tokens) * ai::kBytesPerToken, kMinObservations, kMaxObservations);
    }

    // Some models repeat a call that can't succeed until their turns are used up.
    void DiscourageRepeats(const std::vector<ToolCall>& calls, std::vector<ToolResult>& results) {
        std::map<std::string, int> failures;
        for (std::size_t at = 0; at < results.size(); ++at) {
            if (!results[at].hasFailed) continue;
            // Made before the note is appended, or the same failure would look different in the
            // next turn.
            const std::string failure =
                fmt::format("{}\n{}\n{}", calls[at].name, calls[at].ArgsJson(), results[at].observation);
            const auto before = failures_.find(failure);
            // Looks only at the turn before, so two equal calls within one turn count once. The
            // third turn in a row gives 3 and the note.
            const int times = failures[failure] = before == failures_.end() ? 1 : before->second + 1;
            if (times >= kMaxRepeats) results[at].observation += fmt::format(kUseless, times);
        }
        // Replacing the whole map forgets failures that didn't come again, so their count starts
        // anew.
        failures_ = std::move(failures);
    }

    // True when one of the calls has ended the run.
    bool RunBatch(const ai::Completion& completion) {
        std::vector<Prepared> batch;
        std::vector<ToolCall> calls;
        for (const ai::FunctionCall& wanted : completion.toolCalls) {
            batch.push_back(Prepare(wanted));
            calls.push_back(batch.back().call);
        }
        for (Hook* hook : agent_.hooks) hook->OnToolCallsStart(result_.turns, calls);
        for (const ToolCall& call : calls)
            for (Hook* hook : agent_.hooks) hook->OnToolStart(call);
        std::vector<ToolResult> results = ExecuteAll(batch, completion.text);
        DiscourageRepeats(calls, results);
        // All results are recorded before the run may end below, so hooks also hear of calls that
        // ran beside the one that ended it.
        for (std::size_t at = 0; at < results.size(); ++at) Record(calls[at], results[at]);
        // A result that ends the run isn't added to the messages; its content goes back through
        // result_ instead.
        for (std::size_t at = 0; at < results.size(); ++at)
            if (!results[at].EndsRun()) Answer(calls[at], results[at].observation);
        // When several results end the run, the first in the order of the calls decides, not the
        // first to finish.
        const auto last = std::ranges::find_if(results, &ToolResult::EndsRun);
        if (last == results.end()) return false;
        if (last->isCompletion) {
            result_.completion = last->observation;
            result_.payload = last->payload;
            End(stop_reason::kCompletion);
        } else if (last->isEndSession) {
            End(stop_reason::kEndSession);
        } else {
            result_.askUser = last->askUser;
            End(stop_reason::kAskUser);
        }
        return true;
    }

    // Counts also what was asked in vain.
    ai::Completion Call(const LLMCaller& model, const Messages& messages, const std::vector<ai::ToolSchema>& schemas) {
        try {
            ai::Completion completion = model(messages, schemas, stop_);
            Count(completion.usage);
            return completion;
        } catch (const ai::ModelError& error) {
            // Tokens of a failed request are used as well, so they enter the sums before the error
            // goes on.
            Count(error.usage);
            throw;
        }
    }

    // The provider has the last word on what fits: the card may name a larger window than the model has, and some texts
    // have more tokens than the estimate.
    ai::Completion Ask(const std::vector<ai::ToolSchema>& schemas) {
        MakeRoom();
        for (;;) {
            const std::int64_t sent = TokensOf(messages_);
            try {
                return Call(agent_.model, messages_, schemas);
            } catch (const ai::ModelError& error) {
                if (!error.IsTooLong()) throw;
                // Half of what was just refused: after 80,000 tokens the next attempt may take
                // 40,000. The smaller room stays for the later turns, too.
                room_ = sent / 2;
                MakeRoom();
                // Ends the loop: when nothing more could be left out, the same request would only
                // be refused again.
                if (TokensOf(messages_) >= sent) throw;
            }
        }
    }

    // Keeps the conversation within `room_`. A stored one may already be too long.
    void MakeRoom() {
        if (TokensOf(messages_) <= room_) return;
        const auto size = std::ssize(messages_);
        // During a run, what stays leaves as much room again, or each turn would take something away.
        if (!profile_.compaction.enabled) ai::LeaveOutEarlier(messages_, result_.turns == 1 ? room_ : room_ / 2);
        gone_ += size - std::ssize(messages_);
        // SumUp returns true also when there was nothing to do, and then the full room applies.
        // After a failed summary, messages are dropped down to half, so the next turns don't have
        // to drop some again at once.
        const std::int64_t max = SumUp() ? room_ : room_ / 2;
        const auto rest = std::ssize(messages_);
        ai::LeaveOutOldest(messages_, max);
        result_.hasLeftOut |= std::ssize(messages_) < rest;
        // gone_ follows each loss of messages, since SumUp needs it to tell positions in the
        // conversation as it was at the start.
        gone_ += rest - std::ssize(messages_);
    }

    // False when the model has failed to.
    bool SumUp() {
        const std::int64_t tokens = TokensOf(messages_);
        // No summary helps a question that fills the window alone.
        const bool may_fit = fixed_ < profile_.compaction.window.Room();
        // True here means only that no summary was tried; LeaveOutOldest then deals with what is
        // still too long.
        if (messages_.size() <= 3 || tokens <= room_ || !may_fit) return true;
        const base::Time began = base::Now();
        std::optional<CompactResult> compacted;
        try {
            // Goes through Call, so the tokens of the summary count for the run. The token passed
            // in is ignored because Call uses stop_ itself.
            const LLMCaller counted = [this](const Messages& messages, const auto& schemas, const std::stop_token&) {
                return Call(agent_.summaries, messages, schemas);
            };
            compacted = Compact(messages_, room_, profile_.compaction.keepRecentTokens, counted, stop_);
        } catch (const base::Error& error) {
            base::log::Warning("[kernel/compact] compaction failed, continuing without: {}", error.what());
            // A failed summary doesn't end the run; MakeRoom goes on by dropping messages.
            return false;
        }
        if (!compacted) return true;
        const std::size_t before = messages_.size();
        messages_ = WithSummary(*compacted);
        // Counts from the start of the run: with 10 messages gone before and 6 summarized now, it
        // stores 16. So gone_ may grow only after this.
        result_.compactions.push_back({result_.turns, compacted->summarized + static_cast<std::size_t>(gone_), before,
                                       messages_.size(), tokens, TokensOf(messages_), compacted->summary, began,
                                       base::Now()});
        // From 30 messages to 8, this adds 22.
        gone_ += static_cast<std::ptrdiff_t>(before) - std::ssize(messages_);
        base::log::Info("[kernel/compact] compacted turn={} tokens {}→{} messages {}→{} took={}ms", result_.turns,
                        tokens, TokensOf(messages_), before, messages_.size(), (base::Now() - began).count());
        return true;
    }

    const Agent& agent_;
    const Profile& profile_;
    // A copy, which shares its state with the caller's token, so a later request to stop is seen
    // here.
    const std::stop_token stop_;
    Messages messages_;
    RunResult result_;
    std::set<std::string> ids_;            // of this run's calls
    int truncated_ = 0;                    // answers in a row
    std::map<std::string, int> failures_;  // of the last turn, with how many times in a row they have come
    std::int64_t room_ = 0;                // what the conversation may take
    std::int64_t fixed_ = 0;               // what the prompt and the question take of that
    std::ptrdiff_t gone_ = 0;              // how many messages the conversation has lost
};

}  // namespace

RunResult Agent::Run(Messages messages, const std::stop_token& stop) const {
    // The temporary Loop lives until Run has returned, so its references to this agent stay valid
    // throughout.
    return Loop(*this, std::move(messages), stop).Run();
}

}  // namespace agents
