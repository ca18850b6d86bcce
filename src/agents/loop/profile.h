#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "agents/loop/tools.h"
#include "ai/models/window.h"

namespace agents {

// Around which the conversation takes place. Texts of tools and prompts may name these values: "{{current_path}}",
// "{{code_snippet_storage_path}}", "{{file_storage_path}}" and "{{language}}".
struct Env {
    std::string os;
    std::string shell;
    std::string language;
    std::string today;  // the date alone: with the time, no two messages would have the same prompt
    std::string workDir;
    std::string sharedDir;  // that others read, too
    std::string homeDir;
    std::string codeSnippetPath;
    std::string fileStoragePath;

    std::string Fill(std::string_view text) const;
};

struct Section {
    std::string title;
    std::string content;
};

// The names of the tools that end a run, "" where there is none; and further rules, a line each.
struct Protocol {
    std::string completion;
    std::string endSession;
    std::string askUser;
    std::string rules;
};

// How a conversation is kept within what its model can read.
struct CompactionSettings {
    // Whether what earlier runs have left becomes a summary, or its oldest part is left out. What a run does itself is
    // always summed up.
    bool enabled = false;
    ai::Window window = {};
    std::int64_t keepRecentTokens = 20'000;  // that no summary takes in, if there is room for them
};

// What one run of an agent is made of. It doesn't change while the run lasts.
struct Profile {
    std::string identity;  // how the system prompt begins
    std::vector<std::string> tools;
    std::vector<Tool> inlineTools;       // only of this run
    std::vector<std::string> parseOnly;  // tools that the prompt doesn't mention, but the model may call
    Protocol protocol;
    std::vector<Section> sections;
    Env env;
    int maxTurns = 0;  // 0: 25
    std::string product;
    std::string model;
    CompactionSettings compaction;
    bool textEndsTurn = false;  // an answer without a tool call ends the run
    std::string continueNote;   // else: what the model is told then

    // For a run that nobody watches: nobody would answer.
    void LeaveOutQuestions() { std::erase(tools, std::exchange(protocol.askUser, {})); }

    // Those that the prompt lists, each once: the protocol's, those of this run, and `tools`.
    std::vector<const Tool*> ResolveTools(const Tools& all) const;
    // The same with `parseOnly`: those that the model may call.
    std::vector<const Tool*> CallableTools(const Tools& all) const;
    // Any tool by its name, whether the run may use it or not. A tool of this run comes first.
    const Tool* FindTool(const Tools& all, std::string_view name) const;
    std::vector<ai::ToolSchema> ToolSchemas(const Tools& all) const;
};

// A text of the tool, with the part between "{{#requires name}}" and "{{/requires}}" only where that tool is enabled.
std::string ApplyRequires(const std::string& text, const Tool& tool, const std::vector<const Tool*>& enabled);

// The text of the run's "system" message.
std::string BuildSystemPrompt(const Profile& profile, const Tools& all);

}  // namespace agents
