/*
 * Turns the stored rows of a session into the messages that a model is given. LoadHistory reads
 * the rows, closes calls that were cut off and starts at the latest summary; ReplayHistory then
 * builds messages from them and repairs the pairs of calls and results. KeepSummary goes the other
 * way: it finds the row at which a summary of so many messages ends, and stores the summary in
 * that row's metadata. The two must agree on how many messages the rows give, which is why
 * KeepSummary counts by replaying.
 */
#include "agents/transcripts/history.h"

#include <algorithm>

#include "agents/sessions/message_meta.h"
#include "agents/transcripts/done_work.h"
#include "agents/transcripts/slash_commands.h"
#include "base/log/log.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kNoPictures =
    "\n\n[The pictures of this message are left out, because the provider has refused them. If you need them, ask the "
    "user to send them again as PNG or JPEG.]";
constexpr std::string_view kNoText = "[The user's text is left out here, because it was too long for the model.]";
constexpr std::size_t kMinLongText = 10'000;
// The server was killed, or could store no more.
constexpr std::string_view kCutOff =
    "The call was cut off, and its result is lost. It may have done all of its work, a part of it or nothing: find out "
    "before you repeat it.";
constexpr std::string_view kNotExecuted = "Tool call was not executed: no result was recorded for it.";

bool IsBlank(std::string_view text) { return base::Trim(text).empty(); }

std::string OutputOf(const std::string& result) { return IsBlank(result) ? std::string(kNoOutput) : result; }

// Results that belong to no native call are given to the model as a user's message in this form.
ai::Message Observation(const std::string& text) {
    return {.role = "user", .content = "<observation>" + text + "</observation>"};
}

ai::Message ToolMessage(const ai::FunctionCall& call, std::string content) {
    return {.role = "tool", .content = std::move(content), .toolCallId = call.id, .name = call.name};
}

std::vector<std::string> ImagesOf(const MessageMeta& meta) {
    std::vector<std::string> images;
    if (const json::Array* const list = meta.images.if_array())
        for (const json::Value& image : *list)
            if (image.is_string()) images.emplace_back(image.get_string());
    return images;
}

// An instruction to the server, which the model never answers.
bool IsCommand(const AgentMessage& row) {
    const SplitMessage split = SplitReservedSlashCommand(row.content);
    // A command followed by other text is still a question, and is replayed.
    return split.command != SlashCommand::None && split.rest.empty();
}

// Walks the rows once. AddTool may move `at_` further when it takes several rows together, and Run
// gives its messages away, so an object serves for one run only.
class Replay {
public:
    explicit Replay(const std::vector<AgentMessage>& rows) : rows_(rows) {}

    Messages Run() {
        for (; at_ < rows_.size(); ++at_) Add(rows_[at_]);
        return std::move(messages_);
    }

private:
    void Add(const AgentMessage& row) {
        if (row.role == "user") AddQuestion(row);
        else if (row.role == "summary") messages_.push_back(CompactionSummaryMessage(row.content));
        else if (row.role == "assistant") AddAssistant(row);
        else if (row.role == "tool") AddTool(row);
    }

    void AddQuestion(const AgentMessage& row) {
        if (IsCommand(row)) return;
        messages_.push_back(
            {.role = "user", .content = row.content, .images = ImagesOf(MessageMeta::Read(row.metadata))});
    }

    // Else a picture that the provider refuses would end each later run as well.
    void LeaveOutRefusedPictures() {
        // Goes back over the user's messages at the end and stops at the first other one.
        // `exchange` empties the pictures, and the note is added only where there were some.
        for (auto asked = messages_.rbegin(); asked != messages_.rend() && asked->role == "user"; ++asked)
            if (!std::exchange(asked->images, {}).empty()) asked->content += kNoPictures;
    }

    // A short one was refused for what stood around it.
    void LeaveOutLongText() {
        if (!messages_.empty() && messages_.back().role == "user" && messages_.back().content.size() > kMinLongText)
            messages_.back().content = kNoText;
    }

    void AddAssistant(const AgentMessage& row) {
        MessageMeta meta = MessageMeta::Read(row.metadata);
        // The server's own words, in the language of pages.
        if (!meta.text.empty()) return;
        // A failure changes the questions already replayed, so this comes before the answer itself
        // is added or skipped.
        if (const json::Value* const failure = meta.failure.if_contains("key"); failure && IsBlank(row.content)) {
            if (*failure == json::Value("agent.model_said")) LeaveOutRefusedPictures();
            if (*failure == json::Value("agent.window_full")) LeaveOutLongText();
        }
        ai::Message message{.role = "assistant", .content = row.content, .toolCalls = std::move(meta.toolCalls)};
        // The next row is a tool's and holds the model's raw text, so the answer is taken from
        // there or left to that row.
        const bool is_in_next = at_ + 1 < rows_.size() && rows_[at_ + 1].role == "tool" && !rows_[at_ + 1].raw.empty();
        if (!message.toolCalls.empty()) {
            // As the model has written it: pages show it without white space at its ends.
            if (is_in_next) message.content = rows_[at_ + 1].raw;
        } else if (!row.raw.empty()) {
            message.content = row.raw;
        } else if (IsBlank(row.content) || is_in_next) {
            // A model that writes its calls as text has this answer in the tool's row.
            return;
        }
        messages_.push_back(std::move(message));
    }

    void AddTool(const AgentMessage& row) {
        const MessageMeta meta = MessageMeta::Read(row.metadata);
        // A call id means that the model made a native call, and the result keeps its link to it.
        // Without one, raw text marks a call written as text, which becomes an answer and an
        // observation.
        if (!meta.toolCallId.empty()) {
            const std::string& name = meta.name.empty() ? row.toolName : meta.name;
            messages_.push_back(ToolMessage({.id = meta.toolCallId, .name = name}, OutputOf(row.toolResult)));
        } else if (!row.raw.empty()) {
            messages_.push_back({.role = "assistant", .content = row.raw});
            std::string results = row.toolResult;
            // Further tool rows without raw text came from the same answer. Their results join the
            // one observation, and moving `at_` keeps them from being replayed again.
            for (; at_ + 1 < rows_.size() && rows_[at_ + 1].role == "tool" && rows_[at_ + 1].raw.empty(); ++at_)
                results += "\n\n" + rows_[at_ + 1].toolResult;
            messages_.push_back(Observation(results));
        }
    }

    const std::vector<AgentMessage>& rows_;
    std::size_t at_ = 0;
    Messages messages_;
};

}  // namespace

std::vector<AgentMessage> LoadHistory(AgentMessages& messages, const std::string& session) {
    std::vector<AgentMessage> rows = messages.GetActiveAgentMessages(session);
    for (AgentMessage& row : rows) {
        if (row.role != "tool") continue;
        MessageMeta meta = MessageMeta::Read(row.metadata);
        // A row still marked as "running" is taken as cut off, and the change is stored. The next
        // load finds it done and leaves it alone.
        if (meta.status != "running") continue;
        meta.status = "done";
        meta.hasFailed = true;
        row.metadata = meta.Text();
        row.toolResult = std::string(kCutOff) + WorkOf(meta.children);
        messages.UpdateAgentToolMessage(row.uid, row.toolArgs, row.toolResult, row.metadata);
    }
    // Searches from the newest row, so the latest summary wins. Its row is the last one that the
    // summary covers, so it takes the summary's place and the rows before it go. This changes only
    // the loaded rows, not the stored ones.
    for (std::size_t at = rows.size(); at-- > 0;) {
        std::string summary = MessageMeta::Read(rows[at].metadata).summary;
        if (summary.empty()) continue;
        rows.erase(rows.begin(), rows.begin() + static_cast<std::ptrdiff_t>(at));
        rows.front().role = "summary";
        rows.front().content = std::move(summary);
        break;
    }
    return rows;
}

void KeepSummary(AgentMessages& messages, const std::string& session, const CompactionEvent& compaction) try {
    const std::vector<AgentMessage> rows = LoadHistory(messages, session);
    // Messages don't know their rows, of which some give none and others several. But an answer with the results of its
    // calls gives the same whatever stands around it, and a summary ends between two of these.
    std::size_t replayed = 0;
    std::size_t covered = 0;
    // Takes a row with the tool rows after it as one group. Say a question gives 1 message and an
    // answer with two results gives 3: for `summarized` = 4 both groups are covered, and the
    // summary goes to the fourth row. Groups that give no message, such as a bare command, are
    // covered too.
    while (covered < rows.size()) {
        const auto begin = rows.begin() + static_cast<std::ptrdiff_t>(covered);
        // The search starts after the first row, so each group has at least one row and the loop
        // moves on even when that row is a tool's.
        const auto end =
            std::find_if(begin + 1, rows.end(), [](const AgentMessage& row) { return row.role != "tool"; });
        const std::size_t count = ReplayHistory({begin, end}).size();
        if (replayed + count > compaction.summarized) break;
        replayed += count;
        covered = static_cast<std::size_t>(end - rows.begin());
    }
    // When the count falls inside a group, no row matches the summary's end, and nothing is
    // stored. In the example above, 3 stops after 1 message.
    if (covered == 0 || replayed != compaction.summarized) return;
    const AgentMessage& last = rows[covered - 1];
    MessageMeta meta = MessageMeta::Read(last.metadata);
    meta.summary = compaction.summary;
    messages.UpdateAgentMessageMetadata(last.uid, meta.Text());
} catch (const base::Error& error) {
    base::log::Warning("[web_agent] a summary isn't kept: {} {}", error.what(), error.Cause());
}

Messages ReplayHistory(const std::vector<AgentMessage>& rows) { return RepairToolPairs(Replay(rows).Run()); }

// Gives each call exactly one result, directly after its answer and in the order of the calls. For
// calls a and b with results b and c, it yields a note that a was not executed, then b, then c as
// an observation.
Messages RepairToolPairs(const Messages& messages) {
    Messages repaired;
    for (std::size_t at = 0; at < messages.size(); ++at) {
        const ai::Message& message = messages[at];
        // Results that follow an answer with calls are taken below, so one that is met here has no
        // such answer before it.
        if (message.role == "tool") {
            repaired.push_back(Observation(OutputOf(message.content)));
            continue;
        }
        repaired.push_back(message);
        if (message.toolCalls.empty()) continue;
        std::vector<const ai::Message*> results;
        // Moves `at` past the results. The pointers stay valid because `messages` isn't changed.
        for (; at + 1 < messages.size() && messages[at + 1].role == "tool"; ++at) results.push_back(&messages[at + 1]);
        for (const ai::FunctionCall& call : message.toolCalls) {
            const auto result = std::ranges::find(results, call.id, &ai::Message::toolCallId);
            if (result == results.end()) {
                repaired.push_back(ToolMessage(call, std::string(kNotExecuted)));
            } else {
                repaired.push_back(**result);
                // The row of a call that was cut off may only have the name for people.
                repaired.back().name = call.name;
                // A result is used once, so two calls with the same id take two different results.
                results.erase(result);
            }
        }
        for (const ai::Message* unused : results) repaired.push_back(Observation(OutputOf(unused->content)));
    }
    return repaired;
}

}  // namespace agents
