/*
 * Keeps the row and the file of each snippet in step while both requests and people at the disk
 * change them. Adding, updating and deleting hold one lock for the whole change. Running a snippet
 * and the periodic kind of sync first compare row and file without the lock; only when they differ
 * is the lock taken, the row read again and the two aligned. The mark beside the file decides
 * which side is newer. Stored paths are keys for rows and documents, and are translated to the
 * present folder before a file is touched.
 */
#include "workspace/snippets.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <set>
#include <utility>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/files/files.h"
#include "base/files/paths.h"
#include "base/log/log.h"
#include "base/reason.h"

namespace workspace {
namespace {

namespace fs = std::filesystem;

// Stands as the creator of snippets imported from dropped files, for which no request names a
// user.
constexpr std::string_view kBuiltInUser = "quenrift";
// Of every change: a row and its file change together.
constexpr const char* kLock = "ChangeSnippet";

[[noreturn]] void RefuseRepeated() {
    base::ThrowInternal("repeated filename, please use other filename", base::OnPages("snippets.taken"));
}

// Looks only at the last extension, with its case: "a.test.js" gives "javascript", while "a.PY"
// and a name without an extension give an empty text.
std::string LanguageOf(const fs::path& file) {
    static constexpr std::pair<std::string_view, std::string_view> kLanguages[] = {
        {".py", "python3"}, {".js", "javascript"}, {".php", "php"}, {".sh", "shell"}, {".lua", "lua"},
        {".java", "java"},  {".c", "c"},           {".cpp", "cpp"}, {".go", "go"}};
    for (const auto& [extension, language] : kLanguages)
        if (file.extension() == extension) return std::string(language);
    return {};
}

}  // namespace

// The folder is made absolute because new stored paths are built from it and must not depend on
// the working directory.
Snippets::Snippets(storage::Databases& databases, state::Locks& locks, SnippetUses& uses, fs::path folder)
    : databases_(databases), locks_(locks), uses_(uses), folder_(fs::absolute(folder)) {}

// Builds the path that a new or renamed snippet stores. The limit counts bytes of the whole path,
// folder included, so the longest possible file name depends on where the server lies and on the
// project's name. A path of exactly 200 bytes still passes.
std::string Snippets::PathOf(const std::string& project, const std::string& filename) const {
    if (filename.find("..") != std::string::npos) throw base::Error(base::codes::kIllegalParams);
    std::string path = folder_ / "space" / base::Segment(project) / "snippet" / base::Segment(filename);
    if (path.size() > CodeSnippet::kMaxPathBytes)
        base::ThrowInvalid("the file name is too long", base::OnPages("snippets.too_long"));
    return path;
}

// The stored path begins with the folder in which the server was installed when the snippet was made.
fs::path Snippets::FileOf(const std::string& filepath) const {
    // Only the tail of the stored path is used. "/old/space/p/snippet/a.py" leads to
    // "space/p/snippet/a.py" below the present folder, and "/old/snippet/p/a.py", an imported
    // file, to "snippet/p/a.py".
    const fs::path stored(filepath);
    const fs::path parent = stored.parent_path();
    if (parent.filename() == "snippet")
        return folder_ / "space" / parent.parent_path().filename() / "snippet" / stored.filename();
    return folder_ / "snippet" / parent.filename() / stored.filename();
}

// Call under the lock, or another change could take the name after the check. The snippet's own
// row is left out by its id, so an update that keeps the name passes.
void Snippets::RefuseIfTaken(const CodeSnippet& snippet) {
    const auto others = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>(
            "select filepath from code_snippet where project=? and filename=? and id<>?", snippet.project,
            snippet.filename, snippet.id);
    });
    // Compares present places, not stored texts: two paths that begin with different old folders
    // may mean the same file. An imported file and one below "space" may share a name, since they
    // lie apart.
    for (const std::string& other : others)
        if (FileOf(other) == FileOf(snippet.filepath)) RefuseRepeated();
}

std::optional<CodeSnippet> Snippets::GetSnippet(std::int64_t id, const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<CodeSnippet>("where id=? and project=?", id, project);
    });
}

// Takes the path exactly as stored, so a document written before the server's folder moved still
// finds its row.
std::optional<CodeSnippet> Snippets::GetSnippetByFilepath(const std::string& project, const std::string& filepath) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<CodeSnippet>("where filepath=? and project=?", filepath, project);
    });
}

accounts::Page<CodeSnippet> Snippets::GetCodeSnippets(const std::string& project, const std::string& name,
                                                      const std::string& language, std::int64_t limit,
                                                      std::int64_t offset) {
    const std::string pattern = storage::Containing(name);
    // Both names select the same rows, which are stored under "go".
    const std::string wanted = language == "go_vm" ? "go" : language;
    const std::string matching =
        "where project=? and lower(filename) like lower(?) escape '!' and (?='' or language=?)";
    return databases_.Main().Read([&](storage::Connection& connection) {
        // The count uses the same condition without the limit, so the total covers all pages. The
        // language is passed twice: once for the test whether it is empty, once for the
        // comparison.
        return accounts::Page<CodeSnippet>{
            .total = connection.Count<CodeSnippet>(matching, project, pattern, wanted, wanted),
            .list = connection.Select<CodeSnippet>(matching + " order by id desc limit ? offset ?", project, pattern,
                                                   wanted, wanted, accounts::PageLimit(limit),
                                                   accounts::PageOffset(offset))};
    });
}

std::int64_t Snippets::AddSnippet(const std::string& project, const std::string& user, const std::string& filename,
                                  const std::string& language, const std::string& code) {
    // Held until the method returns, so that the check, the row and the file form one change for
    // others that take this lock.
    const state::LockHandle held = locks_.LockOrThrow(kLock);
    CodeSnippet snippet{.user = user,
                        .project = project,
                        .filename = filename,
                        .language = language,
                        .filepath = PathOf(project, filename),
                        .md5 = base::MD5(code),
                        .code = code};
    RefuseIfTaken(snippet);
    try {
        // The row comes before the file, so a refused name leaves no file behind. Should writing
        // the file fail afterwards, `Align` can create it from the row.
        databases_.Main().Write([&](storage::Connection& connection) { connection.Insert(snippet); });
    } catch (const storage::DuplicateKey&) {
        RefuseRepeated();
    }
    Open(snippet.filepath).Write(code);
    return snippet.id;
}

void Snippets::UpdateSnippet(std::int64_t id, const std::string& filename, const std::string& language,
                             const std::string& code, const std::string& project) {
    const state::LockHandle held = locks_.LockOrThrow(kLock);
    const auto snippet = GetSnippet(id, project);
    if (!snippet) throw base::Error(base::codes::kNotExist);
    const bool is_renamed = filename != snippet->filename;
    CodeSnippet changed = *snippet;
    // Without a new name the stored path stays as it was, even if it begins with an older folder,
    // because documents refer to that text.
    if (is_renamed) changed.filepath = PathOf(project, filename);
    changed.filename = filename;
    changed.language = language;
    changed.md5 = base::MD5(code);
    changed.code = code;
    // Asks about the old path, which documents name and which a rename would take from them. A
    // change of the code alone is allowed while workflows run the snippet.
    if (is_renamed) RefuseIfUsed(*snippet);
    RefuseIfTaken(changed);

    // The file is created first and deleted last, so that a run of the snippet always finds one.
    const SnippetFile file = Open(changed.filepath);
    file.Write(code);
    try {
        databases_.Main().Write([&](storage::Connection& connection) { connection.Save(changed, "where id=?", id); });
    } catch (...) {
        // A newer file would win at the next sync.
        if (is_renamed) file.Remove();
        else file.Write(snippet->code);
        // Callers still get the first error once the file is put back.
        throw;
    }
    // Only after the row is saved does nothing point to the old file any more.
    if (is_renamed) Open(snippet->filepath).Remove();
    // Asks for the new path: after a rename, documents may already name it. The lock is still held
    // during these calls.
    for (const std::int64_t workflow : uses_.GetWorkflowIdsWithReferenceOperationBySnippet(project, changed.filepath))
        follow_(workflow);
}

void Snippets::RefuseIfUsed(const CodeSnippet& snippet) {
    const auto ids = uses_.GetWorkflowIdsWithReferenceOperationBySnippet(snippet.project, snippet.filepath);
    if (!ids.empty())
        base::ThrowInvalid(
            fmt::format("workflowIds [{}] is using snippet:[{}] {}", fmt::join(ids, " "), snippet.id, snippet.filename),
            base::OnPages("snippets.in_use"));
}

void Snippets::DeleteSnippet(const std::string& project, const std::vector<std::int64_t>& ids) {
    const state::LockHandle held = locks_.LockOrThrow(kLock);
    // The set drops repeated ids and sorts them, so {7, 3, 7} is handled as 3, then 7.
    for (const std::int64_t id : std::set<std::int64_t>(ids.begin(), ids.end())) {
        const auto snippet = GetSnippet(id, project);
        if (!snippet) continue;
        // The error ends the loop, and deletions already done stay. With ids 3, 7 and 9 of which 7
        // is in use, 3 is gone while 7 and 9 remain.
        RefuseIfUsed(*snippet);
        databases_.Main().Write(
            [&](storage::Connection& connection) { connection.Delete<CodeSnippet>("where id=?", id); });
        // After the row: as long as a row exists, a run or a sync would create the file again.
        Open(snippet->filepath).Remove();
        base::log::Warning("delete local snippet {}", FileOf(snippet->filepath).string());
    }
}

// Needs no lock. During a change it may say no, and `Align` then finds nothing to do.
bool Snippets::IsAligned(const CodeSnippet& snippet) const {
    const SnippetFile file = Open(snippet.filepath);
    const auto content = file.Read();
    // Equal bytes aren't enough. Without a matching mark, the next edit could be judged only by
    // comparing the file's time with the row's.
    return content && content->bytes == snippet.code && file.IsMarked(*content);
}

// A file that somebody has edited counts, else the row. Returns the code that both then hold.
std::string Snippets::Align(const CodeSnippet& snippet) {
    // Call under the lock and with a row read under it; an older row could overwrite newer code in
    // the file.
    const SnippetFile file = Open(snippet.filepath);
    const auto content = file.Read();
    if (!content) {
        file.Write(snippet.code);
        base::log::Warning("create code snippet file from db to local {}", FileOf(snippet.filepath).string());
        return snippet.code;
    }
    const std::string md5 = base::MD5(content->bytes);
    // The contents agree, so only the mark is renewed. This covers a file that was saved again
    // unchanged, and one that had no mark yet.
    if (md5 == snippet.md5) {
        file.Mark(*content);
        return content->bytes;
    }
    const std::int64_t file_time = Seconds(content->changedAt);
    const std::int64_t row_time = Seconds(snippet.updateAt);
    // Of a file that this server sees for the first time, only the times can tell.
    if (!file.IsEdited(*content).value_or(file_time > row_time)) {
        // Here the file is merely behind. Without a mark, equal seconds also end here: a file at
        // 100 and a row at 100 leave the row's code as the winner.
        file.Write(snippet.code);
        base::log::Warning(
            "[db > local] code snippet, filename:{}, db file time:{} > local file time:{}, sync db file to local",
            snippet.filename, row_time, file_time);
        return snippet.code;
    }
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<CodeSnippet>("code=?, md5=? where id=?", content->bytes, md5, snippet.id);
    });
    // Follows the update of the row. If that fails, the old mark stays and the file still counts
    // as edited at the next attempt.
    file.Mark(*content);
    base::log::Warning(
        "[local > db] code snippet, filename:{}, local file time:{} > db file time:{}, sync local file to db",
        snippet.filename, file_time, row_time);
    return content->bytes;
}

// Call under the lock, since it inserts a row. The file stays where it was dropped, and its path
// is stored as it is; `FileOf` later leads back to the same place.
void Snippets::Import(const std::string& project, const fs::path& file) {
    // Its name must be valid for later changes, too.
    base::Segment(file.filename().native());
    const SnippetFile dropped(folder_, file);
    const auto content = dropped.Read();
    // An untouched one is that of a snippet which another process has deleted or renamed.
    if (!content || dropped.IsUntouched(*content)) return;
    const std::string& code = content->bytes;
    CodeSnippet snippet{.user = std::string(kBuiltInUser),
                        .project = project,
                        .filename = file.filename(),
                        .language = LanguageOf(file),
                        .filepath = file,
                        .md5 = base::MD5(code),
                        .code = code};
    databases_.Main().Write([&](storage::Connection& connection) { connection.Insert(snippet); });
    // Marked only once the row exists. After a failed insert, the file is still seen as new by the
    // next sync.
    dropped.Mark(*content);
    base::log::Info("create new code snippet from local file {}", file.string());
}

bool Snippets::ForgetProject(const std::string& project, const std::stop_token& /*stop*/) {
    // The ids are read before `DeleteSnippet` takes the lock; those that vanish in between are
    // skipped there. A snippet still in use makes this throw.
    DeleteSnippet(project, databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>("select id from code_snippet where project=?", project);
    }));
    return true;
}

void Snippets::ForgetHere(const std::string& project) {
    // Touches only "snippet/<project>"; files below "space" belong to rows and are removed with
    // them.
    base::Folder(folder_ / "snippet").RemoveAll(base::Segment(project));
}

// Works in two passes. The first goes through the rows and aligns each with its file, taking the
// lock only for those that differ. The second holds the lock throughout and imports dropped files
// whose names no row has.
void Snippets::SyncCodeSnippet() {
    // One failure doesn't stop the others.
    const auto try_it = [](const std::string& what, auto&& work) {
        // An exception leaves the work's scope before it is logged, so a lock taken inside is
        // released before the next snippet.
        try {
            work();
        } catch (const std::exception& error) {
            base::log::Error("sync of the code snippet {}: {}", what, error.what());
        }
    };
    base::MakeFolder(folder_ / "snippet", 0700);
    const auto ids = databases_.Main().Read([](storage::Connection& connection) {
        return connection.List<std::int64_t>("select id from code_snippet order by id");
    });
    for (const std::int64_t id : ids) {
        // It may have changed or gone since.
        const auto read = [&] {
            return databases_.Main().Read(
                [&](storage::Connection& connection) { return connection.Find<CodeSnippet>("where id=?", id); });
        };
        const auto seen = read();
        if (!seen) continue;
        try_it(seen->filepath, [&] {
            // Earlier versions didn't know the language of every file.
            if (const std::string language = LanguageOf(seen->filename); seen->language.empty() && !language.empty())
                databases_.Main().Write([&](storage::Connection& connection) {
                    // The condition on the empty language is repeated in the statement, so one
                    // that was set since the row was read isn't overwritten.
                    connection.Execute("update code_snippet set language=? where id=? and language=''", language, id);
                });
            if (IsAligned(*seen)) return;
            const state::LockHandle held = locks_.LockOrThrow(kLock);
            // Reads the row again, since it may have changed or gone while this waited for the
            // lock.
            if (const auto snippet = read()) Align(*snippet);
        });
    }

    // Taken before the names are read, so that no change comes between the list of rows and the
    // look at the files. The locks of the loop above are already released here.
    const state::LockHandle held = locks_.LockOrThrow(kLock);
    const auto names = databases_.Main().Read([](storage::Connection& connection) {
        return connection.List<std::string>("select filename from code_snippet");
    });
    const std::set<std::string> known(names.begin(), names.end());
    std::error_code gone;
    // With the error code, a folder that can't be opened gives an empty range instead of an
    // exception.
    for (const auto& project : fs::directory_iterator(folder_ / "snippet", gone)) {
        // The folder's name becomes the project, so files directly in "snippet" are passed over.
        if (!project.is_directory(gone)) continue;
        for (const auto& file : fs::directory_iterator(project.path(), gone))
            if (file.is_regular_file(gone) && !known.contains(file.path().filename()))
                try_it(file.path(), [&] { Import(project.path().filename(), file.path()); });
    }
}

std::string Snippets::CodeToRun(const std::string& project, const std::string& filepath) {
    // The usual run ends here without waiting for the lock: row, file and mark agree.
    if (const auto seen = GetSnippetByFilepath(project, filepath); seen && IsAligned(*seen)) return seen->code;
    const state::LockHandle held = locks_.LockOrThrow(kLock);
    // The first look may be outdated by now, so the row is read again under the lock before
    // `Align` may write either side.
    const auto snippet = GetSnippetByFilepath(project, filepath);
    if (!snippet)
        base::ThrowInvalid(
            fmt::format("the project has no snippet {}: choose one of its own", fs::path(filepath).filename().string()),
            base::Because("gone").At("snippet"));
    return Align(*snippet);
}

}  // namespace workspace
