/*
 * Offers a model one tool that searches knowledge bases by keyword and cuts the server's answer
 * down to the total and a few members of each entry.
 */
#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

using Call = PlatformCall;

struct KnowledgeBase {
    std::int64_t id = 0;
    std::string name;
    std::string desc;
};
BOOST_DESCRIBE_STRUCT(KnowledgeBase, (), (id, name, desc))

struct Page {
    std::int64_t total = 0;
    std::vector<KnowledgeBase> list;
};
BOOST_DESCRIBE_STRUCT(Page, (), (total, list))

// How their documents are divided and read is of no use to a model.
std::string ListKnowledgeBases(const Call& call) {
    const std::string answer = call.Post("/v1/rag/knowledge_list",
                                         {{"keyword", call.Text("keyword")}, {"limit", call.Limit(20)}, {"offset", 0}});
    // A null result means the server reported an error or the answer could not be read; it is then
    // passed on untouched, so that the model sees the message.
    const json::Value result = ResultIn(answer);
    return result.is_null() ? answer : json::Text({{"response", json::ToValue(json::To<Page>(result))}});
}

}  // namespace

std::vector<PlatformTool> KnowledgeBaseTools() {
    return {{kPlatformSkill,
             "list_knowledge_bases",
             "List the knowledge bases that agents and nodes can search. People make them.",
             {Takes("keyword"), Takes("limit", "Default 20, max 100.", kNumber)},
             ListKnowledgeBases}};
}

}  // namespace agents
