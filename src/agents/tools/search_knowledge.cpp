/*
 * Registers the tool that searches a project's knowledge base and writes the hits as numbered
 * text. The handler checks that the run may reach the base, searches, and formats the response. A
 * base::Error on this path doesn't leave the handler: it becomes the error part of the observation
 * and marks the result as failed. Finding nothing is a success with a message of its own.
 */
#include <fmt/format.h>

#include "agents/loop/tool_context.h"
#include "agents/tools/arguments.h"
#include "agents/tools/builtin_tools.h"
#include "ai/knowledge/knowledge_bases.h"
#include "base/error.h"

namespace agents {
namespace {

// Both outcomes repeat the base and the query, so the model can tell several searches apart.
std::string FormatSearchKnowledgeResponse(const ai::SearchKnowledgeResponse& response) {
    const std::string where = fmt::format("in knowledge base '{}' (ID: {}) for query: {}", response.knowledgeName,
                                          response.knowledgeId, response.query);
    if (response.results.empty()) return fmt::format("No relevant content found {}", where);
    std::string text = fmt::format("Found {} results {}\n\n", response.results.size(), where);
    int number = 0;
    // Numbers start at 1 and follow the order of the response; nothing is sorted here. A score of
    // 0.5 is written as "(Score: 0.5000)", and one of 0 is left out.
    for (const ai::SearchKnowledgeResult& result : response.results) {
        // Without one, its words have found it.
        const std::string score = result.score != 0 ? fmt::format(" (Score: {:.4f})", result.score) : "";
        text += fmt::format("--- Result {}{} ---\n{}\n\n", ++number, score, result.pageContent);
    }
    return text;
}

}  // namespace

void AddSearchKnowledge(Tools& tools, const BuiltinServices& services) {
    const auto search = [&knowledge = services.knowledge](const ToolContext& context, const ToolCall& call) {
        // Stays in place when something below throws, so a failed call shows this sentence
        // together with its error.
        std::string output = "No results found.";
        std::string error;
        try {
            // Read inside the try block, so that an Error over a bad argument is reported to the
            // model like any other.
            const std::int64_t id = IntArg(call, "knowledge_id");
            // Must come before the search, so that a base outside the run's reach isn't queried.
            context.reach.CheckKnowledge(id);
            output = FormatSearchKnowledgeResponse(
                knowledge.SearchKnowledge(context.project, id, call.Str("query"), IntArg(call, "top_k"), context.stop));
        } catch (const base::Error& failure) {
            error = failure.what();
        }
        context.EmitToolResult("Search Knowledge", "", error);
        return ToolResult{.observation = fmt::format("The knowledge search is executed.\nOutput:\n{}\nError:{}", output,
                                                     error.empty() ? "<nil>" : error),
                          .hasFailed = !error.empty()};
    };
    // The stored handler refers to the knowledge service, which has to outlive the tool.
    tools.Register({.name = "search_knowledge",
                    .display = "Search Knowledge",
                    .description = "Search the project's knowledge bases for relevant information. Use this when you "
                                   "need to find domain-specific knowledge or documentation.",
                    .params = {{"knowledge_id", true, "", "The ID of the knowledge base to search"},
                               {"query", true, "", "The search query"},
                               {"top_k", false, "",
                                "The number of top results to return (default: what the knowledge base says)"}},
                    .run = search});
}

}  // namespace agents
