/*
 * Feeds stored rows to ReplayHistory and checks the conversation that a model would read. Row
 * builds a stored row, and Told flattens the replayed messages into one line, so that order,
 * roles, call ids and text are compared as a single string. The tests cover the pairing of calls
 * with results, pictures, summaries and messages that a model shouldn't get. Two more check that
 * MessageMeta keeps a field it doesn't know and that WorkOf tells a helper's steps.
 */
#include "agents/transcripts/history.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "agents/sessions/message_meta.h"
#include "agents/transcripts/done_work.h"

namespace agents {
namespace {

// "assistant text calls=a,b | tool text of=a | user text"
std::string Told(const Messages& messages) {
    std::string told;
    for (const ai::Message& message : messages) {
        told += fmt::format("{}{} {}", told.empty() ? "" : " | ", message.role, message.content);
        for (const ai::FunctionCall& call : message.toolCalls) told += " calls " + call.id;
        if (!message.toolCallId.empty()) told += " of " + message.toolCallId;
    }
    return told;
}

// The content stands in toolResult too, so a tool's row carries its text in both fields.
AgentMessage Row(const char* role, const char* content, const char* metadata = "", const char* raw = "") {
    return {.role = role, .content = content, .toolResult = content, .metadata = metadata, .raw = raw};
}

constexpr const char* kCalls =
    R"({"tool_calls":[{"id":"a","name":"read","arguments":{}},{"id":"b","name":"read","arguments":{}}]})";
constexpr const char* kOfA = R"({"tool_call_id":"a","name":"read"})";
constexpr const char* kOfB = R"({"tool_call_id":"b","name":"read"})";
constexpr const char* kOfC = R"({"tool_call_id":"c","name":"read"})";

// In the first case the results are stored as b, a and come back as a, b, the order of the calls.
// No call has the id c, so its result turns into a user message. In the last case the metadata
// can't be parsed and the raw text wins over the content.
TEST(HistoryTest, EveryCallIsFollowedByItsResult) {
    const struct {
        std::vector<AgentMessage> rows;
        const char* expected;
    } cases[] = {
        {{Row("assistant", "Look.", kCalls), Row("tool", "B", kOfB), Row("tool", "", kOfA)},
         "assistant Look. calls a calls b | tool (no output) of a | tool B of b"},
        // A run that ended before its tools had, as after a crash.
        {{Row("assistant", "Look.", kCalls), Row("tool", "A", kOfA), Row("user", "Go on")},
         "assistant Look. calls a calls b | tool A of a | "
         "tool Tool call was not executed: no result was recorded for it. of b | user Go on"},
        {{Row("assistant", "Look.", kCalls), Row("tool", "A", kOfA), Row("tool", "B", kOfB), Row("tool", "C", kOfC)},
         "assistant Look. calls a calls b | tool A of a | tool B of b | user <observation>C</observation>"},
        {{Row("user", "Hi"), Row("tool", "C", kOfC)}, "user Hi | user <observation>C</observation>"},
        // Calls that the model wrote as text.
        {{Row("assistant", "Shown"), Row("tool", "1", "", "<read>"), Row("tool", "2"), Row("assistant", " ")},
         "assistant <read> | user <observation>1\n\n2</observation>"},
        {{Row("assistant", "Shown", "{broken", "Written"), Row("tool", "lost"), Row("note", "x")}, "assistant Written"},
    };
    for (const auto& [rows, expected] : cases) EXPECT_EQ(Told(ReplayHistory(rows)), expected);
}

// The cost has the wrong type and is dropped, while the unknown field survives whole and is
// written after the known one.
TEST(HistoryTest, ARowKeepsWhatAnotherVersionHasNoted) {
    EXPECT_EQ(MessageMeta::Read(R"({"later":{"a":1},"status":"done","cost":"?"})").Text(),
              R"({"status":"done","later":{"a":1}})");
}

// A killed server leaves the row of a sub-agent with its name for people, which some providers refuse.
TEST(HistoryTest, AResultHasTheNameOfItsCall) {
    AgentMessage row = Row("tool", "", R"({"tool_call_id":"a","status":"running"})");
    row.toolName = "My clerk";
    EXPECT_EQ(ReplayHistory({Row("assistant", "Look.", kCalls), row}).at(1).name, "read");
}

// Else a picture that the provider doesn't take blocks the conversation for good.
TEST(HistoryTest, ARefusedPictureIsNotSentAgain) {
    const AgentMessage picture = Row("user", "See", R"({"images":["data:image/svg+xml;base64,aGk="]})");
    const auto failed = [](const char* why) {
        return Row("assistant", "", fmt::format(R"({{"failure":{{"key":"{}","values":{{}}}}}})", why).c_str());
    };
    // The first message loses its picture when agent.model_said follows with no answer in between,
    // even if the user wrote again. A rate limit says nothing against the picture, and an answer
    // in between shows that the provider took it, so both keep it.
    const struct {
        std::vector<AgentMessage> rows;
        std::size_t kept;
    } cases[] = {
        {{picture, failed("agent.model_said")}, 0},
        {{picture, Row("user", "Hello?"), failed("agent.model_said")}, 0},
        {{picture, failed("agent.rate_limit")}, 1},
        {{picture, Row("assistant", "A tree"), Row("user", "Sure?"), failed("agent.model_said")}, 1},
    };
    for (const auto& [rows, kept] : cases) {
        const ai::Message asked = ReplayHistory(rows).at(0);
        EXPECT_EQ(asked.images.size(), kept);
        // A dropped picture has to leave a note with "left out" in the message, and a kept one
        // must not.
        EXPECT_EQ(asked.content.find("left out") == std::string::npos, kept == 1) << asked.content;
    }
}

// The model would take them for its own answers, and for the language of the talk.
TEST(HistoryTest, TheServersOwnWordsAreNotTheModels) {
    // A bare command and the reply marked by a text key both vanish; with words behind it,
    // /compact reaches the model as written.
    EXPECT_EQ(Told(ReplayHistory({Row("user", "Hi"), Row("user", "/compact"),
                                  Row("assistant", "压缩失败", R"({"text":{"key":"agent.compact_failed"}})"),
                                  Row("user", "/compact it, please")})),
              "user Hi | user /compact it, please");
}

TEST(HistoryTest, PicturesAndSummariesComeBack) {
    const Messages messages = ReplayHistory(
        {Row("summary", "All was well."), Row("user", "See", R"({"images":["data:image/png;base64,aGk="]})")});
    EXPECT_NE(messages.at(0).content.find("<compaction_summary>\nAll was well."), std::string::npos);
    EXPECT_EQ(messages.at(1).images, std::vector<std::string>{"data:image/png;base64,aGk="});
}

// A step stands there as it begins, and again as it ends.
TEST(HistoryTest, AHelpersStepsTellWhatItHadDone) {
    // Call a has a start and an end and gives one line with its trimmed result; b has only a start
    // and is told as cut off. The 7 is no object and must be passed over.
    const json::Value steps = json::Parse(R"([
        {"type": "start", "callId": "a", "toolKey": "bash", "toolArgs": "{1}"},
        {"type": "done", "callId": "a", "toolKey": "bash", "toolArgs": "{1}", "result": " sorted "},
        {"type": "start", "callId": "b", "toolKey": "write", "toolArgs": "{2}"}, 7])");
    const std::string work = WorkOf(steps.get_array());
    EXPECT_NE(work.find("\n- bash {1}: sorted\n- write {2}: [cut off, and perhaps done in part]"), work.npos) << work;
    EXPECT_EQ(WorkOf(json::Array()), "");
}

}  // namespace
}  // namespace agents
