#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "state/locks.h"
#include "workspace/snippet.h"
#include "workspace/snippet_file.h"
#include "workspace/snippet_uses.h"

namespace workspace {

// The source files of the projects. Each is stored twice, as a row and as a file, so that people may also edit it on
// the disk; the later change counts. Documents name a snippet by its `filepath`, which therefore stays when the
// server's folder is moved or copied; the file is always looked for in the present folder.
class Snippets final : public accounts::DataOwner {
public:
    // `folder` is the program's: files lie in "space/<project>/snippet" below it, and those dropped into
    // "snippet/<project>" become snippets.
    Snippets(storage::Databases& databases, state::Locks& locks, SnippetUses& uses, std::filesystem::path folder);

    // Call before the first request. `follow` gets the id of each workflow that runs a snippet which people have
    // changed.
    void Bind(std::function<void(std::int64_t)> follow) { follow_ = std::move(follow); }

    std::optional<CodeSnippet> GetSnippet(std::int64_t id, const std::string& project);
    std::optional<CodeSnippet> GetSnippetByFilepath(const std::string& project, const std::string& filepath);
    // Newest first. An empty name or language stands for all.
    accounts::Page<CodeSnippet> GetCodeSnippets(const std::string& project, const std::string& name,
                                                const std::string& language, std::int64_t limit, std::int64_t offset);

    // These throw Error whose text says what is in the way: a name that is taken or impossible, a workflow that runs
    // the snippet.
    std::int64_t AddSnippet(const std::string& project, const std::string& user, const std::string& filename,
                            const std::string& language, const std::string& code);
    void UpdateSnippet(std::int64_t id, const std::string& filename, const std::string& language,
                       const std::string& code, const std::string& project);
    // Leaves out ids that the project doesn't have.
    void DeleteSnippet(const std::string& project, const std::vector<std::int64_t>& ids);

    // Once the project's workflows are gone, which use them. Before its files, which the rows would bring back.
    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;
    // Removes the files that people have dropped here for the project.
    void ForgetHere(const std::string& project) override;

    // Synchronises rows and files, and imports new files.
    void SyncCodeSnippet();
    // The newest code of a snippet, which its file then holds too. Throws Error when the project has no snippet of that
    // path: a document may name any file of the computer.
    std::string CodeToRun(const std::string& project, const std::string& filepath);
    // Where the snippet of that `filepath` lies now.
    std::filesystem::path FileOf(const std::string& filepath) const;

private:
    std::string PathOf(const std::string& project, const std::string& filename) const;
    void RefuseIfTaken(const CodeSnippet& snippet);
    void RefuseIfUsed(const CodeSnippet& snippet);
    SnippetFile Open(const std::string& filepath) const { return {folder_, FileOf(filepath)}; }
    bool IsAligned(const CodeSnippet& snippet) const;
    std::string Align(const CodeSnippet& snippet);
    void Import(const std::string& project, const std::filesystem::path& file);

    storage::Databases& databases_;
    state::Locks& locks_;
    SnippetUses& uses_;
    const std::filesystem::path folder_;
    std::function<void(std::int64_t)> follow_ = [](std::int64_t) {};
};

}  // namespace workspace
