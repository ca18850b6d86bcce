#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "agents/loop/agent.h"
#include "agents/sessions/agent_messages.h"
#include "agents/sessions/draft.h"
#include "agents/sessions/message_meta.h"
#include "agents/sessions/session_runs.h"
#include "agents/transcripts/images.h"
#include "agents/transcripts/sub_agent_step.h"
#include "base/reason.h"

namespace agents {

class TraceRecorder;

// The texts of the message that ends a run: of one that was stopped,
inline constexpr std::string_view kStoppedNote = "_[User stopped the agent]_";
// of one under which the server has ended,
inline constexpr std::string_view kInterruptedNote = "_[The server restarted while the agent was at work]_";
// of one whose person was shut out, who may be let in again and go on,
inline constexpr std::string_view kLostRightNote = "_[The user was no longer allowed to work in this project]_";
// and of one whose session may have passed to another process.
inline constexpr std::string_view kLostHoldNote = "_[The agent was cut off: the server couldn't reach its database]_";

// How a conversation tells that its run was stopped.
struct StopNote {
    std::string_view status;
    std::string_view text;  // for the model
    base::Reason shown;
};
StopNote StopNoteOf(SessionRuns::StopCause why);

// Hears what happens in a run: the event's name and what belongs to it. Called by one thread at a time.
using WebStreamCallback = std::function<void(std::string_view event, json::Object payload)>;

// Tells a run as it happens, in two ways: as events for who watches, and as rows from which the conversation goes on
// and pages show it later. Only a question that can't be stored stops the run. All else waits for the database.
class Transcript {
public:
    // `draft` has at any time what no row holds yet. Nothing waits any more when the server ends.
    Transcript(AgentMessages& messages, std::string session, const ImageRoots& roots, Draft& draft,
               std::stop_token server_ends, WebStreamCallback callback);

    void Emit(std::string_view event, json::Object payload);

    // What is asked. Its id lets a page change it later. Throws Error when it can't be stored: the answer would be paid
    // for, and the next run would know nothing of it. `replaces` is as in WebChatConfig.
    void SaveUserMessage(const std::string& text, const std::vector<std::string>& images, std::int64_t replaces);

    // A turn is one answer of the model with the calls that it makes.
    void BeginTurn();
    void AddThinking(std::string_view piece);
    void AddContent(std::string_view piece);
    // The reasoning of one call of the model is complete.
    void EndThinking();
    // The whole text of the latest answer.
    void SetRaw(std::string text) { raw_ = std::move(text); }

    struct Call {
        ToolCall call;
        std::string label;  // of the tool, for people
    };
    void BeginCalls(const std::vector<Call>& calls);
    void EndCall(const Call& call, const ToolResult& result);
    // The model has answered by a tool.
    void AddAnswer(const std::string& text);
    // On any thread.
    void AskUser(const AskUserPayload& question);

    // A command prints this while it runs. On any thread.
    void NoteOutput(const ToolCall& call, std::string_view piece);

    // What a sub-agent does belongs to the call as which it works. On any thread.
    void NoteStep(const SubAgentStep& step);

    // `trace` is null when the run has none. `why` counts for one that was stopped.
    void End(const RunResult& result, SessionRuns::StopCause why, std::int64_t seconds, const TraceRecorder* trace);
    // Whether something that was told isn't stored.
    bool HasGaps() const { return has_gaps_; }
    // Of an instruction to the chat. Pages show the reason's text.
    void SaveReply(const std::string& text, const base::Reason& shown);

private:
    // What this turn has brought and no row holds yet, and the rows that it has.
    struct Turn {
        std::string clean;
        std::string thinking;  // of the call that is going on
        std::vector<std::string> thoughts;
        MessageMeta meta;  // of the turn's message, once it is stored
        std::string messageUid;
        bool isStored = false;
        std::map<std::string, std::string> toolRows;  // uids by the calls' ids
    };

    // Shows what a tool says to people, unless the turn's text has it already.
    void AddSaid(std::string_view text);
    AgentMessage MessageOf(const std::string& content, std::string raw, MessageMeta& meta);
    AgentMessage TurnMessage(const std::vector<Call>& calls);
    void AddToTurn(const Call& call);
    // Returns the uid, "" when it can't be stored.
    std::string Store(AgentMessage row, std::string_view what);
    // False when they can't be stored.
    bool StoreAll(std::vector<AgentMessage>& rows, std::string_view what);
    void KeepPictures();
    // What was said survives the death of the server, but for the last seconds.
    void KeepDraft();
    // For what is soon written anew.
    void Try(std::string_view what, const std::function<void()>& store) const;
    // Waits while the database is away. False when it can't be stored.
    bool Keep(std::string_view what, const std::function<void()>& store);

    AgentMessages& messages_;
    const std::string session_;
    Draft& draft_;
    const std::stop_token server_ends_;
    std::atomic<bool> has_gaps_ = false;
    std::int64_t question_ = 0;   // the row that this run answers
    std::int64_t draft_row_ = 0;  // has the place of the next one
    std::chrono::steady_clock::time_point draft_time_;
    const WebStreamCallback callback_;
    std::mutex callback_mutex_;
    std::mutex question_mutex_;
    std::mutex steps_mutex_;
    std::map<std::string, json::Array> steps_;  // of sub-agents, by the calls as which they work
    ImageGallery gallery_;
    Turn turn_;
    std::string raw_;
};

}  // namespace agents
