/*
 * Makes, searches and deletes the knowledge bases of projects. The row of a base lies in the main
 * database, its chunks in a folder, its vectors there or on a Qdrant server, and its words in a
 * keyword index. Adding and updating share IndexDocument, which writes the files and then stores
 * the row under one lock; deleting takes the row away first and then, under the same lock, the
 * files that no other row uses. Search joins the ranking by vectors with the one by words, and
 * does with words alone when the question can't be embedded.
 */
#include "ai/knowledge/knowledge_bases.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>
#include <map>
#include <set>

#include "accounts/credentials/credentials.h"
#include "ai/knowledge/document_text.h"
#include "ai/knowledge/qdrant.h"
#include "ai/models/llm_settings.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "config/settings.h"
#include "workspace/files/project_files.h"
#include "workspace/files/uploads.h"

namespace ai {
namespace {

constexpr std::size_t kDigitsOfId = 32;
constexpr std::int64_t kUsualCount = 5;
constexpr std::int64_t kMaxCount = 100;
constexpr std::size_t kMaxFilename = 150;  // within the name of a collection
const std::string kQdrant = "qdrant";

// The same text gives the same id, which is how documents of equal text come to share one folder.
std::string DigestId(const std::string& text) { return base::Sha256(text).substr(0, kDigitsOfId); }

std::string FolderText(const std::string& project, const std::string& collection) {
    return fmt::format("./space/{}/knowledge/{}", project, collection);
}

// The name under which the keywords of a base are indexed. Other chunks get another name.
std::string KeywordName(const Knowledge& knowledge) {
    // The way of cutting is part of the name because the index refers to chunks by their ids,
    // which mean other passages after another cut. The model is left out, since words don't depend
    // on it.
    return fmt::format("{}/{} {} {} {}", knowledge.project, knowledge.collectionName, knowledge.chunkSize,
                       knowledge.chunkOverlap, knowledge.sep);
}

// Each process of a cluster has a file of its own, also where some share a folder.
std::filesystem::path KeywordFile(const config::CmdFlag& flag) {
    return flag.IsCluster() ? fmt::format("fts/fts_{}.db", flag.port) : "fts/fts.db";
}

ChunkSettings CutOf(const Knowledge& knowledge) { return {knowledge.sep, knowledge.chunkSize, knowledge.chunkOverlap}; }

// Zero and less stand for "not given", so an overlap of 0 turns into the usual one. It has to run
// before CutOf, whose result is written into the meta and compared with that of other bases.
void FillIn(Knowledge& knowledge) {
    if (knowledge.chunkSize <= 0) knowledge.chunkSize = ChunkSettings().size;
    if (knowledge.chunkOverlap <= 0) knowledge.chunkOverlap = ChunkSettings().overlap;
    if (knowledge.sep.empty()) knowledge.sep = ChunkSettings().sep;
}

// Neither Qdrant nor a file system takes all characters of a name, or any length.
std::string QdrantName(const std::string& project, const std::string& filename, const std::string& file_id) {
    // The file's id comes last and is not shortened, so it still tells apart long names that begin
    // alike. Project "p", file "a:b.pdf" and id "7" give "p_a_b.pdf_7".
    std::string name = fmt::format("{}_{}_{}", project, base::FirstBytes(filename, kMaxFilename), file_id);
    for (char& c : name)
        if (std::string_view("<>:\"/\\|?*").find(c) != std::string_view::npos) c = '_';
    return name;
}

std::int64_t CountOf(std::int64_t wanted, std::int64_t usual) {
    // Without a wish, the usual count of the base holds, and without that one kUsualCount: (0, 8)
    // gives 8, (0, 0) gives 5 and (500, 8) gives 100.
    return std::min(wanted > 0 ? wanted : usual > 0 ? usual : kUsualCount, kMaxCount);
}

// Whether a document has to be read again because that is done in another way now. A PDF or a plain text reads the
// same.
bool ReadsDifferently(const Knowledge& knowledge, const BaseMeta& meta) {
    // A base whose meta carries the present kReading is left alone whatever its ending. A change
    // in how documents are read therefore needs a higher kReading, and the endings concerned in
    // this list.
    constexpr std::string_view kChanged[] = {".csv", ".docx", ".htm", ".html", ".xlsx"};
    const std::string name = base::Lower(knowledge.filename);
    return meta.reading < BaseMeta::kReading &&
           std::ranges::any_of(kChanged, [&](std::string_view ending) { return name.ends_with(ending); });
}

}  // namespace

// An upload, read once for all steps: `content` is kept beside the base, `text` and `tables` are
// cut into chunks, and the digest of `text` names an embedded base.
struct KnowledgeBases::Document {
    std::string name;
    std::string storedName;  // any file system takes it
    std::string content;
    std::string text;
    std::vector<TableRows> tables;
};

// A base with the question that it is asked.
struct KnowledgeBases::Opened {
    Knowledge row;
    BaseFiles files;
    BaseMeta meta;
    std::string query;
    // Holds one row, the vector of the question, or nothing when `failure` is set. Wanted() may be
    // called only in the first case.
    Vectors wanted;
    std::stop_token stop;
    std::exception_ptr failure = nullptr;  // why its words alone can be searched

    std::span<const float> Wanted() const { return wanted.Row(0); }
};

KnowledgeBases::KnowledgeBases(storage::Databases& databases, state::Locks& locks, accounts::Credentials& credentials,
                               workspace::ProjectFiles& files, workspace::Uploads& uploads, DocumentReader& documents,
                               http::Client& client, const config::CmdFlag& flag)
    : databases_(databases),
      locks_(locks),
      credentials_(credentials),
      files_(files),
      uploads_(uploads),
      documents_(documents),
      client_(client),
      embeddings_(client, flag),
      keywords_(KeywordFile(flag)) {}

// With the project in the condition, the id of another project's base finds nothing.
std::optional<Knowledge> KnowledgeBases::GetKnowledge(const std::string& project, std::int64_t id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<Knowledge>("where project=? and id=?", project, id);
    });
}

// Keeps the order of the ids, skips those without a row and repeats a base whose id comes twice.
std::vector<Knowledge> KnowledgeBases::GetKnowledges(const std::string& project, const std::vector<std::int64_t>& ids) {
    std::vector<Knowledge> list;
    for (const std::int64_t id : ids)
        if (auto row = GetKnowledge(project, id)) list.push_back(*std::move(row));
    return list;
}

accounts::Page<Knowledge> KnowledgeBases::GetKnowledgeList(const std::string& project, const std::string& keyword,
                                                           std::int64_t limit, std::int64_t offset) {
    const std::string pattern = storage::Containing(keyword);
    const std::string where = "where project=? and lower(name) like lower(?) escape '!' ";
    return databases_.Main().Read([&](storage::Connection& connection) {
        // The total counts all matches, not just those of this page.
        return accounts::Page<Knowledge>{
            .total = connection.Count<Knowledge>(where, project, pattern),
            .list = connection.Select<Knowledge>(where + "order by id desc limit ? offset ?", project, pattern, limit,
                                                 accounts::PageOffset(offset))};
    });
}

std::string KnowledgeBases::GetChunks(const Knowledge& knowledge) const {
    return FilesOf(knowledge.project, knowledge.collectionName).ChunksText();
}

BaseFiles KnowledgeBases::FilesOf(const std::string& project, std::string_view collection) const {
    return {files_.FolderOf(project), collection};
}

KnowledgeBases::Document KnowledgeBases::Read(const std::string& project, const std::string& file_id,
                                              const std::stop_token& stop) const {
    const auto uploads = uploads_.GetUploadFiles(file_id, project);
    if (uploads.empty()) base::ThrowInternal(std::string(storage::kNoRow));
    const workspace::UploadFile& upload = uploads.front();
    // Compared with the row itself, whatever the lookup has filtered by.
    if (upload.project != project) throw base::Error(base::codes::kPermissionDenied);
    Document document{.name = upload.name,
                      .storedName = std::filesystem::path(upload.content).filename(),
                      .content = {},
                      .text = {},
                      .tables = {}};
    try {
        const auto file = uploads_.Open(upload);
        document.content = file.file.ReadAt(0, file.size).value_or("");
    } catch (const base::Error& error) {
        // Whatever keeps the upload from being opened gets the same message; the real reason goes
        // along as the cause.
        throw base::Error(base::codes::kInternal, "Not Exist", error.what());
    }
    auto [text, tables] = documents_.ReadShown(document.name, document.content, stop);
    document.text = std::move(text);
    document.tables = std::move(tables);
    return document;
}

EmbeddingModel KnowledgeBases::ModelOf(const std::string& project, std::int64_t credential) {
    // Looked up ahead of Need, so that a missing credential is reported with its id and in the
    // words meant for the pages.
    if (!credentials_.GetCreditByIdOrDefaultCred(project, "llm-apikey", credential))
        base::ThrowInternal(fmt::format("invalid credential id:{}: choose another one", credential),
                            base::OnPages("knowledge.no_key"));
    const auto key = credentials_.Need<LLMApiKey>(project, "llm-apikey", credential, "knowledge");
    return embeddings_.ModelOf(key.product, key.apiKey);
}

// The model by which a base can be searched. Throws Error when there is none any more.
EmbeddingModel KnowledgeBases::ModelOf(const Knowledge& knowledge, const BaseMeta& meta) {
    // IndexDocument writes a URL into the meta only for Ollama, so its presence tells which way
    // the base was made. The others get their model through the credential.
    EmbeddingModel model =
        meta.url.empty() ? ModelOf(knowledge.project, knowledge.llmCredId) : Embeddings::OllamaModel(meta.url);
    // Vectors of different models can't be compared. If the credential has moved to another
    // provider, searching would give scores without meaning, so it is refused.
    if (model.provider != meta.provider || model.name != meta.model)
        base::ThrowInternal(
            fmt::format("the knowledge base was made with {} of {}, and its credential is now for {}: "
                        "index it again",
                        meta.model, meta.provider, model.provider));
    return model;
}

// A Qdrant server that hangs holds up only the bases that lie there.
state::LockHandle KnowledgeBases::Lock(const Knowledge& knowledge) {
    // One lock for the embedded bases of a project and another for those on Qdrant. It is not one
    // for each base, because several rows may share a folder and Place has to see which names are
    // taken.
    const bool is_embedded = knowledge.db == Knowledge::kBuiltIn;
    return locks_.LockOrThrow(fmt::format("knowledge#{}#{}", knowledge.project, is_embedded ? "" : kQdrant));
}

// Names the base, and returns whether its vectors are there already. Whole bases keep their names: what is made anew
// gets another one. To be called with the lock.
bool KnowledgeBases::Place(Knowledge& knowledge, const Document& document, const BaseMeta& meta) const {
    // Looking up a name also sets it: the base keeps the last one that was tried, together with
    // its folder.
    const auto present = [&](std::string name) {
        knowledge.collectionName = std::move(name);
        knowledge.filePath = FolderText(knowledge.project, knowledge.collectionName);
        return FilesOf(knowledge.project, knowledge.collectionName).Meta();
    };
    if (meta.store == kQdrant) {
        // Tries "name", "name_2", "name_3" and so on until one has no meta. Since the name is new,
        // the answer is that the vectors are still to be written.
        const std::string name = QdrantName(knowledge.project, document.storedName, knowledge.fileId);
        int number = 1;
        while (present(number == 1 ? name : fmt::format("{}_{}", name, number))) ++number;
        return false;
    }
    // The plain digest of the text is tried first. If a base with other settings has it, the
    // settings go into the digest too, which gives this combination a name of its own and the same
    // one each time.
    auto found = present(DigestId(document.text));
    // The same text under other settings is another base.
    if (found && !found->IsLike(meta)) found = present(DigestId(document.text + json::Text(json::ToValue(meta))));
    return found && found->IsLike(meta);
}

// Looks under the lock whether the base is there, cuts and embeds without it, and looks again
// before writing. `knowledge` comes back with its final name and folder, and `store` has to save
// the row from it.
void KnowledgeBases::IndexDocument(Knowledge& knowledge, const Document& document, const EmbeddingModel& model,
                                   const std::stop_token& stop, const std::function<void()>& store) {
    // Place compares this with the meta of a base that is already there, and later searches choose
    // their model by it.
    const BaseMeta meta{.store = knowledge.db == Knowledge::kBuiltIn ? "embedded" : kQdrant,
                        .provider = model.provider,
                        .model = model.name,
                        .url = model.provider == "ollama" ? model.url : "",
                        .cut = CutOf(knowledge),
                        .reading = BaseMeta::kReading};
    auto lock = Lock(knowledge);
    if (!Place(knowledge, document, meta)) {
        // Held during the requests for vectors, the lock would stop all other work on bases of
        // this kind in the project.
        lock.reset();  // this takes long
        const std::vector<Chunk> chunks = CutIntoChunks(document.text, meta.cut, document.tables);
        std::vector<std::string> texts;
        for (const Chunk& chunk : chunks) texts.push_back(chunk.content);
        const Vectors vectors = embeddings_.Embed(model, texts, stop);
        // Place runs once more, as the name found before may be taken by now, or the very same
        // base finished.
        lock = Lock(knowledge);
        // Somebody else may have been quicker.
        if (!Place(knowledge, document, meta)) {
            // The server comes before the folder: the meta in the folder is what Place and Open
            // take as the sign of a base that is there, so a failed upload of vectors must not
            // leave one.
            if (meta.store == kQdrant)
                QdrantCollection(client_, knowledge.dbServer, knowledge.collectionName, stop).Write(vectors);
            FilesOf(knowledge.project, knowledge.collectionName).Write(meta, chunks, vectors);
            // Only this process's index gets the words here. One that lacks the base takes the
            // chunks from the folder at its first search.
            keywords_.Index(KeywordName(knowledge), chunks);
        }
    }
    // Done for a base that was already there as well, since the same text may come from a file
    // with another name.
    FilesOf(knowledge.project, knowledge.collectionName).WriteDocument(document.storedName, document.content);
    // It may have gone meanwhile with the last other base of this document.
    uploads_.Add(knowledge.project, knowledge.user, document.name, document.content);
    // Still under the lock. RemoveIfUnused takes the same one and counts rows, so it can't delete
    // these files in the moment before a row refers to them.
    store();
}

std::int64_t KnowledgeBases::AddKnowledge(Knowledge knowledge, const std::stop_token& stop) {
    const Document document = Read(knowledge.project, knowledge.fileId, stop);
    const EmbeddingModel model = ModelOf(knowledge.project, knowledge.llmCredId);
    FillIn(knowledge);
    // A new base is embedded whatever the caller has sent; only UpdateKnowledge can move it to a
    // server.
    knowledge.db = Knowledge::kBuiltIn;
    knowledge.dbServer.clear();
    knowledge.llmServer.clear();
    knowledge.llmModel = model.provider;
    knowledge.filename = document.name;
    if (knowledge.name.empty()) knowledge.name = document.name;
    IndexDocument(knowledge, document, model, stop, [&] {
        databases_.Main().Write([&](storage::Connection& connection) {
            // The row goes in with id 0, and the id that the insertion returns is kept for the log
            // and the caller.
            Knowledge row = knowledge;
            row.id = 0;
            knowledge.id = connection.Insert(row);
        });
    });
    base::log::Info("knowledge base {} of project {} is indexed: {}", knowledge.id, knowledge.project, knowledge.name);
    return knowledge.id;
}

// An empty file id or a missing credential leaves the present one. The other settings are taken
// from `wanted` even when they are empty or zero, and FillIn then puts the usual values for the
// cut.
void KnowledgeBases::UpdateKnowledge(Knowledge current, const Knowledge& wanted, const std::stop_token& stop) {
    Knowledge next = std::move(current);
    if (!wanted.fileId.empty()) next.fileId = wanted.fileId;
    if (wanted.llmCredId > 0) next.llmCredId = wanted.llmCredId;
    next.sep = wanted.sep;
    next.chunkSize = wanted.chunkSize;
    next.chunkOverlap = wanted.chunkOverlap;
    next.topK = wanted.topK;
    next.scoreThreshold = wanted.scoreThreshold;
    next.db = wanted.db;
    FillIn(next);
    const bool is_embedded = next.db == Knowledge::kBuiltIn;
    const Document document = Read(next.project, next.fileId, stop);
    // An embedded base gets its model by the credential, one on a Qdrant server from the Ollama
    // server that the caller names.
    const EmbeddingModel model =
        is_embedded ? ModelOf(next.project, next.llmCredId) : Embeddings::OllamaModel(wanted.llmServer);
    next.dbServer = is_embedded ? "" : wanted.dbServer;
    next.llmServer = is_embedded ? "" : wanted.llmServer;
    next.llmModel = is_embedded ? model.provider : wanted.llmModel;
    next.filename = document.name;
    std::optional<Knowledge> replaced;  // another update may have been quicker than this one
    IndexDocument(next, document, model, stop, [&] {
        replaced = databases_.Main().Write([&](storage::Connection& connection) {
            // Read in the same Write that saves the new row: what has to be cleaned up is the row
            // that is really replaced, and `current` may be older than that.
            auto row = connection.Find<Knowledge>("where id=?", next.id);
            connection.Save(next, "where id=?", next.id);
            return row;
        });
    });
    // Runs after IndexDocument has given back its lock, as it takes one itself. If the row has
    // gone, nothing refers to the files just written unless another base shares them, so they are
    // what is cleaned up before the error.
    RemoveIfUnused(replaced ? *replaced : next, replaced ? next.fileId : "");
    if (!replaced) base::ThrowInternal("the knowledge base was deleted meanwhile");
}

void KnowledgeBases::RenameKnowledge(const std::string& project, std::int64_t id,
                                     const std::optional<std::string>& name, const std::optional<std::string>& desc) {
    // A name that is missing or blank leaves the old one. A description is kept only when it is
    // missing; an empty one clears it.
    const std::string wanted(base::Trim(name.value_or("")));
    databases_.Main().Write([&](storage::Connection& connection) {
        const auto row = connection.Find<Knowledge>("where id=? and project=?", id, project);
        if (!row) throw base::Error(base::codes::kNotExist);
        connection.Update<Knowledge>("name=?, `desc`=? where id=?", wanted.empty() ? row->name : wanted,
                                     desc.value_or(row->desc), id);
    });
}

void KnowledgeBases::DeleteKnowledge(const std::string& project, const std::vector<std::int64_t>& ids) {
    for (const std::int64_t id : ids) {
        // The row goes first and is handed on to the cleaning. In the other order it would count
        // as a user of its own files, and they would stay.
        const auto knowledge = databases_.Main().Write([&](storage::Connection& connection) {
            auto row = connection.Find<Knowledge>("where id=? and project=?", id, project);
            if (row) connection.Delete<Knowledge>("where id=?", id);
            return row;
        });
        // An id that is unknown or belongs to another project is passed over, and the rest are
        // still deleted.
        if (!knowledge) continue;
        base::log::Warning("delete knowledge:{}, name:{}, knowledge dir:{}", id, knowledge->name, knowledge->filePath);
        RemoveIfUnused(*knowledge);
    }
}

bool KnowledgeBases::ForgetProject(const std::string& project, const std::stop_token& stop) {
    const auto ids = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>("select id from knowledge where project=?", project);
    });
    // A stop counts between two bases, not within one, so a base that has been begun is also
    // cleaned up.
    for (const std::int64_t id : ids)
        if (!stop.stop_requested()) DeleteKnowledge(project, {id});
    return true;
}

// Two bases of the same text share their files, and two of the same document its upload. A failure leaves files that
// nobody finds. `next_file` is the document that has replaced this one's.
void KnowledgeBases::RemoveIfUnused(const Knowledge& knowledge, const std::string& next_file) try {
    // Keeps out an IndexDocument that has found these files and is about to store a row for them.
    // An error in taking the lock, too, ends in the log and doesn't reach the caller.
    const auto lock = Lock(knowledge);
    // The column becomes part of the SQL text, so it has to be a fixed name as below; values are
    // bound.
    const auto is_used = [&](const std::string& column, const std::string& value) {
        return databases_.Main().Read([&](storage::Connection& connection) {
            return connection.Count<Knowledge>("where project=? and " + column + "=?", knowledge.project, value) > 0;
        });
    };
    // Apart from the collection, since bases with different settings may come from the same
    // upload.
    if (!is_used("file_id", knowledge.fileId)) uploads_.Replace(knowledge.project, knowledge.fileId, next_file);
    if (is_used("collection_name", knowledge.collectionName)) return;
    // What lies on this machine goes first and the request to the server last, so a server that
    // doesn't answer leaves only its own collection behind.
    keywords_.Remove(KeywordName(knowledge));
    FilesOf(knowledge.project, knowledge.collectionName).RemoveAll();
    if (knowledge.db != Knowledge::kBuiltIn)
        QdrantCollection(client_, knowledge.dbServer, knowledge.collectionName, {}).Delete();
} catch (const base::Error& error) {
    base::log::Warning("the files of knowledge base {} remain: {} {}", knowledge.id, error.what(), error.Cause());
}

void KnowledgeBases::CleanKeywords() {
    std::vector<std::string> names;
    // Takes the bases of all projects, because KeepOnly drops whatever is not named. The names
    // must come from KeywordName, as they did when the words were indexed.
    for (const Knowledge& knowledge : databases_.Main().Read(
             [](storage::Connection& connection) { return connection.Select<Knowledge>("order by id"); }))
        names.push_back(KeywordName(knowledge));
    keywords_.KeepOnly(names);
}

std::vector<Knowledge> KnowledgeBases::GetOutdated(const std::string& project) {
    auto rows = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<Knowledge>("where project=? order by id desc", project);
    });
    // Removes from the list what is up to date, so `true` means that nothing has to be done. What
    // stays has no meta, would be read differently today, or has no fitting model any more.
    std::erase_if(rows, [&](const Knowledge& row) {
        const auto meta = FilesOf(project, row.collectionName).Meta();
        if (!meta || ReadsDifferently(row, *meta)) return false;
        try {
            // Called only to see whether it throws.
            ModelOf(row, *meta);
            return true;
        } catch (const base::Error&) {
            return false;
        }
    });
    return rows;
}

// A base without a row or a meta can't be searched, and this throws. A failure to embed the
// question is kept in `failure` instead, and the search goes on.
KnowledgeBases::Opened KnowledgeBases::Open(const std::string& project, std::int64_t id, const std::string& query,
                                            const std::stop_token& stop) {
    const auto row = GetKnowledge(project, id);
    if (!row) base::ThrowInternal(fmt::format("failed to get knowledge base (id={}): {}", id, storage::kNoRow));
    Opened opened{.row = *row,
                  .files = FilesOf(project, row->collectionName),
                  .meta = {},
                  .query = query,
                  .wanted = {},
                  .stop = stop};
    const auto meta = opened.files.Meta();
    if (!meta) base::ThrowInternal("the knowledge base is damaged: index it again");
    opened.meta = *meta;
    try {
        // ModelOf stands inside the block as well, so a credential that is gone or has changed
        // also leaves the search by words.
        opened.wanted = embeddings_.Embed(ModelOf(*row, *meta), {query}, stop);
    } catch (const base::Error& error) {
        // A stopped request is no reason to go on with words; the caller wants no answer any more.
        if (stop.stop_requested()) throw;
        base::log::Warning("knowledge base {} is searched by words alone: {} {}", id, error.what(), error.Cause());
        opened.failure = std::current_exception();
    }
    return opened;
}

// The nearest chunks; of `only` these, if it names some.
std::vector<Nearest> KnowledgeBases::Find(const Opened& base, std::size_t count,
                                          const std::vector<std::int64_t>& only) {
    // There is no vector to compare with. To Search, the empty list means that the ranking by
    // words decides alone.
    if (base.failure) return {};
    if (base.meta.store == kQdrant)
        return QdrantCollection(client_, base.row.dbServer, base.row.collectionName, base.stop)
            .Find(base.Wanted(), count, only);
    if (only.empty()) return base.files.Find(base.meta, base.Wanted(), count);
    std::vector<Nearest> found;
    // Scores the named chunks in the order given, neither sorted nor cut to `count`. Search asks
    // in this way only for scores, so the order doesn't matter to it.
    for (const std::int64_t chunk : only) found.push_back({chunk, base.files.ScoreOf(chunk, base.Wanted())});
    return found;
}

std::vector<WordMatch> KnowledgeBases::FindWords(const Opened& base, std::size_t count) {
    // The chunks are read from the folder only when the index lacks this base. They lie there for
    // bases on Qdrant too.
    return keywords_.Find(KeywordName(base.row), base.query, count, [&] { return base.files.Chunks(); });
}

SearchKnowledgeResponse KnowledgeBases::SearchKnowledge(const std::string& project, std::int64_t id,
                                                        const std::string& query, std::int64_t count,
                                                        const std::stop_token& stop) {
    // A question in another language matches little. Agents see for themselves what helps.
    constexpr double kAnyScore = -1;
    return Search(Open(project, id, query, stop), count, kAnyScore);
}

SearchKnowledgeResponse KnowledgeBases::Retrieve(const std::string& project, std::int64_t id, const std::string& query,
                                                 std::int64_t count, const std::stop_token& stop) {
    const Opened base = Open(project, id, query, stop);
    return Search(base, count, base.row.scoreThreshold);
}

// Chunks are ranked by their places in both lists, since scores and word matches have no common
// measure. `min_score` decides only afterwards which of them are shown.
SearchKnowledgeResponse KnowledgeBases::Search(const Opened& base, std::int64_t count, double min_score) {
    constexpr std::size_t kCandidates = 4;  // for each result, from each search
    constexpr double kRankOffset = 60;      // the usual one of this way to join rankings

    const auto wanted = static_cast<std::size_t>(CountOf(count, base.row.topK));
    std::map<std::int64_t, double> ranks;  // by chunk
    std::map<std::int64_t, double> scores;
    double place = kRankOffset;
    // The first place adds 1/61, about 0.0164, the second 1/62, and so on. A chunk that is first
    // in both lists gets about 0.0328 and comes before one that is first in only one.
    for (const Nearest& one : Find(base, wanted * kCandidates)) {
        ranks[one.row] += 1 / ++place;
        scores[one.row] = one.score;
    }
    place = kRankOffset;
    std::vector<std::int64_t> only_by_words;
    std::set<std::int64_t> telling;  // these count whatever their score
    for (const WordMatch& one : FindWords(base, wanted * kCandidates)) {
        // Words that stand everywhere would bury the passage that alone holds the telling one.
        if (!one.isTelling && !base.failure) continue;
        // Each rare number adds a whole 1, while places in both lists together add at most 2/61. A
        // chunk with such a number therefore comes before all chunks without one.
        ranks[one.chunk] += static_cast<double>(one.numbers) + 1 / ++place;
        if (one.isTelling) telling.insert(one.chunk);
        if (!scores.contains(one.chunk)) only_by_words.push_back(one.chunk);
    }
    // The search by vectors didn't return these, but the threshold and the answer need their
    // scores. After a failure it returns nothing here either.
    if (!only_by_words.empty())
        for (const Nearest& one : Find(base, only_by_words.size(), only_by_words)) scores[one.row] = one.score;

    std::vector<std::pair<double, std::int64_t>> order;
    // The rank is negated so that sorting puts the best first. Equal ranks go by the lower chunk.
    for (const auto& [chunk, rank] : ranks) order.emplace_back(-rank, chunk);
    std::ranges::sort(order);
    SearchKnowledgeResponse response{base.row.id, base.row.name, base.query, {}};
    for (const auto& [rank, chunk] : order) {
        // Counted by what is accepted, so a chunk below the threshold takes no place from the next
        // one.
        if (response.results.size() == wanted) break;
        // Gives 0 for a chunk that has no score, as for all of them when the question couldn't be
        // embedded.
        const double score = scores[chunk];
        if (score >= min_score || telling.contains(chunk))
            response.results.push_back({score, base.files.ChunkAt(chunk).content});
    }
    // The failure is reported only if the words have found nothing to show; otherwise it stays in
    // the log.
    if (base.failure && response.results.empty()) std::rethrow_exception(base.failure);
    return response;
}

}  // namespace ai
