#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace workspace {
class ProjectFiles;
}

namespace agents {

// How the work towards a goal stands, as the scripts of the goal skills have written it down.
struct GoalDirPayload {
    std::string dir;  // within the project's folder
    std::string title;
    json::Object task;
    json::Object path;  // facts, steps and goals
    std::optional<json::Object> relation;
    std::string updatedAt;
};
BOOST_DESCRIBE_STRUCT(GoalDirPayload, (), (dir, title, task, path, relation, updatedAt))

// Throws Error when the folder isn't one of a goal. `with_secrets`: for somebody who may read all of the project.
GoalDirPayload LoadGoalDir(const workspace::ProjectFiles& files, const std::string& project, std::string_view dir,
                           bool with_secrets);

// The folder of a goal that the text of a tool's call names last, as `LoadGoalDir` takes it; "" without one.
std::string FindGoalDir(std::string_view text);

}  // namespace agents
