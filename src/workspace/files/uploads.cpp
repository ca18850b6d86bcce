/*
 * Keeps uploaded content in the "knowledge/" folder of a project, with a row in the main database
 * that is found by the MD5 digest of the content. Add cuts the name down, lets Keep choose a path
 * and write the file, and then records the row. FindPath leads from a digest back to the path, and
 * Keep, Remove and Replace build on it. Remove and Replace ask IsNamed whether something in the
 * project still mentions the file before they delete it.
 */
#include "workspace/files/uploads.h"

#include <algorithm>
#include <cctype>

#include "accounts/projects/env_var.h"
#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/text/characters.h"
#include "base/text/utf8.h"
#include "runs/records/run_tables.h"
#include "runs/records/where_clause.h"
#include "workflows/custom_apps/custom_app.h"
#include "workflows/workflow.h"
#include "workspace/snippet.h"

namespace workspace {
namespace {

const std::string kFolder = "knowledge/";
// Counted in bytes, apart from the limit for the name in the row. A longer name isn't used for the
// file, which Keep then names by its id.
constexpr std::size_t kMaxNameBytes = 200;

std::string PlaceOf(const std::string& project) { return "space/" + project + "/"; }

// Programs know by it what a file holds.
std::string ExtensionOf(const std::string& name) {
    // From the last dot on: "a.tar.gz" gives ".gz", and ".profile" gives nothing.
    const std::string extension = std::filesystem::path(name).extension();
    const bool plain =
        std::all_of(extension.begin(), extension.end(), [](unsigned char c) { return c == '.' || std::isalnum(c); });
    // The dot counts among the 10, so at most 9 letters or digits follow it. Any other extension
    // is dropped, and the file is then named by its id alone.
    return plain && extension.size() <= 10 ? extension : "";
}

}  // namespace

std::string SentName(std::string_view name) {
    // Without a slash, find_last_of gives npos, and npos + 1 wraps to 0, so nothing is cut.
    // "docs\a.txt" becomes "a.txt", while "docs/" becomes empty and is refused.
    name.remove_prefix(name.find_last_of("/\\") + 1);
    if (name.empty() || name == "." || name == "..") base::ThrowInvalid("the file has no name");
    return base::Composed(base::ToUtf8(name));
}

std::string Uploads::Add(const std::string& project, const std::string& user, std::string_view name,
                         std::string_view content) {
    const std::string sent = SentName(name);
    // The id depends on the content alone: the same bytes under another name get the same id.
    UploadFile upload{.fileId = base::MD5(content),
                      .project = project,
                      .user = user,
                      .name = std::string(base::FirstCharacters(sent, UploadFile::kMaxName))};
    // The file comes before the row, so if Keep throws, no row is written for it.
    upload.content = PlaceOf(project) + Keep(project, sent, upload.fileId, content);
    AddUploadFile(upload);
    return upload.fileId;
}

// The file keeps its name, unless something else has it, such as somebody's own file of the same content, or a
// project's file can't be named so. What was uploaded before stays where it is.
std::string Uploads::Keep(const std::string& project, const std::string& name, const std::string& file_id,
                          std::string_view content) const {
    // Content that the project already has isn't stored twice. Holds compares the file itself,
    // which may have been changed or deleted since its row was written.
    if (const auto known = FindPath(project, file_id); known && Holds(project, *known, content)) return *known;
    std::string path = kFolder + name;
    // CreateFile stands last because it writes: the name must have passed the other checks by
    // then.
    if (name.size() <= kMaxNameBytes && ProjectFiles::IsAllowed(path) && !IsTaken(project, path, file_id) &&
        files_.CreateFile(project, path, content))
        return path;
    path = kFolder + file_id + ExtensionOf(name);
    // This replaces whatever lies there. Other uploads don't, since IsTaken turns away names that
    // begin with an id.
    files_.UpdateFileContent(project, path, content);
    return path;
}

// Whether the name belongs to another upload, whose file may have been deleted: its id must not lead to this content.
// Names that begin with a file id are only for the content that has it.
bool Uploads::IsTaken(const std::string& project, const std::string& path, const std::string& file_id) const {
    const std::string_view name = std::string_view(path).substr(kFolder.size());
    const auto digits = name.find_first_not_of("0123456789abcdef");
    // In an id of 32 digits followed by ".txt", the run of digits ends at the dot, at 32. In a
    // name of nothing but such digits the search gives npos, which min turns into the length of
    // the name. "abc.txt" has a run of 3 and goes on to the query.
    if (std::min(digits, name.size()) == file_id.size()) return true;
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Count<UploadFile>("where project=? and file_id<>? and content=?", project, file_id,
                                            PlaceOf(project) + path) > 0;
    });
}

// Compares piece by piece, so that the file needn't be in memory as a whole. 100000 bytes take two
// rounds, of 65536 and 34464, as substr stops at the end. Empty content matches an empty file
// without any round.
bool Uploads::Holds(const std::string& project, const std::string& path, std::string_view content) const try {
    constexpr std::size_t kPiece = 64 << 10;
    const auto found = files_.Open(project, path);
    if (found.size != content.size()) return false;
    for (std::size_t at = 0; at < content.size(); at += kPiece)
        if (found.file.ReadAt(at, kPiece) != content.substr(at, kPiece)) return false;
    return true;
} catch (const base::Error&) {
    return false;  // a folder, for example
}

// Updates first and inserts if there was no row. The update sets just the name and the place, so
// an existing row keeps its user.
void Uploads::AddUploadFile(const UploadFile& upload) {
    const auto update = [&] {
        return databases_.Main().Write([&](storage::Connection& connection) {
            return connection.Update<UploadFile>("name=?, content=? where project=? and file_id=?", upload.name,
                                                 upload.content, upload.project, upload.fileId);
        });
    };
    if (update() > 0) return;
    try {
        databases_.Main().Write([&](storage::Connection& connection) {
            UploadFile row = upload;
            connection.Insert(row);
        });
    } catch (const storage::DuplicateKey&) {
        // Another call has inserted the row since the first update, so now there is one to change.
        update();
    }
}

std::vector<UploadFile> Uploads::GetUploadFiles(const std::string& file_id, const std::string& project) const {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // FindPath relies on this order: it looks at the first row alone.
        return connection.Select<UploadFile>("where file_id=? order by case when project=? then 0 else 1 end, id",
                                             file_id, project);
    });
}

void Uploads::Remove(const std::string& project, const std::string& file_id) {
    const auto path = FindPath(project, file_id);
    // A mention by id or by path is enough to keep both file and row.
    if (IsNamed(project, file_id) || (path && IsNamed(project, *path))) return;
    // The file goes first: if that throws, the row remains and Remove can be tried again.
    if (path) files_.DeleteFile(project, {*path});
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Delete<UploadFile>("where project=? and file_id=?", project, file_id);
    });
}

void Uploads::Replace(const std::string& project, const std::string& file_id, const std::string& next) {
    const auto path = FindPath(project, file_id);
    const auto from = FindPath(project, next);
    // Names with a file id are only for the content that has it.
    const bool is_free = path && path->find(file_id) == path->npos && !IsNamed(project, file_id);
    // Where the path can't be handed on, the old file is just removed, and `next` stays where it
    // is. "a.txt" isn't replaced by "b.pdf", whose extension differs.
    if (!is_free || !from || ExtensionOf(*path) != ExtensionOf(*from)) return Remove(project, file_id);
    // The content is copied before the rows change, and the source is deleted last, so the row of
    // `next` leads to its content at each step.
    files_.UpdateFileContent(project, *path, files_.Open(project, *from).Read());
    // One write for both, so that the old row's path passes to `next` together with the deletion.
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Delete<UploadFile>("where project=? and file_id=?", project, file_id);
        connection.Update<UploadFile>("content=? where project=? and file_id=?", PlaceOf(project) + *path, project,
                                      next);
    });
    if (!IsNamed(project, *from)) files_.DeleteFile(project, {*from});
}

// In the settings of a workflow, in code or a variable of the project, in what its agents are told, or in what has
// started an open run: a bot may have to send it.
bool Uploads::IsNamed(const std::string& project, const std::string& name) const {
    if (isToldToAgents && isToldToAgents(project, name)) return true;
    // Any text that contains the name counts, so "knowledge/a.txt" is also found within
    // "knowledge/a.txt2". Such a hit keeps the file.
    const std::string naming = storage::Containing(name);
    const bool is_stored = databases_.Main().Read([&](storage::Connection& connection) {
        constexpr std::string_view of_code = "where project=? and code like ? escape '!'";
        return connection.Count<workflows::Workflow>("where project=? and apps like ? escape '!'", project, naming) +
                   connection.Count<workflows::CustomApp>(of_code, project, naming) +
                   connection.Count<CodeSnippet>(of_code, project, naming) +
                   connection.Count<accounts::EnvVariable>("where project=? and value like ? escape '!'", project,
                                                           naming) >
               0;
    });
    // The runs are searched last, and not at all if a stored text already names the file.
    return is_stored || databases_.OfProject(project).Read([&](storage::Connection& connection) {
        bool is_found = false;
        runs::ForEachWeek(connection, runs::StoredWeeks(connection), project, [&](const runs::RunTables& tables) {
            runs::WhereClause where = runs::RunsOf(project, 0, runs::kOpenStatuses);
            where.Add("trigger_data like ? escape '!'", {naming});
            // The weeks are added up with |=, so a later week without a hit doesn't undo an
            // earlier one.
            is_found |= tables.Run("select 1 from " + tables.Executions() + " " + where.sql, where.values)->Next();
        });
        return is_found;
    });
}

// Within the project's folder.
std::optional<std::string> Uploads::FindPath(const std::string& project, const std::string& file_id) const {
    const auto uploads = GetUploadFiles(file_id, project);
    const std::string place = PlaceOf(project);
    // Rows of other projects may come back, too. If the first isn't of this project, the project
    // has none. "space/p/knowledge/a.txt" becomes "knowledge/a.txt".
    if (uploads.empty() || uploads.front().project != project || !uploads.front().content.starts_with(place))
        return std::nullopt;
    return uploads.front().content.substr(place.size());
}

base::Folder::PlainFile Uploads::Open(const UploadFile& upload) const {
    const std::string place = PlaceOf(upload.project);
    if (!upload.content.starts_with(place)) throw base::Error(base::codes::kNotExist);
    return files_.Open(upload.project, std::string_view(upload.content).substr(place.size()));
}

}  // namespace workspace
