#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/record.h"

namespace workflows {

// A ready-made workflow that people can copy into their project, without its document.
struct TemplateOutline {
    std::int64_t id = 0;  // as the template service counts
    std::int64_t templateId = 0;
    std::int64_t clone = 0;  // how often it was copied
    std::string name;
    std::string lang;
    std::string user;
    std::string md5;  // changes with the content
    std::string desc;
    std::string triggerApp;  // the kind of its start node
    std::string engine = "fast";
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(TemplateOutline, (),
                      (id, templateId, clone, name, lang, user, md5, desc, triggerApp, engine, createAt, updateAt))

// The part of its row that lists need.
struct WorkflowTemplateItem : TemplateOutline {
    std::string appTemplates;  // the kinds of its nodes, separated by ","

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowTemplateItem, (TemplateOutline), (appTemplates))

struct WorkflowTemplate : WorkflowTemplateItem {
    bool enabled = false;
    std::string triggerToken;
    std::string executeIp;
    std::string startAppInstId;
    std::string endAppInstId;
    std::string inputSchema;
    std::string outputSchema;
    std::string apps;  // the whole document

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowTemplate, (WorkflowTemplateItem),
                      (enabled, triggerToken, executeIp, startAppInstId, endAppInstId, inputSchema, outputSchema, apps))

// A template as lists show it.
struct WorkflowTemplateDesc : TemplateOutline {
    std::vector<std::string> appTemplates;
};
BOOST_DESCRIBE_STRUCT(WorkflowTemplateDesc, (TemplateOutline), (appTemplates))

// Which templates a list shows; an empty member doesn't narrow it.
struct TemplateQuery {
    std::string keyword;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
    std::vector<std::string> triggerApps;
};
BOOST_DESCRIBE_STRUCT(TemplateQuery, (), (keyword, limit, offset, triggerApps))

}  // namespace workflows
