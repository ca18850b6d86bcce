/*
 * Asks one of the project's knowledge bases a question and joins the passages found into a single
 * text for later nodes. The constructor checks the settings, and Run turns an error of the search
 * into a failed outcome.
 */
#include "ai/bundle.h"
#include "ai/knowledge/knowledge_bases.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Finds what a document of the project says about a question.
class KnowledgeRetrieval final : public engine::BaseApp {
public:
    KnowledgeRetrieval(const engine::NodeSetup& setup, ai::Bundle& ai)
        : BaseApp(setup), ai_(ai), id_(Settings().Integer("knowledge_id")), query_(Settings().Trimmed("query")) {
        if (id_ <= 0) Refuse("knowledge_id is required", base::Because("empty").At("knowledge_id"));
        if (query_.empty()) Refuse("query is required", base::Because("empty").At("query"));
    }

    engine::Outcome Run() override {
        try {
            // The project comes from the run, not from a setting. The value of top_k is passed on
            // unchecked.
            const auto found = ai_.knowledgeBases.Retrieve(Execution().Record().project, id_, query_,
                                                           Settings().Integer("top_k"), StopToken());
            // The passages "A" and "B" become "A\n\nB". If nothing is found, content is empty and
            // the node still ends as done.
            std::string content;
            for (const ai::SearchKnowledgeResult& one : found.results)
                content.append(content.empty() ? "" : "\n\n").append(one.pageContent);
            json::Value output = json::ToValue(found);
            // Added beside the result's own fields, so later nodes can use either.
            output.as_object().emplace("content", std::move(content));
            return Done(std::move(output));
        } catch (const base::Error& error) {
            Error(error.what());
            return Fail(error.what(), base::ReasonOf(error, base::Because("other").Quoting(error.what())));
        }
    }

private:
    ai::Bundle& ai_;
    const std::int64_t id_;
    const std::string query_;
};

}  // namespace

void AddKnowledgeRetrieval(engine::Factory& factory, const Services& services) {
    factory.Add<KnowledgeRetrieval>("knowledge-retrieval", services.ai);
}

}  // namespace nodes
