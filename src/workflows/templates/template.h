#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/record.h"

namespace workflows {

// A ready-made workflow that people can copy into their project.
struct WorkflowTemplate {
    std::int64_t id = 0;  // as the template service counts
    std::int64_t templateId = -1;
    std::int64_t clone = 0;  // how often it was copied
    std::string lang;
    std::string name;
    std::string user;
    std::string md5;  // changes with the content
    bool enabled = false;
    std::string desc;
    std::string triggerApp;  // the kind of its start node
    std::string triggerToken;
    std::string executeIp;
    std::string startAppInstId;
    std::string endAppInstId;
    std::string engine = "fast";
    std::string inputSchema;
    std::string outputSchema;
    std::string apps;          // the whole document
    std::string appTemplates;  // the kinds of its nodes, separated by ","
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowTemplate, (),
                      (id, templateId, clone, lang, name, user, md5, enabled, desc, triggerApp, triggerToken, executeIp,
                       startAppInstId, endAppInstId, engine, inputSchema, outputSchema, apps, appTemplates, createAt,
                       updateAt))

// The part of its row that lists need.
struct WorkflowTemplateItem {
    std::int64_t id = 0;
    std::int64_t templateId = 0;
    std::int64_t clone = 0;
    std::string name;
    std::string lang;
    std::string user;
    std::string md5;
    std::string desc;
    std::string triggerApp;
    std::string appTemplates;
    std::string engine;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowTemplateItem, (),
                      (id, templateId, clone, name, lang, user, md5, desc, triggerApp, appTemplates, engine, createAt,
                       updateAt))

// A template as lists show it.
struct WorkflowTemplateDesc {
    std::int64_t id = 0;
    std::int64_t templateId = 0;
    std::int64_t clone = 0;
    std::string name;
    std::string lang;
    std::string user;
    std::string md5;
    std::string desc;
    std::string triggerApp;
    std::vector<std::string> appTemplates;
    std::string engine;
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(WorkflowTemplateDesc, (),
                      (id, templateId, clone, name, lang, user, md5, desc, triggerApp, appTemplates, engine, createAt,
                       updateAt))

// Which templates a list shows; an empty member doesn't narrow it.
struct TemplateQuery {
    std::string keyword;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
    std::vector<std::string> triggerApps;
};
BOOST_DESCRIBE_STRUCT(TemplateQuery, (), (keyword, limit, offset, triggerApps))

}  // namespace workflows
