#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "ai/knowledge/base_files.h"
#include "ai/knowledge/embeddings.h"
#include "ai/knowledge/keyword_index.h"
#include "ai/knowledge/knowledge.h"
#include "base/workers.h"
#include "state/locks.h"

namespace accounts {
class Credentials;
}
namespace workspace {
class ProjectFiles;
class Uploads;
}  // namespace workspace

namespace ai {

class DocumentReader;

struct SearchKnowledgeResult {
    double score = 0;  // the cosine: 1 for the same meaning
    std::string pageContent;
};
BOOST_DESCRIBE_STRUCT(SearchKnowledgeResult, (), (score, pageContent))

struct SearchKnowledgeResponse {
    std::int64_t knowledgeId = 0;
    std::string knowledgeName;
    std::string query;
    std::vector<SearchKnowledgeResult> results;
};
BOOST_DESCRIBE_STRUCT(SearchKnowledgeResponse, (), (knowledgeId, knowledgeName, query, results))

// The documents that projects have uploaded for their workflows and agents to look things up in.
class KnowledgeBases final : public accounts::DataOwner {
public:
    KnowledgeBases(storage::Databases& databases, state::Locks& locks, accounts::Credentials& credentials,
                   workspace::ProjectFiles& files, workspace::Uploads& uploads, DocumentReader& documents,
                   http::Client& client, const config::CmdFlag& flag);

    std::optional<Knowledge> GetKnowledge(const std::string& project, std::int64_t id);
    std::vector<Knowledge> GetKnowledges(const std::string& project, const std::vector<std::int64_t>& ids);
    // Newest first; the keyword is a part of the name.
    accounts::Page<Knowledge> GetKnowledgeList(const std::string& project, const std::string& keyword,
                                               std::int64_t limit, std::int64_t offset);
    // As JSON text.
    std::string GetChunks(const Knowledge& knowledge) const;

    // Both read the document, have it embedded and return when it can be searched; they throw Error and leave what was
    // there if that fails. `wanted` holds what a person has chosen; an update leaves the name and description alone. A
    // new base has its vectors in its folder.
    std::int64_t AddKnowledge(Knowledge wanted, const std::stop_token& stop);
    void UpdateKnowledge(Knowledge current, const Knowledge& wanted, const std::stop_token& stop);
    // What isn't given stays, and so does the name for a blank one. Throws Error when the project has no such base.
    void RenameKnowledge(const std::string& project, std::int64_t id, const std::optional<std::string>& name,
                         const std::optional<std::string>& desc);
    void DeleteKnowledge(const std::string& project, const std::vector<std::int64_t>& ids);
    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;

    // Those that have to be read again: they can't be searched by meaning any more, or a former version has read their
    // document in another way.
    std::vector<Knowledge> GetOutdated(const std::string& project);

    // Both search by meaning and by words. `count` below 1 stands for what the base's settings say. They throw Error
    // when there is no such base, and when it can't be searched by meaning and the words find nothing.
    SearchKnowledgeResponse SearchKnowledge(const std::string& project, std::int64_t id, const std::string& query,
                                            std::int64_t count, const std::stop_token& stop);
    // Only what the base's settings call a match.
    SearchKnowledgeResponse Retrieve(const std::string& project, std::int64_t id, const std::string& query,
                                     std::int64_t count, const std::stop_token& stop);

private:
    struct Document;
    struct Opened;

    Document Read(const std::string& project, const std::string& file_id, const std::stop_token& stop) const;
    // `store` writes the row; until it has, nobody else removes the files.
    void IndexDocument(Knowledge& knowledge, const Document& document, const EmbeddingModel& model,
                       const std::stop_token& stop, const std::function<void()>& store);
    bool Place(Knowledge& knowledge, const Document& document, const BaseMeta& meta) const;
    state::LockHandle Lock(const Knowledge& knowledge);
    BaseFiles FilesOf(const std::string& project, std::string_view collection) const;
    EmbeddingModel ModelOf(const std::string& project, std::int64_t credential);
    EmbeddingModel ModelOf(const Knowledge& knowledge, const BaseMeta& meta);
    void RemoveIfUnused(const Knowledge& knowledge, const std::string& next_file = {});
    void CleanKeywords();
    Opened Open(const std::string& project, std::int64_t id, const std::string& query, const std::stop_token& stop);
    std::vector<Nearest> Find(const Opened& base, std::size_t count, const std::vector<std::int64_t>& only = {});
    std::vector<WordMatch> FindWords(const Opened& base, std::size_t count);
    SearchKnowledgeResponse Search(const Opened& base, std::int64_t count, double min_score);

    storage::Databases& databases_;
    state::Locks& locks_;
    accounts::Credentials& credentials_;
    workspace::ProjectFiles& files_;
    workspace::Uploads& uploads_;
    DocumentReader& documents_;
    http::Client& client_;
    Embeddings embeddings_;
    KeywordIndex keywords_;
    // Another process may have deleted some, and each has an index of its own.
    const base::PeriodicTask cleaning_{"remove the words of deleted knowledge bases", std::chrono::hours(1),
                                       [this](const std::stop_token&) { CleanKeywords(); }};
};

}  // namespace ai
