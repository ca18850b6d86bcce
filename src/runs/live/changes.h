#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/uid.h"
#include "runs/live/run.h"
#include "runs/records/app_inst.h"
#include "runs/records/delay_appinst_queue.h"
#include "storage/database.h"

namespace runs {

// What the rows of a run lack at one moment, ready to be written in one transaction.
class Changes {
public:
    // Takes them from the run, which the caller has locked, together with the steps that wait for this save.
    Changes(Run& run, base::UidGenerator& uids);

    static bool Any(const Run& run) {
        return run.changed_ || run.link_changed_ || !run.changed_instances_.empty() || !run.changed_variables_.empty();
    }

    // After a failure whose end is unknown, `again` replaces what may be there already.
    void Write(storage::Connection& connection, bool again);

    // Whether the first save of a run, whose commit had no answer, has happened. Waits for a commit that is under way.
    bool WereWritten(storage::Connection& connection) const;

    // They were not written and never will be as they are: the run, which the caller has locked, lacks them again.
    void PutBack(Run& run) const;

    std::vector<std::function<void()>> then;

private:
    // An instance waits until another moment than before. The beginning of time stands for none.
    struct Delay {
        std::size_t instance;
        DelayAppinstQueue row;
        base::Time before;
        base::Time after;
    };

    void TakeInstance(Run& run, std::size_t number, base::UidGenerator& uids);

    std::vector<std::size_t> taken_;  // instances
    std::vector<std::size_t> new_;    // those of them that had no row
    Execution execution_;             // only the uid when the row is up to date
    bool insert_ = false;
    bool update_ = false;
    std::vector<AppInst> new_instances_;
    std::vector<AppInst> changed_instances_;
    std::vector<Delay> delays_;
    std::vector<LocalVariableInst> variables_;
    std::optional<SubExecution> new_link_;
    std::optional<SubExecution> ended_link_;
};

// The run as its rows tell it, or null. Open instances are as they were stored; nothing runs yet.
RunPtr ReadRun(storage::Connection& connection, Execution execution, workflows::DefinitionPtr definition);

}  // namespace runs
