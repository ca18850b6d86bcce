/*
 * Runs scripts and programs for projects, as processes of the system, in containers or in embedded
 * interpreters. The CommandFor methods turn a project, a member, an author or a tool into a
 * Command with a user and folders, by way of CommandWith. The Run methods add the code and its
 * parameters, hand the command to `processes_`, `containers_` or `interpreters_`, and turn a
 * program that was cut off into an exception. Homes below "scratch" carry names that RemoveHomes
 * takes apart again, so the code that builds these names and the code that reads them must change
 * together.
 */
#include "scripts/runner.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/files/files.h"
#include "base/files/paths.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "scripts/containers/containers.h"
#include "scripts/hidden_params.h"
#include "scripts/interpreters/lua.h"
#include "scripts/processes/program_copy.h"
#include "scripts/project_path.h"
#include "scripts/sandbox/ownership.h"
#include "scripts/sandbox/passwd.h"
#include "scripts/scratch.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Holds writes this length into its error text, so the two change together.
constexpr auto kConditionLimit = 60s;
constexpr auto kShutdownGrace = 2s;
constexpr auto kTrialLimit = 10s;
constexpr mode_t kFolderMode = 0700;  // of folders with a system user of their own
// Stands where a project's id would stand as the name of a folder below "scratch". The "@" keeps
// it apart from the ids, which don't begin with one.
const std::string kForContainers = "@containers";
const std::string kPasswd = "@passwd";  // where their names are kept
// The name for which the system user of programs stands that serve all projects; no project has such a one.
const std::string kShared = "@shared";

}  // namespace

// How the program of a language is started. The script's file is put behind `command`, unless
// `addWithParams` is called, which then has to put it there itself. The first word of `command` is
// also the program that IsInstalled looks for.
struct Tool {
    std::vector<std::string> command;
    const char* extension;
    const char* package;                           // its Debian package
    bool tellsStatus = false;                      // its failures end with the exit status
    AddScriptWithParams* addWithParams = nullptr;  // null: it takes no parameters
    bool compiles = false;
    bool needsPreparation = false;  // by the above, even without parameters
};

// Null for the embedded languages.
const Tool* Runner::ToolOf(Language language) const {
    // The tools are static because callers keep the returned pointers and references while a
    // script runs.
    static const Tool python{.command = {"python3"},
                             .extension = ".py",
                             .package = "python3",
                             .tellsStatus = true,
                             .addWithParams = AddPythonScript,
                             .needsPreparation = true};
    static const Tool javascript{
        .command = {"node"}, .extension = ".js", .package = "nodejs", .addWithParams = AddJavaScript};
    static const Tool php{.command = {"php"},
                          .extension = ".php",
                          .package = "php-cli",
                          .tellsStatus = true,
                          .addWithParams = AddPhpScript};
    static const Tool shell{.command = {"sh"}, .extension = ".sh", .package = "dash", .addWithParams = AddShellScript};
    static const Tool go{.command = {"go", "run"}, .extension = ".go", .package = "golang-go", .compiles = true};
    static const Tool go_vm{.command = {"yaegi", "run"}, .extension = ".go", .package = "yaegi"};
    switch (language) {
        case Language::Python: return &python;
        case Language::JavaScript: return &javascript;
        case Language::Php: return &php;
        case Language::Shell: return &shell;
        case Language::Go: return &go;
        // Yaegi is preferred, and Go steps in when it alone is installed. When neither is there,
        // the choice is yaegi again, so that Require names that package in its error.
        case Language::GoVm: return FindProgram("yaegi") || !FindProgram("go") ? &go_vm : &go;
        case Language::JavaScriptVm:
        case Language::Lua: break;
    }
    return nullptr;
}

namespace {

// Null for the languages that get no container even where Docker is on. RunProgram then falls back
// to an installed program.
const char* ImageOf(Language language) {
    switch (language) {
        case Language::Python: return "python:3.13.0b1-alpine3.19";
        case Language::JavaScript: return "node:lts-alpine3.19";
        case Language::Php: return "php:cli-alpine";
        case Language::Shell: return "bash:devel";
        case Language::Go: return "golang:alpine3.19";
        case Language::GoVm:
        case Language::JavaScriptVm:
        case Language::Lua: break;
    }
    return nullptr;
}

[[noreturn]] void Fail(std::string_view text) { throw base::Error(base::codes::kInternal, ErrorText(text)); }

[[noreturn]] void FailAsTooSlow(std::string_view text) {
    base::ThrowInternal(std::string(text), base::Because("too_slow"));
}

// A program that was cut off has no result.
void ThrowUnlessExited(const Ended& ended) {
    // A program that ended by itself passes, even with a failing exit status. Callers that care
    // about it ask Succeeded() afterwards, as RunProgram does, while RunCommand hands the result
    // on as it is.
    if (ended.why == Ended::Why::Stopped) Fail(kCanceled);
    if (ended.why == Ended::Why::TimedOut) FailAsTooSlow(kTimeout);
    if (ended.why == Ended::Why::Excess) Fail(ended.excess);
}

Output OutputOf(Evaluated evaluated, std::string_view timeout) {
    if (evaluated.why == Ended::Why::Stopped) Fail(kCanceled);
    if (evaluated.why == Ended::Why::TimedOut) FailAsTooSlow(timeout);
    // Has to come before the general check of the error, which would throw the same text without
    // the reason "no_handler".
    if (evaluated.returned.lacksHandler) base::ThrowInternal(evaluated.returned.error, base::Because("no_handler"));
    if (!evaluated.returned.error.empty()) Fail(evaluated.returned.error);
    return {std::move(evaluated.returned.value), evaluated.returned.mayHoldJson};
}

// In some containers root can't.
bool CanBecome(std::uint32_t user) {
    // Tried in a child, because a process that has given up root can't take it back, and the
    // server must keep it.
    const pid_t child = ::fork();
    // The group changes first, since the process may no longer change it once it has another user.
    // _exit leaves out the exit handlers and the buffered output that the child has copied from
    // the server.
    if (child == 0) ::_exit(::setresgid(user, user, user) == 0 && ::setresuid(user, user, user) == 0 ? 0 : 1);
    // Stays -1 when fork fails, which skips the loop and makes the answer no.
    int status = -1;
    while (child > 0 && ::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    return status == 0;
}

// The home of programs that work in one folder of the project.
std::string HomeFor(const std::string& project, const fs::path& folder) {
    // The hash turns a path of whatever length, with its slashes, into a short part of one
    // folder's name. It can't be turned back into the path.
    return fmt::format("@agent@{}@{}", project, base::MD5(folder.native()));
}

Paths WithKeys(Paths secrets, const config::CmdFlag& flag) {
    if (!flag.httpsKeyFile.empty()) secrets.push_back(fs::absolute(flag.httpsKeyFile));
    if (const auto keys = Docker::Keys()) secrets.push_back(*keys);
    return secrets;
}

}  // namespace

// The limit counts MiB and is shifted to bytes: 512 becomes 536870912. Members are initialized in
// the order of their declaration, so `folder_` must stay declared before those that take it here.
Runner::Runner(storage::Databases& databases, const config::CmdFlag& flag, fs::path folder, Paths secrets)
    : flag_(flag),
      folder_(fs::absolute(folder)),
      sandbox_(folder_, WithKeys(std::move(secrets), flag)),
      identities_(databases),
      processes_(flag.maxScriptMemory << 20, folder_),
      interpreters_(processes_, flag.maxScriptMemory << 20),
      member_homes_(folder_) {
    // With the error code, a missing "scratch" gives an empty loop instead of an exception, as on
    // the first start. This runs in the constructor, before this object can start a script whose
    // files would lie there.
    std::error_code none;
    for (const auto& project : fs::directory_iterator(folder_ / "scratch", none))
        Scratch::RemoveLeftovers(project, Scratch::Folder::Own);
    if (flag.enableDocker) containers_ = std::make_unique<Containers>(flag, folder_, processes_);
}

Runner::~Runner() = default;

void Runner::StopAll() { processes_.StopAll(kShutdownGrace); }

// The search is told whether scripts run as another user than the server, since that decides what
// they can reach.
std::optional<std::string> Runner::FindProgram(const std::string& name) const {
    return scripts::FindProgram(name, flag_.enableScriptUser ? Sandbox::User::Another : Sandbox::User::Server);
}

bool Runner::IsInstalled(Language language) const {
    const Tool* tool = ToolOf(language);
    return !tool || FindProgram(tool->command[0]);
}

const char* Runner::ImageFor(Language language) const { return containers_ ? ImageOf(language) : nullptr; }

bool Runner::CanRun(Language language) const { return ImageFor(language) || IsInstalled(language); }

void Runner::Require(Language language) const {
    if (IsInstalled(language)) return;
    // Not null here: languages without a tool count as installed and have returned above.
    const Tool& tool = *ToolOf(language);
    base::ThrowInternal(
        fmt::format("{} is not installed on the server: install the Debian package {}", tool.command[0], tool.package),
        base::Because("not_installed").With("program", tool.command[0]).With("package", tool.package));
}

// Scripts can replace neither of its last two parts.
fs::path Runner::ProjectFolder(const char* parent, const std::string& project) const {
    // A script without a project shares the folder "_" with the others that have none.
    const fs::path name = base::Segment(project.empty() ? "_" : project);
    base::MakeFolder(folder_ / parent / name, 0700);
    // The folder has just been made, because canonical throws when its path is missing. Links are
    // resolved in the parent alone, so the last part stays the project's name, which ProjectPath
    // compares as `folder.filename()`.
    return fs::canonical(folder_ / parent) / name;
}

fs::path Runner::PathOf(const std::string& project, const fs::path& path) const {
    return ProjectPath(ProjectFolder("space", project), path);
}

// Gives the path relative to the project's folder, or nothing when it leads elsewhere. For the
// project "p", both "a/b.txt" and "space/p/a/b.txt" give "a/b.txt", while "../q/b.txt" gives
// nothing.
std::optional<fs::path> Runner::PathWithin(const std::string& project, const fs::path& path) const {
    const fs::path folder = ProjectFolder("space", project);
    const fs::path named = ProjectPath(folder, path);
    const auto inner = base::RestWithin(folder, named);
    // The server's "space" may be a link.
    return inner ? inner : base::RestWithin(folder_ / "space" / project, named);
}

std::optional<base::Folder::PlainFile> Runner::OpenFile(const std::string& project, const fs::path& path) {
    // This command isn't run. It supplies the user and the folders of the project's scripts, and
    // making it also prepares those folders.
    const Command command = CommandFor(project, {});
    const Paths& own = command.ownFolders;
    // The project's system user may not pass the folders above its own.
    const base::File space(::open(own.front().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    // A path within the project is relative and is looked up from `space`. Another one is whole,
    // and then openat2 disregards the descriptor.
    const fs::path named = PathWithin(project, path).value_or(PathOf(project, path));
    const ActAs rights(command.user);
    // Found first and judged by where it lies then: a link could be put in place in between.
    const open_how how{.flags = O_PATH | O_CLOEXEC, .resolve = RESOLVE_NO_MAGICLINKS};
    // O_PATH takes hold of the file without opening it for reading, so a named pipe can't block
    // here before the check for a plain file.
    const base::File found(static_cast<int>(::syscall(SYS_openat2, space.Number(), named.c_str(), &how, sizeof how)));
    const std::string number = fmt::format("/proc/self/fd/{}", found.Number());
    struct stat status {};
    std::error_code gone;
    // The order matters: fstat needs an open descriptor, and `gone` is read last because
    // read_symlink sets it within this same condition.
    if (!found.IsOpen() || ::fstat(found.Number(), &status) != 0 || !S_ISREG(status.st_mode) ||
        sandbox_.IsClosed(fs::read_symlink(number, gone), own) || gone)
        return std::nullopt;
    // Opens what was judged, by way of its descriptor, whatever lies at the path by now. The right
    // to read it is checked here, as the project's user, since O_PATH didn't ask for it.
    base::File file(::open(number.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file.IsOpen()) return std::nullopt;
    return base::Folder::PlainFile{.file = std::move(file), .size = static_cast<std::uint64_t>(status.st_size)};
}

// For code that gets no project: it works in "/" and has no folders of its own, and where scripts
// have system users it shares one with the other commands made here.
Command Runner::SharedCommand(std::vector<std::string> arguments) {
    Command command{.arguments = std::move(arguments), .folder = "/", .sandbox = &sandbox_};
    if (flag_.enableScriptUser) command.user = identities_.GetLinuxUserId(kShared);
    return command;
}

Command Runner::CommandWith(const Rights& rights, std::vector<std::string> arguments) {
    Command command{.arguments = std::move(arguments), .sandbox = &sandbox_, .ownFolders = rights.own};
    // The scratch folder goes last, and other methods rely on finding it with back() and the
    // working folder with front(). When `rights.own` is empty, as for a tool, the scratch folder
    // is both.
    command.ownFolders.push_back(ProjectFolder("scratch", rights.scratch));
    command.folder = command.ownFolders.front();
    if (!sandbox_.IsTmpOpen()) command.variables["TMPDIR"] = command.ownFolders.back();
    if (!rights.hasUser) {
        if (::geteuid() == 0)
            for (const fs::path& folder : command.ownFolders) NoteForeignFiles(folder);
        return command;
    }

    if (::geteuid() != 0) Fail("EnableScriptUser is on, but only a server of root may switch users");
    command.user = identities_.GetLinuxUserId(rights.user);
    command.variables["HOME"] = command.ownFolders.front();
    // The first script of a large project may take long to get its files, and others wait until it has them.
    const std::lock_guard lock(giving_);
    // Made once: a script that begins while its file is being replaced would find none.
    command.passwd = PasswdWith(fs::canonical(folder_ / "scratch") / kPasswd, *command.user, command.folder);
    // The mode shuts the system users of other projects out, so a folder has to be handed over
    // before its program starts. A folder that is added to the command later needs its own call,
    // as in CommandForMember.
    for (const fs::path& folder : command.ownFolders) GiveFolder(folder, *command.user, kFolderMode);
    return command;
}

Command Runner::CommandFor(const std::string& project, std::vector<std::string> arguments) {
    return CommandWith({.hasUser = flag_.enableScriptUser,
                        .user = project,
                        .own = {ProjectFolder("space", project)},
                        .scratch = project},
                       std::move(arguments));
}

Command Runner::CommandForMember(const Member& member, std::vector<std::string> arguments) {
    Command command = CommandFor(member.project, std::move(arguments));
    // With this reach, the member has the rights of the project's scripts and differs in the
    // working folder alone.
    if (member.reach == Member::Reach::Project) {
        command.folder = member.folder;
        return command;
    }

    // Copied before `ownFolders` is replaced below, as it is still needed to judge the folder and
    // to grant reading.
    const fs::path space = command.ownFolders.front();
    std::error_code missing;
    // From now on, no link in its place is followed.
    const fs::path folder = fs::canonical(member.folder, missing);
    const bool reads_all = member.reach == Member::Reach::ReadingProject;
    // Administrators may have an agent work elsewhere, but never somebody who may only read the project.
    if (missing || (reads_all && !base::IsWithin(space, folder)))
        Fail(member.folder.native() + " is no folder of the project");
    // Whoever may put files into a program's home decides what it runs. No project's id begins with the sign.
    const std::string name = reads_all ? fmt::format("@{}@{}@{}", member.purpose, member.project, member.user)
                                       : HomeFor(member.project, folder);
    command.folder = folder;
    // Takes the place of what CommandFor had set. The project's scratch folder drops out, and the
    // home under `name` becomes the last folder.
    command.ownFolders = {folder, ProjectFolder("scratch", name)};
    // CommandFor handed over the folders it knew, and the home isn't one of them.
    if (command.user) GiveFolder(command.ownFolders.back(), *command.user, kFolderMode);
    // The name holds a mere hash of the folder, so the pair is noted here. A reader's home names
    // its project and person in plain text.
    if (!reads_all) member_homes_.Note(name, folder);
    command.readOnly = ReadOnly{.folders = {}, .closedFiles = member.closedFiles};
    // A folder is granted only when its path is already canonical. If it is missing, canonical
    // gives an empty path, and if a link or ".." is part of it, a different one, so it is left
    // out.
    for (const fs::path& readable : reads_all ? Paths{space} : member.readable)
        if (fs::canonical(readable, missing) == readable) command.readOnly->folders.push_back(readable);
    // Overrides CommandWith, which may have made the project's folder the HOME.
    command.variables["TMPDIR"] = command.variables["HOME"] = command.ownFolders.back();
    return command;
}

Command Runner::CommandForForeignCode(const std::string& project, const std::string& author,
                                      std::vector<std::string> arguments) {
    // Unlike any name of a member's folder, which begins with the project's id.
    const std::string name = fmt::format("@nodes@{}@{}", project, author);
    // With no `own` folders, this code works in the scratch folder of that name and isn't given
    // the project's. User and folder are separate for each pair of project and author.
    return CommandWith({.hasUser = flag_.enableScriptUser, .user = name, .scratch = name}, std::move(arguments));
}

Command Runner::CommandForTool(const std::string& name, std::vector<std::string> arguments) {
    const std::string own = "@" + name;
    // Goes by what the system allows and not by the flag for scripts. The first test spares a
    // server without root the fork in CanBecome.
    const bool has_user = ::geteuid() == 0 && CanBecome(identities_.GetLinuxUserId(own));
    Command command = CommandWith({.hasUser = has_user, .user = own, .scratch = own}, std::move(arguments));
    // The tool's folder serves as HOME and TMPDIR even without a user of its own, where
    // CommandWith sets no HOME.
    command.variables["HOME"] = command.variables["TMPDIR"] = command.folder;
    return command;
}

// Such a home is named by what it is for, the project and the person, each after an "@". Only the last may hold
// another.
void Runner::RemoveHomes(const std::function<bool(std::string_view project, std::string_view person)>& are_theirs) {
    // List returns the entries up front, so removing homes within the loop doesn't disturb it.
    // Without a "scratch" folder there is nothing to go through.
    const base::Folder homes(folder_ / "scratch");
    for (const base::Folder::Entry& home : homes.List({}).value_or(std::vector<base::Folder::Entry>())) {
        std::string_view project = home.name;
        std::string_view person;
        if (project.starts_with('@')) {
            // In "@reader@p@u", the second "@" is at 6, so seven characters go and "p@u" remains:
            // the project "p" and the person "u". A name with one "@", such as "@trial", has no
            // second: the smaller value is 5, all six characters go, and project and person are
            // both empty.
            project.remove_prefix(std::min(project.find('@', 1), project.size() - 1) + 1);
            if (const std::size_t end = project.find('@'); end != project.npos) {
                person = project.substr(end + 1);
                project = project.substr(0, end);
            }
        }
        if (are_theirs(project, person)) homes.RemoveAll(home.name);
    }
}

void Runner::ForgetUser(const std::string& name) {
    // Finds the homes whose last part is the person, such as those of readers and those for the
    // code of an author.
    RemoveHomes([&](std::string_view, std::string_view person) { return person == name; });
}

void Runner::ForgetHere(const std::string& project) {
    // Takes the project's own scratch folder, whose name is the bare id, and the homes that name
    // the project after their purpose. Its files below "space" stay.
    RemoveHomes([&](std::string_view owner, std::string_view) { return owner == project; });
}

void Runner::ForgetFolder(const std::string& project, const fs::path& folder) {
    // The hash is of the path's text, so `folder` must be spelled like the canonical path for
    // which CommandForMember made the home.
    base::Folder(folder_ / "scratch").RemoveAll(HomeFor(project, folder));
}

void Runner::MoveEarlierFolders() {
    // A folder "space/<uid>" goes where commands look for it by name: that of the user "p" to
    // "space/p", and that of "p@u" to the scratch folder "@reader@p@u".
    for (const LinuxUserNamespace& one : identities_.All()) {
        const fs::path earlier = folder_ / "space" / base::Segment(one.uid);
        std::error_code missing;
        // symlink_status doesn't follow links, so a link with this name is passed over, like a
        // missing folder.
        if (!fs::is_directory(fs::symlink_status(earlier, missing))) continue;
        // What could be made anew lay there, too.
        for (const auto& entry : fs::directory_iterator(earlier, missing))
            if (const std::string name = entry.path().filename(); name == "go-cache" || name.starts_with("go-plugin-"))
                base::Folder(earlier).RemoveAll(name);
        // The others were homes of readers' agents.
        const fs::path place = one.user.find('@') == std::string::npos
                                   ? ProjectFolder("space", one.user)
                                   : ProjectFolder("scratch", "@reader@" + one.user);
        MoveFolderInto(earlier, place);
        NoteForeignFiles(place);
    }
}

bool Runner::CanSwitchUsers() try {
    // A real run tries the switch of users together with the sandbox and the rights to the folder:
    // the program has to make, read and remove a file there.
    const Command trial = CommandForTool("trial", {"sh", "-c", "echo text >file && cat file && rm file"});
    // CommandForTool leaves the user unset when the switch isn't possible. The error thrown here
    // is caught below and becomes a warning and the answer no.
    if (!trial.user) base::ThrowInternal("root can't become another user here");
    const Ended ended = processes_.Run(trial, Clock::now() + kTrialLimit, {});
    if (ended.Succeeded() && ended.output == "text\n") return true;
    base::log::Warning("Scripts can't run as system users of their own: {}", ended.errors + ended.Failure());
    return false;
} catch (const storage::Unavailable&) {
    throw;  // an outage says nothing of the machine, and the answer counts for good
} catch (const base::Error& error) {
    base::log::Warning("Scripts can't run as system users of their own: {} {}", error.what(), error.Cause());
    return false;
}

void Runner::UseNodeModules(Command& command) {
    const fs::path& folder = command.ownFolders.front();
    const fs::path modules = folder / "node_modules";
    const char* const others = std::getenv("NODE_PATH");
    // For a project in "/d/space/p" this gives "/d/space/p/node_modules:/d/space/p", followed by a
    // colon and the server's own NODE_PATH if it has one.
    command.variables["NODE_PATH"] =
        fmt::format("{}:{}{}{}", modules.native(), folder.native(), others ? ":" : "", others ? others : "");

    // That is for "require" alone: "import" looks for them beside the code, where a link leads to them.
    std::error_code gone;
    const fs::path link = command.ownFolders.back() / "node_modules";
    // There is nothing to link when the scratch folder is also the first folder, or when the
    // project has no modules. A broken link counts as present, because symlink_status doesn't
    // follow it.
    if (link == modules || !fs::exists(fs::symlink_status(modules, gone))) return;
    // Without a link, the first pass makes it and the condition ends the loop. If another one is
    // in its place, the first create_symlink fails, and the second pass removes it and tries
    // again. A link that another script has made meanwhile is as good.
    for (int tries = 0; tries < 2 && fs::read_symlink(link, gone) != modules; ++tries) {
        if (tries > 0) fs::remove(link, gone);  // it leads to where the server's folder was
        fs::create_symlink(modules, link, gone);
    }
}

void Runner::UseGoFolders(Command& command, Scratch& scratch) {
    // When it is killed, the compiler leaves its work behind. Its cache holds the project's code.
    command.variables["GOTMPDIR"] = scratch.AddFolder();
    // Lies in the lasting scratch folder and not in this run's Scratch, so that later runs find
    // what was compiled.
    command.variables["GOCACHE"] = command.ownFolders.back() / "go-cache";
}

Ended Runner::RunCommand(const Command& command, Clock::time_point deadline, const std::stop_token& stop) {
    Ended ended = processes_.Run(command, deadline, stop);
    ThrowUnlessExited(ended);
    return ended;
}

Output Runner::Run(const Script& script, const std::stop_token& stop) {
    return ToolOf(script.language) ? RunProgram(script, stop, nullptr) : RunEmbedded(script, stop);
}

Output Runner::RunDaemon(const Script& script, const std::stop_token& stop, const Started& started,
                         const Processes::Listener& listener) {
    // Checked here because RunProgram dereferences the tool without asking.
    if (!ToolOf(script.language)) Fail("an embedded interpreter can't run for months: choose a program");
    return RunProgram(script, stop, &started, listener);
}

Output Runner::RunProgram(const Script& script, const std::stop_token& stop, const Started* started,
                          const Processes::Listener& listener) {
    // A non-null `started` marks a daemon. It gets no container, and neither the deadline nor
    // `script.limit` applies to it.
    const Tool& tool = *ToolOf(script.language);
    const char* image = started ? nullptr : ImageFor(script.language);
    if (!image) Require(script.language);
    // The engine opens what a container gets by its path and as root, so no script may reach that.
    Command command = image
                          ? Command{.arguments = tool.command, .ownFolders = {ProjectFolder("scratch", kForContainers)}}
                          : CommandFor(script.project, tool.command);
    // Counted from after CommandFor, so waiting there for the project's files costs the script
    // none of its time. Writing the files below does count, except for a container, which gets the
    // whole limit when it starts.
    const auto deadline = Clock::now() + script.limit;
    Scratch scratch(command.ownFolders.back(), script.name, command.user);
    // The sandbox closes those outside the project's folder, and Go takes none of another extension.
    const bool runs_in_place = !image && base::IsWithin(command.ownFolders.front(), script.file) &&
                               (!tool.compiles || script.file.ends_with(tool.extension));
    const std::string file = runs_in_place ? script.file : scratch.AddFile(tool.extension, script.code);
    // Parameters travel in one of two ways: through `addWithParams`, or as files whose paths
    // become arguments. Python goes through `addWithParams` in both cases, with an empty list when
    // the parameters are files. A tool without that function, such as Go, gets none.
    const bool hides_params = tool.addWithParams && !script.params.empty() && !script.paramsAsFiles;
    if (hides_params || tool.needsPreparation)
        tool.addWithParams(command, file, hides_params ? script.params : std::vector<std::string>(), scratch);
    else command.arguments.push_back(file);
    if (tool.addWithParams && script.paramsAsFiles)
        for (const std::string& param : script.params) command.arguments.push_back(scratch.AddFile(".txt", param));
    if (!image) UseNodeModules(command);
    if (tool.compiles && !image) UseGoFolders(command, scratch);

    Ended ended;
    if (image) {
        Paths files = scratch.Made();
        if (runs_in_place) files.emplace_back(file);
        ended = RunInDocker(script, image, command, std::move(files), stop);
    } else if (started) {
        // Else Python keeps what it prints for hours.
        command.variables["PYTHONUNBUFFERED"] = "1";
        ended = processes_.RunDaemon(
            command, stop, [&](pid_t process) { (*started)(process, fs::path(file).filename().native()); }, listener);
    } else {
        ended = processes_.Run(command, deadline, stop);
    }
    // Whatever fails in here is thrown on together with the output so far, so that the caller can
    // still show what the script printed. After too much output, that is dropped.
    try {
        // Comes first, so that a script that was cut off is reported with that cause and not with
        // its exit status. Otherwise the status is added for containers, for tools with
        // `tellsStatus` and when there is no error text. A shell script that prints "x" to its
        // errors and exits with 2 fails with "x" alone.
        ThrowUnlessExited(ended);
        // A script that was killed, or fails without output, would otherwise have no error message.
        if (!ended.Succeeded())
            Fail(image || tool.tellsStatus || ended.errors.empty() ? ended.errors + ended.Failure() : ended.errors);
    } catch (const base::Error& error) {
        if (ended.excess == kTooMuchOutput) ended.output.clear();
        throw ScriptFailure(error, std::move(ended.output));
    }
    return {.value = json::Value(ended.output), .mayHoldJson = true};
}

Ended Runner::RunInDocker(const Script& script, const char* image, const Command& command, Paths files,
                          const std::stop_token& stop) {
    // Of the command, just the arguments and variables go along. Files reach the container through
    // `files`, and the limit is passed as a length of time, not as a deadline.
    return containers_->Run({.image = image,
                             .name = script.name,
                             .project = script.project,
                             .arguments = command.arguments,
                             .variables = command.variables,
                             .files = std::move(files),
                             .compiles = script.language == Language::Go},
                            script.limit, stop);
}

MadeFile Runner::MakeFile(const FileProgram& program, const std::stop_token& stop) {
    const auto deadline = Clock::now() + program.limit;
    const Tool& python = *ToolOf(Language::Python);
    Require(Language::Python);
    Command command = CommandFor(program.project, python.command);
    Scratch scratch(command.ownFolders.back(), program.name, command.user);
    const fs::path folder = scratch.AddFolder();
    // A file with the program's name in the server's folder takes precedence over the built-in
    // code.
    const auto replacement = base::ReadFile(folder_ / program.name);
    command.arguments.push_back(scratch.AddFile(python.extension, replacement ? *replacement : program.code));
    // The program gets two arguments: the path at which to write its result, and a file with the
    // text. Resources arrive as variables that hold the paths of files.
    command.arguments.push_back(folder / program.file);
    command.arguments.push_back(scratch.AddFile(".txt", program.text));
    for (const auto& [variable, content] : program.resources)
        command.variables[variable] = scratch.AddFile(".txt", content);
    // How the program ended is handed on without being judged, so the caller has to look at
    // `ended` and not at `content` alone.
    MadeFile made{.ended = processes_.Run(command, deadline, stop)};
    // The program could put a link in the place of its folder.
    if (auto file = base::Folder(folder.parent_path()).Read(folder.filename() / program.file, Processes::kMaxOutput))
        made.content = std::move(file->bytes);
    return made;
}

Output Runner::RunEmbedded(const Script& script, const std::stop_token& stop) {
    const auto deadline = Clock::now() + script.limit;
    Job job{.code = script.code};
    // The numbers start at the first parameter: "a" and "b" become argv0 = "a" and argv1 = "b".
    for (std::size_t at = 0; at < script.params.size(); ++at)
        job.parameters[fmt::format("argv{}", at)] = script.params[at];
    const bool is_lua = script.language == Language::Lua;
    Command interpreter = SharedCommand(CopyOfProgram(is_lua ? Role::Lua : Role::JavaScript));
    // Lua that reaches outside gets the user and folders of its project in place of the shared
    // ones. This has to be asked before the job is moved away below.
    if (is_lua && ReachesOutside(job)) interpreter = CommandFor(script.project, interpreter.arguments);
    return OutputOf(interpreters_.Run(interpreter, std::move(job), deadline, stop),
                    is_lua ? "context deadline exceeded" : kTimeout);
}

bool Runner::Holds(const std::string& expression, const std::stop_token& stop) {
    Evaluated evaluated =
        interpreters_.Run(SharedCommand(CopyOfProgram(Role::Lua)), {.code = expression, .isCondition = true},
                          Clock::now() + kConditionLimit, stop);
    // OutputOf throws on a stop, a timeout or an error in the expression, so false means that the
    // condition was evaluated and doesn't hold.
    return OutputOf(std::move(evaluated), "the expression takes more than 60 seconds").value.as_bool();
}

}  // namespace scripts
