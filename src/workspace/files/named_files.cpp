/*
 * Decides whether a run may use the file that a filled-in setting names, and turns that name into
 * a path. Whoever reads goes through Path, and Open looks a second time at where the opened file
 * lies; whoever writes goes through PathToWrite. Both ask LeadsTooFar, which refuses secrets to
 * everybody and the server's own places to data. A name that the author has written out skips the
 * checks meant for data.
 */
#include "workspace/files/named_files.h"

#include <algorithm>

#include "base/reason.h"
#include "runs/live/run.h"
#include "scripts/runner.h"
#include "workspace/files/project_files.h"

namespace workspace {
namespace {

namespace fs = std::filesystem;
using engine::FilledText;

// Whether a value is part of a "..".
bool LeadsUp(const FilledText& name) {
    // Looks at the whole segments that a value touches, since the author's text and a value can
    // make up a ".." together. In "a/.{x}" with "." for x, begin is 2 and the segment "..", so it
    // leads up; "a..b" does not. Without a slash before the value, rfind gives npos, and adding 1
    // makes that 0.
    return std::ranges::any_of(name.values, [&](const FilledText::Value& value) {
        const std::size_t begin = name.text.substr(0, value.begin).rfind('/') + 1;
        const std::size_t end = std::min(name.text.find('/', value.end), name.text.size());
        return ("/" + name.text.substr(begin, end - begin) + "/").find("/../") != std::string::npos;
    });
}

[[noreturn]] void RefuseData(const FilledText& name) {
    base::ThrowInvalid(name.text + " may not be named by the data of a run",
                       base::Because("named_by_data").At(name.setting).With("value", name.text));
}

}  // namespace

std::optional<base::Folder::PlainFile> NamedFiles::Open(const runs::Run& run, const FilledText& name) const {
    const std::string& project = run.Record().project;
    auto file = scripts_.OpenFile(project, Path(run, name));
    const auto path = scripts_.PathWithin(project, name.text);
    // These need no second look: a missing file, a name without data, and a place outside the
    // project or this run's chats. Path has judged them already.
    if (!file || name.IsWrittenOut() || !path || !IsInOwnChat(run, *path)) return file;
    // An agent works there for a stranger, who may have it put a link in the file's place at any moment.
    const fs::path found = file->file.Path().lexically_relative(files_.FolderOf(project).Locate({}));
    // Judges the file that is open now, so a link put there after Path had looked is still
    // noticed.
    if (!IsInOwnChat(run, found)) RefuseData(name);
    return file;
}

std::string NamedFiles::Path(const runs::Run& run, const FilledText& name) const {
    if (LeadsUp(name)) RefuseData(name);
    const std::string& project = run.Record().project;
    if (const auto inner = scripts_.PathWithin(project, name.text)) {
        const fs::path found = files_.FindSeen(project, *inner);
        // The chats are among the server's own places, so this run's own ones need the exception.
        // It doesn't help with a secret, for which LeadsTooFar throws.
        if (LeadsTooFar(run, name, found) && !IsInOwnChat(run, found)) RefuseData(name);
        // Keeps the author's spelling unless the project has the file under another one.
        return found == *inner ? name.text : found.native();
    }
    const fs::path folder = fs::path(name.Beginning()).parent_path();
    // Outside the project, the author must have chosen the folder. "/data/{x}" begins with the
    // folder "/data" and passes; "/da{x}" has just "/" before its last part, so it must lie in one
    // of `more_folders_`.
    const bool is_chosen = name.IsWrittenOut() || (folder.has_relative_path() && !scripts_.PathWithin(project, folder));
    const auto holds = [&](const std::string& more) { return base::IsWithin(more, name.text); };
    if (!is_chosen && std::ranges::none_of(more_folders_, holds)) RefuseData(name);
    return name.text;
}

// People write slashes around it, and another node gives the whole path.
std::string NamedFiles::PathToWrite(const runs::Run& run, const FilledText& name) const {
    // Refuses a ".." anywhere in the name, also one from the author, so LeadsUp isn't asked here.
    if (!ProjectFiles::IsAllowed(name.text))
        base::ThrowInvalid("invalid filepath", base::Because("file_name").At(name.setting).With("value", name.text));
    const auto inner = scripts_.PathWithin(run.Record().project, name.text);
    const std::string path = files_.FindSeen(run.Record().project, WithoutSlashes(inner ? inner->native() : name.text));
    if (LeadsTooFar(run, name, path)) RefuseData(name);
    if (MayBeCode(path) && !HasOwnPlace(run, name, path))
        base::ThrowInvalid("data may not name a program here",
                           base::Because("named_code").At(name.setting).With("value", path));
    return path;
}

bool NamedFiles::LeadsTooFar(const runs::Run& run, const FilledText& name, const fs::path& path) const {
    const base::Folder space = files_.FolderOf(run.Record().project);
    // Stands before the question who has named the path, because secrets are closed to authors,
    // too.
    if (LeadsToSecret(space, path))
        base::ThrowInvalid("this file belongs to the server",
                           base::Because("servers_own").At(name.setting).With("value", path.native()));
    return !name.IsWrittenOut() &&
           (IsServersOwnFile(space, path) || LeadsToSentFiles(run.Record().project, name, path));
}

bool NamedFiles::LeadsToSentFiles(const std::string& project, const FilledText& name, const fs::path& path) const {
    const auto begin = scripts_.PathWithin(project, std::string(name.Beginning()));
    if (!begin || begin->empty()) return false;
    return std::ranges::any_of(sentFolders, [&](const fs::path& folder) {
        // With "inbox" as such a folder, "in{x}" and "box/a" for x lead into it from outside and
        // are refused. "inbox/may/a{x}" passes, for the author has already gone in.
        return base::IsWithin(folder, path) && !base::IsWithin(folder, begin->parent_path());
    });
}

bool NamedFiles::IsInOwnChat(const runs::Run& run, const fs::path& path) const {
    // Until the chats have plugged themselves in, no path counts as the run's own chat.
    if (!chatFolders) return false;
    return std::ranges::any_of(chatFolders(run), [&](const fs::path& folder) { return base::IsWithin(folder, path); });
}

bool NamedFiles::HasOwnPlace(const runs::Run& run, const FilledText& name, std::string_view path) const {
    if (name.IsWrittenOut()) return true;
    const std::string begin(name.Beginning());
    const auto inner = scripts_.PathWithin(run.Record().project, begin);
    std::string own = inner ? inner->native() : begin;
    // The search starts at 1, so a lone first character is not enough: "report-{x}" has a place of
    // its own, "_{x}" and "r{x}" have none. An empty beginning has none either.
    own.erase(0, own.find_first_not_of('/'));
    // No module has a hyphen in its name, and hardly one that scripts load unasked begins with a word and an
    // underscore.
    return path.starts_with(own) && own.find_first_of("/-_", 1) != own.npos;
}

}  // namespace workspace
