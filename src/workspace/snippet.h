#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workspace {

// A source file of a project, which script nodes run by its path.
struct CodeSnippet {
    static constexpr int kMaxPathBytes = 200;

    std::int64_t id = 0;
    std::string user;  // who created it
    std::string project;
    std::string filename;
    std::string language;
    std::string desc;
    std::string filepath;  // absolute
    std::string md5;       // of the code
    std::string code;
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::KeyName kJsonNames[] = {{"project", "Project"}};
    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"user", "project"};
};
BOOST_DESCRIBE_STRUCT(CodeSnippet, (),
                      (id, user, project, filename, language, desc, filepath, md5, code, createAt, updateAt))

// Which node of which workflow runs code that lies elsewhere: in a snippet, or in a cloud function. A node that does
// both has a row for each.
struct AppServerless {
    std::int64_t id = 0;
    std::string project;
    std::string user;
    std::int64_t workflowId = 0;
    std::string mode;  // "trigger": of the stored workflow
    std::string nodeId;
    std::string name;
    std::string funcName;
    std::string snippet;           // its path
    std::string snippetOperation;  // "reference": it runs as it lies there
    std::string code;
    std::string md5;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AppServerless, (),
                      (id, project, user, workflowId, mode, nodeId, name, funcName, snippet, snippetOperation, code,
                       md5, createAt, updateAt))

}  // namespace workspace
