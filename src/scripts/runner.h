#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/data_owners.h"
#include "base/files/paths.h"
#include "base/reason.h"
#include "config/settings.h"
#include "scripts/interpreters/interpreters.h"
#include "scripts/member_homes.h"
#include "scripts/processes/processes.h"
#include "scripts/sandbox/identities.h"
#include "scripts/sandbox/sandbox.h"

namespace scripts {

class Containers;
class Scratch;
struct Tool;
struct CustomCode;
struct CustomResult;
struct Interpreter;

enum class Language {
    Python,
    JavaScript,
    Php,
    Shell,
    Go,
    GoVm,  // interpreted, which starts faster than the compiler
    // These two are embedded: they need no program of their own, and call the function main_handler.
    JavaScriptVm,
    Lua,
};

// The failures of a script that was stopped, and of one that ran out of time.
inline constexpr std::string_view kCanceled = "execute command Canceled";
inline constexpr std::string_view kTimeout = "execute command timeout";

// Thrown when a script has failed as a program of its own.
struct ScriptFailure : base::Failure {
    ScriptFailure(const base::Error& error, std::string printed)
        : base::Failure(error.Code(), error.what(), base::WholeReasonOf(error)), printed(std::move(printed)) {}

    const std::string printed;  // what it had printed by then
};

struct Script {
    Language language = Language::Python;
    std::string code;
    // Where that code is stored, if it is. It runs there, and so finds the files beside it.
    std::string file;
    std::vector<std::string> params;
    bool paramsAsFiles = false;  // each goes into a file, and a program gets the paths
    std::chrono::seconds limit{60};
    std::string project;
    std::string name;  // the files' names begin with it
};

// What a program has printed, or main_handler has returned.
struct Output {
    json::Value value;
    bool mayHoldJson = false;  // a text that is read as JSON where it is an object or a list
};

// A program in Python that comes with the server and makes a file from a text: python3 NAME FILE TEXTFILE. Whoever runs
// the server may replace it by a file of its name in the server's folder.
struct FileProgram {
    std::string name;
    std::string_view code;
    std::map<std::string, std::string_view> resources;  // further files, by the variables that tell it their paths
    std::string text;
    std::string file;  // the name of the new file
    std::chrono::seconds limit{30};
    std::string project;
};

struct MadeFile {
    Ended ended;
    std::optional<std::string> content;  // nothing when it made no file
};

// Whose agent runs a program, and where.
struct Member {
    enum class Reach {
        Project,         // all that the project's scripts reach
        ReadingProject,  // may change nothing but `folder`, and read all of the project but `closedFiles`
        Folder,          // may change nothing but `folder`, and read `readable` of the project
    };

    std::string project;
    std::string user;
    std::filesystem::path folder;  // where the program starts
    Reach reach = Reach::Project;
    Paths readable = {};
    Paths closedFiles = {};          // directly in the project's folder
    std::string purpose = "reader";  // a program with another one has a home of its own
};

// Runs users' code: as a program of its own, in a container if `EnableDocker` is on, or in one of the embedded
// interpreters. All its restrictions, from its rights to its timeout, are set here.
class Runner final : public accounts::DataOwner {
public:
    // `folder` is the server's. Scripts reach only their project's part of it, and neither the HTTPS key nor `secrets`.
    Runner(storage::Databases& databases, const config::CmdFlag& flag, std::filesystem::path folder,
           Paths secrets = {});
    ~Runner();

    // Both block until the code has ended, and throw Error with the details of its failure.
    Output Run(const Script& script, const std::stop_token& stop);
    // The same for a program that may run for months. It has no time limit, and only the end of what it prints is kept.
    // `started` learns its process and the name of the file with its code.
    using Started = std::function<void(pid_t process, const std::string& file)>;
    Output RunDaemon(const Script& script, const std::stop_token& stop, const Started& started,
                     const Processes::Listener& listener = {});
    // Runs the code of a custom node (scripts/custom_code.h) here, whatever `EnableDocker` says. Blocks until it has
    // ended.
    CustomResult RunCustom(const CustomCode& code, const std::stop_token& stop);
    // The program that runs some language, without its version. Any word that names no known language stands for a
    // program.
    Interpreter FindInterpreter(const std::string& lang) const;
    // The same with the version.
    Interpreter CheckInterpreter(const std::string& lang);
    // The first line that a program prints when it is asked for its version; "" when it fails.
    std::string VersionOf(const std::string& program, const std::string& argument);
    // Runs a program of the server's own, on this machine and with no more rights than the project's scripts.
    MadeFile MakeFile(const FileProgram& program, const std::stop_token& stop);
    // Whether an expression in Lua is true. It has no access to files or programs.
    bool Holds(const std::string& expression, const std::stop_token& stop);

    // Whoever is told a path in a project (scripts/project_path.h) asks these what it means.
    // The file, opened with the rights of the project's scripts: none of the server or of another project. Nothing when
    // there is none that they could read.
    std::optional<base::Folder::PlainFile> OpenFile(const std::string& project, const std::filesystem::path& path);
    // The whole path, under which scripts and all else find the file.
    std::filesystem::path PathOf(const std::string& project, const std::filesystem::path& path) const;
    // The way there from the project's folder. Nothing for a path that leads elsewhere.
    std::optional<std::filesystem::path> PathWithin(const std::string& project,
                                                    const std::filesystem::path& path) const;

    // Earlier versions gave the scripts of a project a folder of their own. Call it before anything else of this.
    void MoveEarlierFolders();
    // Whether scripts could have system users of their own: a trial under one must reach its folder. Throws
    // storage::Unavailable when the database keeps it from telling.
    bool CanSwitchUsers();

    // Removes the homes of programs that ran for this person.
    void ForgetUser(const std::string& name) override;
    // And of all programs that ran for this project, with their temporary files.
    void ForgetHere(const std::string& project) override;
    // The same for those that ran in a member's folder, which is given whole and without links, before it goes. The
    // other processes of a cluster see to theirs by themselves.
    void ForgetFolder(const std::string& project, const std::filesystem::path& folder);

    // Called at shutdown, which waits only for scripts that are about to end.
    void StopAll();

    // The whole path of a program as people's code finds it: its system user may see fewer than the server.
    std::optional<std::string> FindProgram(const std::string& name) const;
    // Whether the language's program is installed.
    bool IsInstalled(Language language) const;
    // Whether it can run, here or in a container.
    bool CanRun(Language language) const;
    // Throws Error with the package to install if it isn't.
    void Require(Language language) const;

    // For code that takes more than one program: each runs as a script of the project does, on this machine. It starts
    // in the first of its own folders, and its temporary files go into the last.
    Command CommandFor(const std::string& project, std::vector<std::string> arguments);
    // The same for a program that an agent runs.
    Command CommandForMember(const Member& member, std::vector<std::string> arguments);
    // For a program that works on what strangers send, such as a browser. It reaches no project, and has a
    // folder that no script reaches; under root it has a system user of its own, but in containers that allow none.
    Command CommandForTool(const std::string& name, std::vector<std::string> arguments);
    // Runs them. Whoever has them run says what a limit means.
    scripts::Processes& Processes() { return processes_; }
    // Which files are the server's, and closed to all that works for people.
    const Sandbox& ClosedFiles() const { return sandbox_; }
    // Throws Error only for a command that is stopped or reaches a limit.
    Ended RunCommand(const Command& command, std::chrono::steady_clock::time_point deadline,
                     const std::stop_token& stop);
    // Code in JavaScript that lies elsewhere finds the modules in the project's folder.
    static void UseNodeModules(Command& command);
    // Has the go tool work in the project's folders.
    static void UseGoFolders(Command& command, Scratch& scratch);

private:
    void RemoveHomes(const std::function<bool(std::string_view project, std::string_view person)>& are_theirs);
    // `started` is given for a daemon only.
    Output RunProgram(const Script& script, const std::stop_token& stop, const Started* started,
                      const Processes::Listener& listener = {});
    // `files` are those that the command reads.
    Ended RunInDocker(const Script& script, const char* image, const Command& command, Paths files,
                      const std::stop_token& stop);
    Output RunEmbedded(const Script& script, const std::stop_token& stop);
    // The image of the container in which such a script runs; null: it runs on this machine.
    const char* ImageFor(Language language) const;
    // It serves all projects, so it gets the folders of none.
    Command SharedCommand(std::vector<std::string> arguments);
    // Code that a project uses but another one's people write. It reaches neither one's files.
    Command CommandForForeignCode(const std::string& project, const std::string& author,
                                  std::vector<std::string> arguments);
    // Whose rights a program gets, and its folders within the server's.
    struct Rights {
        bool hasUser = false;  // else it runs as the server's
        std::string user;      // the name for which its system user stands
        Paths own;             // what it may change; it starts in the first
        std::string scratch;   // the name of the folder for its temporary files
    };
    Command CommandWith(const Rights& rights, std::vector<std::string> arguments);
    const Tool* ToolOf(Language language) const;
    std::filesystem::path ProjectFolder(const char* parent, const std::string& project) const;

    const config::CmdFlag& flag_;
    const std::filesystem::path folder_;
    Sandbox sandbox_;
    Identities identities_;
    std::mutex giving_;
    scripts::Processes processes_;
    Interpreters interpreters_;
    std::unique_ptr<Containers> containers_;  // while scripts run in them
    MemberHomes member_homes_;
};

}  // namespace scripts
