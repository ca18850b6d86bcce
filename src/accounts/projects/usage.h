#pragma once

#include <cstdint>
#include <filesystem>
#include <stop_token>
#include <string>

#include "state/cache.h"
#include "storage/database.h"

namespace accounts {

// Measures how much each project keeps in its file space, a folder below `spaces` that is named after the project.
class Usage {
public:
    struct Figures {
        std::int64_t count = 0;  // files
        double size = 0;         // KiB
    };

    Usage(storage::Databases& databases, state::Cache& cache, std::filesystem::path spaces = "space");

    Figures UpdateProjectFileInfo(const std::string& project);
    Figures UpdateProjectSnippetInfo(const std::string& project);
    // To be called after a change to some files. Counts them at once, unless there are so many that the caller would
    // feel it: then the next round of the job does.
    void FilesChanged(const std::string& project);
    void SnippetsChanged(const std::string& project);
    // All projects in turn: one round of the job that repeats every 30 seconds.
    void UpdateFileAndSnippetInfoMng(const std::stop_token& stop);

private:
    storage::Databases& databases_;
    state::Cache& cache_;
    const std::filesystem::path spaces_;
};

}  // namespace accounts
