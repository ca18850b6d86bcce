#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "agents/hosts/web_chat_config.h"
#include "agents/loop/agent.h"
#include "agents/tracing/trace_hook.h"
#include "engine/node.h"

namespace agents {
struct Bundle;
}
namespace workflows {
class Workflows;
}

namespace nodes {

struct AgentOutput {
    std::string content;
    std::int64_t token = 0;
    bool isSessionFinish = false;
    std::string sessionId;
    std::string userId;
    std::string runId;
    std::string folder;  // where it has worked, so that later nodes find its files
};
BOOST_DESCRIBE_STRUCT(AgentOutput, (), (content, token, isSessionFinish, sessionId, userId, runId, folder))

// A node as which an agent works. It holds its thread until the agent is done.
class AgentNode : public engine::BaseApp {
protected:
    AgentNode(const engine::NodeSetup& setup, agents::Bundle& agents, workflows::Workflows& workflows);

    // For whom the agent works, with the project's rights, and whose agents it may use: those of the one to whom the
    // workflow belongs, also in a colleague's test.
    agents::Asker Asker() const;

    // What somebody has written in a chat, with the files that came with it: they go to where the agent works, since it
    // reaches no others.
    std::string WithSentFiles(const agents::WebChatConfig& config, const std::string& text) const;

    // Lets an agent work with its sub-agents, which come as tools, and records it all. `work` begins the agent's loop.
    using Work = std::function<agents::RunResult(std::vector<agents::Tool> sub_agents, agents::TraceHook* trace)>;
    agents::RunResult Trace(agents::WebChatConfig config, const std::string& prompt, const Work& work) const;
    // For a run that could not begin, so that it is found among the others.
    void TraceFailure(agents::WebChatConfig config, const std::string& prompt, const std::string& error) const;

    // The node's end, with what the agent has said as "content".
    engine::Outcome End(const agents::WebChatConfig& config, const agents::RunResult& result, AgentOutput output) const;
    // The end of one whose model had no room for the whole answer.
    static engine::Outcome CutOff(json::Value output);

    // Requested when the run is stopped or the server ends.
    std::stop_token AgentStop() const { return stop_.get_token(); }

    agents::Bundle& agents_;
    workflows::Workflows& workflows_;

private:
    using OnStop = std::stop_callback<std::function<void()>>;

    // Whether others than the project's members can start the workflow.
    bool IsForAnybody() const;
    void NameOrigin(agents::WebChatConfig& config) const;

    std::stop_source stop_;
    const OnStop on_run_stop_;
    const OnStop on_server_end_;
};

// What an agent has to say at its end: its answer, its question, or why there is none.
std::string AnswerOf(const agents::RunResult& result);
// A question and the answers to choose from, as one text.
std::string QuestionText(const agents::AskUserPayload& question);

}  // namespace nodes
