#pragma once

#include <filesystem>

namespace scripts {

// What a path means that somebody names in a project: a workflow, a script's output, a person or a model. It is whole,
// begins with "space/" and the project, as nodes have always named the files that they write, or begins in `start`.
// `folder` is the whole path of the project's folder.
//
// Returns a whole path, by the text alone: it may lead anywhere. `Runner::OpenFile` opens what the project may read.
std::filesystem::path ProjectPath(const std::filesystem::path& folder, const std::filesystem::path& path,
                                  const std::filesystem::path& start);
inline std::filesystem::path ProjectPath(const std::filesystem::path& folder, const std::filesystem::path& path) {
    return ProjectPath(folder, path, folder);
}

}  // namespace scripts
