#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace workflows {

// A stored workflow.
struct Workflow {
    std::int64_t id = 0;
    std::string md5;  // digest of the definition, by which runs refer to it
    std::int64_t currentVersion = 0;
    std::string name;
    std::string project;
    std::string user;
    bool enabled = false;       // its trigger is live
    bool agentEnabled = false;  // agents may use it as a tool
    std::string inputSchema;
    std::string outputSchema;
    bool storeInDb = true;  // as the document has it: runs of the "fast" engine are written down, too
    bool publishStatus = false;
    std::string desc;
    std::string triggerApp;  // the kind of its start node
    std::string triggerToken;
    std::string executeIp;
    std::string startAppInstId;
    std::string endAppInstId;
    std::string engine = "fast";
    std::string apps;  // the document
    bool isAiCreated = false;
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static constexpr json::KeyName kJsonNames[] = {{"inputSchema", "inputSchema"}, {"outputSchema", "outputSchema"}};
    static storage::Layout Table();
    // What a save leaves as it is. It may have passed to another author since it was read.
    static constexpr std::string_view kStaying[] = {"currentVersion", "project", "user", "publishStatus"};
};
BOOST_DESCRIBE_STRUCT(Workflow, (),
                      (id, md5, currentVersion, name, project, user, enabled, agentEnabled, inputSchema, outputSchema,
                       storeInDb, publishStatus, desc, triggerApp, triggerToken, executeIp, startAppInstId,
                       endAppInstId, engine, apps, isAiCreated, createAt, updateAt))

// A saved version of a workflow, without its document.
struct VersionOutline {
    std::int64_t id = 0;
    std::int64_t workflowId = -1;
    std::int64_t version = 0;  // from 1 upward for each workflow
    std::string md5;
    std::string name;
    std::string user;
    bool enabled = false;
    std::string desc;
    std::string triggerApp;
    std::string engine = "fast";
    std::string changeSummary;
    bool isCurrent = false;  // the newest one
    std::string createdBy;   // who saved it
};
BOOST_DESCRIBE_STRUCT(VersionOutline, (),
                      (id, workflowId, version, md5, name, user, enabled, desc, triggerApp, engine, changeSummary,
                       isCurrent, createdBy))

struct VersionWithDocument : VersionOutline {
    bool agentEnabled = false;
    std::string inputSchema;
    std::string outputSchema;
    bool storeInDb = true;
    bool isAiCreated = false;
    std::string apps;
};
BOOST_DESCRIBE_STRUCT(VersionWithDocument, (VersionOutline),
                      (agentEnabled, inputSchema, outputSchema, storeInDb, isAiCreated, apps))

// The row of a version: a copy of the workflow's at that moment.
struct WorkflowHistory : VersionWithDocument {
    std::string project;
    bool publishStatus = false;
    std::string triggerToken;
    std::string executeIp;
    std::string startAppInstId;
    std::string endAppInstId;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowHistory, (VersionWithDocument),
                      (project, publishStatus, triggerToken, executeIp, startAppInstId, endAppInstId, createAt,
                       updateAt))

// Parts of these rows, for lists that have no use for the documents.

struct WorkflowName {
    std::int64_t id = 0;
    std::string name;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowName, (), (id, name))

struct WorkflowItem {
    std::int64_t id = 0;
    std::string name;
    std::string user;
    bool enabled = false;
    bool agentEnabled = false;
    std::string desc;
    std::string triggerApp;
    std::string triggerToken;
    std::string executeIp;
    std::string engine;
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowItem, (),
                      (id, name, user, enabled, agentEnabled, desc, triggerApp, triggerToken, executeIp, engine,
                       createAt, updateAt))

// A workflow as something to call.
struct WorkflowInterface {
    std::int64_t id = 0;
    std::string name;
    std::string desc;
    std::string inputSchema;
    std::string outputSchema;
    std::string triggerApp;
    bool enabled = false;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static constexpr json::KeyName kJsonNames[] = {{"inputSchema", "inputSchema"}, {"outputSchema", "outputSchema"}};
    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowInterface, (), (id, name, desc, inputSchema, outputSchema, triggerApp, enabled))

struct WorkflowVersion : VersionOutline {
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(WorkflowVersion, (VersionOutline), (createAt, updateAt))

}  // namespace workflows
