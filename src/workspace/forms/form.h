#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workspace {

// The kinds of nodes that show a form.
inline constexpr std::string_view kFormTrigger = "form-trigger";
inline constexpr std::string_view kFormTask = "form-task";

// A form as its author designed it.
struct Form {
    static constexpr std::string_view kDraft = "draft";

    std::int64_t id = 0;
    std::string name;
    std::string user;  // who created it
    std::string project;
    std::string uid;  // by which links and workflows know it
    std::string type{kDraft};
    std::string jsonStr;  // the document: docs/forms.md
    bool isTrigger = false;
    bool enabled = true;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Form, (), (id, name, user, project, uid, type, jsonStr, isTrigger, enabled, createAt, updateAt))

// A node of a stored workflow that shows a form.
struct FormWorkflowMap {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = 0;
    std::string name;  // of the node
    std::string formUid;
    std::string members;  // who may submit it, separated by ";"; empty: every member of the project
    std::string nodeId;
    std::string template_;  // the node's kind
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(FormWorkflowMap, (),
                      (id, project, workflowId, name, formUid, members, nodeId, template_, createAt))

}  // namespace workspace
