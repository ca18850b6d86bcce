/*
 * Answers requests to list, show, make, change and delete a project's knowledge bases. Adding and
 * updating are handed to indexers_ by Index and answered through Reply when the work ends, while
 * the other routes answer at once. Such work outlives the handler, so it holds copies of what it
 * needs from the request, but it also uses this object, which must stay alive until the work is
 * done. Lookups take the caller's project, so an id from another project is treated like an
 * unknown one.
 */
#include "api/ai/knowledge.h"

#include <fmt/format.h>

#include <optional>

#include "agents/cards/agent_cards.h"
#include "ai/knowledge/knowledge_bases.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "workflows/relations.h"

namespace api {
namespace {

using base::codes::kInvalidParams;
using base::codes::kPermissionDenied;

// Serves both ways: as the id in a request and as the answer once a base has been indexed.
struct BaseId {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(BaseId, (), (id))

struct BaseName : BaseId {
    std::string name;
    // Optional so that a description that wasn't sent differs from one that was sent empty.
    std::optional<std::string> desc;
};
BOOST_DESCRIBE_STRUCT(BaseName, (BaseId), (name, desc))

struct BaseIds {
    std::vector<std::int64_t> ids;
};
BOOST_DESCRIBE_STRUCT(BaseIds, (), (ids))

struct WantedBase : BaseId {
    // Name and description are optional for the update route, which renames only if at least one
    // of them was sent.
    std::optional<std::string> name;
    std::optional<std::string> desc;
    std::string fileId;
    std::string sep;
    std::int64_t topK = 0;
    double scoreThreshold = 0;
    std::int64_t chunkSize = 0;
    std::int64_t chunkOverlap = 0;
    std::string dbServer;
    std::string db;
    std::string llmServer;
    std::string llmModel;
    std::int64_t llmCredId = 0;
};
BOOST_DESCRIBE_STRUCT(WantedBase, (BaseId),
                      (name, desc, fileId, sep, topK, scoreThreshold, chunkSize, chunkOverlap, dbServer, db, llmServer,
                       llmModel, llmCredId))

struct BaseChunks {
    std::int64_t id = 0;
    std::string filename;
    std::string filePath;
    json::Value chunks;
};
BOOST_DESCRIBE_STRUCT(BaseChunks, (), (id, filename, filePath, chunks))

ai::Knowledge ToKnowledge(const WantedBase& wanted, const Caller& caller) {
    ai::Knowledge knowledge;
    // User and project come from the caller, never from the request. The id isn't carried over: a
    // new base has none yet, and an update passes the current base along separately.
    knowledge.user = caller.user;
    knowledge.project = caller.project;
    // Here a missing name and an empty one become the same, so whoever needs the difference must
    // look at the request's own fields.
    knowledge.name = wanted.name.value_or("");
    knowledge.desc = wanted.desc.value_or("");
    knowledge.fileId = wanted.fileId;
    knowledge.sep = wanted.sep;
    knowledge.topK = wanted.topK;
    knowledge.scoreThreshold = wanted.scoreThreshold;
    knowledge.chunkSize = wanted.chunkSize;
    knowledge.chunkOverlap = wanted.chunkOverlap;
    knowledge.dbServer = wanted.dbServer;
    knowledge.db = wanted.db;
    knowledge.llmServer = wanted.llmServer;
    knowledge.llmModel = wanted.llmModel;
    knowledge.llmCredId = wanted.llmCredId;
    return knowledge;
}

}  // namespace

// Runs the work on indexers_ and answers with the id that it returns.
void KnowledgeApi::Index(const Reply& reply, std::function<std::int64_t(const std::stop_token& stop)> index) {
    // The job owns its copies of reply and index, since the handler has returned by the time it
    // runs. The token comes from end_, so a stop requested there reaches the work that is waiting
    // as well as the work that is running.
    indexers_.Post([reply, index = std::move(index), stop = end_.get_token()] {
        try {
            reply.Send(Ok(BaseId{index(stop)}));
        } catch (...) {
            // Nobody else is left to answer the request, so whatever was thrown, of any type, must
            // end in the reply.
            reply.Fail(std::current_exception());
        }
    });
}

void KnowledgeApi::ChooseForOwnAgent(const Caller& caller, std::int64_t id) try {
    // Runs after the base has been added. Only base::Error is swallowed; another exception would
    // get to Index and be reported as a failure.
    cards_.AddKnowledge(cards_.EnsureDefaultAgent(caller.user, caller.project, caller.lang).uid, id);
} catch (const base::Error& error) {
    // The base is there, and would be made twice if this counted as a failure.
    base::log::Warning("the knowledge base {} isn't chosen for an agent: {} {}", id, error.what(), error.Cause());
}

// Names what uses a base, for people to read: first agents, then workflow nodes. The list is empty
// if nothing does.
std::vector<std::string> KnowledgeApi::UsersOf(const Caller& caller, std::int64_t id) {
    std::vector<std::string> names;
    // An agent of the caller appears as "Helper", the same one of user u2 as "Helper (u2)".
    for (const agents::AgentCard& card : cards_.GetAgentsWithKnowledge(caller.project, id))
        names.push_back(card.userId == caller.user ? card.name : fmt::format("{} ({})", card.name, card.userId));
    // A node is shown behind its workflow, as in "Orders › Search".
    for (const auto& [workflow, node] : workflows::GetNodesWithKnowledge(databases_, types_, caller.project, id))
        names.push_back(fmt::format("{} › {}", workflow, node));
    return names;
}

void KnowledgeApi::Register(Routes& routes) {
    routes.Post("/rag/knowledge_list", Right::Read, [this](const Caller& caller, const ListRequest& request) {
        // The keyword is trimmed, so blanks around it don't affect the search.
        const auto page = bases_.GetKnowledgeList(caller.project, std::string(base::Trim(request.keyword)),
                                                  request.Limit(), request.Offset());
        return List(page.total, page.list);
    });
    routes.Post("/rag/outdated_knowledge", Right::Read,
                [this](const Caller& caller) { return Ok(bases_.GetOutdated(caller.project)); });
    routes.Get("/rag/knowledge_users/:id", Right::Read,
               [this](const Caller& caller, const BaseId& request) { return Ok(UsersOf(caller, request.id)); });
    routes.Post("/rag/add_knowledge", Right::Write,
                [this](const Caller& caller, const WantedBase& wanted, const Reply& reply) {
                    // The wanted values are converted before the job is posted. The caller is
                    // copied too, because choosing the base for the caller's agent happens inside
                    // the job.
                    Index(reply, [this, caller, knowledge = ToKnowledge(wanted, caller)](const std::stop_token& stop) {
                        const std::int64_t id = bases_.AddKnowledge(knowledge, stop);
                        ChooseForOwnAgent(caller, id);
                        return id;
                    });
                });
    routes.Post("/rag/update_knowledge", Right::Write,
                [this](const Caller& caller, const WantedBase& wanted, const Reply& reply) {
                    // Looked up before anything is posted, so an unknown id is refused at once and
                    // doesn't wait for the indexers.
                    auto current = bases_.GetKnowledge(caller.project, wanted.id);
                    if (!current) throw caller.Refusal(kInvalidParams, "invalid_request_param");
                    // Name and desc travel beside knowledge as optionals, because ToKnowledge has
                    // turned missing ones into "".
                    Index(reply, [this, current = *current, name = wanted.name, desc = wanted.desc,
                                  knowledge = ToKnowledge(wanted, caller)](const std::stop_token& stop) {
                        bases_.UpdateKnowledge(current, knowledge, stop);
                        // Only reached if the update didn't throw. A field that wasn't sent is
                        // passed on as missing, not as empty text.
                        if (name || desc) bases_.RenameKnowledge(current.project, current.id, name, desc);
                        return current.id;
                    });
                });
    // Its text isn't read again.
    routes.Post("/rag/rename_knowledge", Right::Write, [this](const Caller& caller, const BaseName& request) {
        // Trimming is only for this check; the name is passed on as it was sent.
        if (base::Trim(request.name).empty()) base::ThrowInvalid("name is required", base::OnPages("agent.no_name"));
        bases_.RenameKnowledge(caller.project, request.id, request.name, request.desc);
        return Ok();
    });
    routes.Get("/rag/knowledge/:id", Right::Read, [this](const Caller& caller, const BaseId& request) {
        const auto knowledge = bases_.GetKnowledge(caller.project, request.id);
        // An unknown id and one of another project get the same refusal.
        if (!knowledge) throw base::Error(kPermissionDenied);
        return Ok(*knowledge);
    });
    routes.Get("/rag/knowledge_chunks/:id", Right::Read, [this](const Caller& caller, const BaseId& request) {
        const auto knowledge = bases_.GetKnowledge(caller.project, request.id);
        if (!knowledge) throw base::Error(kPermissionDenied, std::string(storage::kNoRow));
        // GetChunks returns JSON as text. It's parsed so that the chunks become part of the
        // answer's JSON and not one quoted string.
        return Ok(
            BaseChunks{knowledge->id, knowledge->name, knowledge->filePath, json::Parse(bases_.GetChunks(*knowledge))});
    });
    routes.Post("/rag/delete_knowledge", Right::Write, [this](const Caller& caller, const BaseIds& request) {
        // All ids are checked before the first deletion: with 3 and 4, where 4 belongs to another
        // project, 3 stays as well.
        for (const std::int64_t id : request.ids)
            if (!bases_.GetKnowledge(caller.project, id)) throw base::Error(kPermissionDenied);
        bases_.DeleteKnowledge(caller.project, request.ids);
        return Ok();
    });
}

}  // namespace api
