#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// One run of one workflow.
struct Execution {
    std::int64_t id = 0;
    std::int64_t workflowId = -1;
    std::string uid;
    std::string pUid;      // the run from which its data came: the one that started it, unless it repeats another
    std::string firstUid;  // the run that it repeats, or the first of several in a row; "" if it repeats none
    std::string name;
    std::string mode;  // "trigger", or "test" from the editor
    std::string project;
    std::string user;      // the workflow's owner
    std::string executor;  // on whose behalf it runs
    std::string status = "todo";
    std::string executeIp;
    std::string triggerData;
    std::string triggerApp;
    std::string startAppInstId;
    std::string endAppInstId;
    std::string engine = "fast";
    std::string apps;  // the document, or "md5#" and the digest of a stored version
    std::string pNodeId;
    std::string pNodeName;
    std::int64_t agentDepth = 0;  // how many agents have started each other's workflows in a row to get here
    bool byStranger = false;      // somebody has begun it, or the run from which it came, who is no member
    std::string begunBy;          // who has begun it, or the run that has called it, by a form or by hand; "": nobody
    std::string workflowOutput;
    bool hasAnswered = false;  // no column: whether the output was set, even if it is empty
    std::string ipCountry;
    std::string ipProvince;
    std::string startAt;  // local text with milliseconds, as `endAt`
    std::string endAt;
    std::string searchText;
    std::string error;  // the first failure that was neither ignored nor caught
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static storage::Layout Table();
    // What stays as the first save has written it.
    static constexpr std::string_view kStaying[] = {
        "workflowId",   "uid",     "pUid",      "firstUid",    "name",       "mode",
        "project",      "user",    "executor",  "triggerData", "triggerApp", "startAppInstId",
        "endAppInstId", "engine",  "apps",      "pNodeId",     "pNodeName",  "agentDepth",
        "byStranger",   "begunBy", "ipCountry", "ipProvince",  "searchText"};
};
BOOST_DESCRIBE_STRUCT(Execution, (),
                      (id, workflowId, uid, pUid, firstUid, name, mode, project, user, executor, status, executeIp,
                       triggerData, triggerApp, startAppInstId, endAppInstId, engine, apps, pNodeId, pNodeName,
                       agentDepth, byStranger, begunBy, workflowOutput, ipCountry, ipProvince, startAt, endAt,
                       searchText, error, createAt, updateAt))

// A run as lists show it. These are columns of its row, and the editor gets each of them as a member of `ExecutionRow`
// (web/src/api/runs/executions.ts).
struct ListedExecution {
    std::int64_t workflowId = 0;
    std::string uid;
    std::string name;
    std::string status;
    base::Time startAt;
    base::Time endAt;
    std::string executor;
    std::string engine;
    std::string mode;

    static storage::Layout Table() { return {.table = "execution"}; }
    // Takes over what the row says.
    void Take(const Execution& row);
    // Call for one that was read from its row, which has these times as the server's clock showed them. When that
    // showed an hour twice, the uid tells which of the two it was.
    void TellHoursApart();

    bool operator==(const ListedExecution&) const = default;
};
BOOST_DESCRIBE_STRUCT(ListedExecution, (), (workflowId, uid, name, status, startAt, endAt, executor, engine, mode))

// How a run has begun, for those whom it asks something.
struct Beginning {
    std::int64_t workflowId = 0;
    std::string pUid;
    std::string triggerApp;
    std::string begunBy;
    base::Time createAt;

    static storage::Layout Table() { return {.table = "execution"}; }
};
BOOST_DESCRIBE_STRUCT(Beginning, (), (workflowId, pUid, triggerApp, begunBy, createAt))

inline constexpr std::string_view kFast = "fast";
inline constexpr std::string_view kStandard = "standard";
inline constexpr std::string_view kTest = "test";

}  // namespace runs
