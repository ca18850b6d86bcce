#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "storage/database.h"
#include "workflows/document/document.h"
#include "workflows/workflow.h"

namespace workflows {

// Rows of this table that belong to a workflow name its author. Now they name the one whom it has.
void NameAuthors(storage::Connection& connection, std::string_view table);

// What happens to a stored workflow: it is created (no `before`), saved, switched on or off, or deleted (no `after`).
struct Change {
    std::optional<Workflow> before;
    std::optional<WorkflowData> oldDocument;
    std::optional<Workflow> after;
    std::optional<WorkflowData> document;
    std::string user;      // who does it
    std::string language;  // in which to explain a refusal

    std::int64_t Id() const { return after ? after->id : before->id; }
    bool IsLive() const { return after && after->enabled; }
};

// After a change, every process receives the workflow's id on this broadcast channel.
inline constexpr const char* kChangeChannel = "workflow_change";

// Something that a document owns outside its own row: a published address, a schedule, tools for agents. Each lives in
// the folder of its subject and sees every change.
class Binding {
public:
    virtual ~Binding() = default;

    // Both refuse by an Error whose text tells the author what to fix, before anything is written. Neither is asked
    // when a workflow is switched off.

    // Whatever needs an answer from outside this installation belongs here, and ends within seconds: nobody else's
    // change waits for it. It may complete the document for the other functions.
    virtual void Prepare(Change& /*change*/) {}
    // While all other changes wait. Completes the new row, for example with the token by which outside callers find it.
    virtual void Check(Change& /*change*/) {}
    // In the same transaction as the workflow's row, which has its id by now. May run again after a deadlock.
    virtual void Write(storage::Connection& /*connection*/, const Change& /*change*/) {}
    // Workflows of people who have left have other authors now.
    virtual void PassOn(storage::Connection& /*connection*/) {}
    // After the commit: what lives in this process's memory follows. The others have only `kChangeChannel`. Changes
    // may come here in another order than they were written, so what counts is what is stored now.
    virtual void Follow(const Change& /*change*/) {}
};

}  // namespace workflows
