#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/uid.h"
#include "runs/live/observer.h"
#include "runs/live/run.h"
#include "runs/records/app_inst.h"
#include "runs/records/delay_appinst_queue.h"
#include "runs/records/open_run.h"
#include "runs/records/run_signal.h"
#include "runs/records/run_tables.h"
#include "storage/database.h"

namespace runs {

// Thrown when the run has another owner by now: this process must not write its rows.
class Fenced : public std::runtime_error {
public:
    Fenced() : std::runtime_error("another process has taken the run over") {}
};

// A run's unsaved changes at one moment, ready to be written in one transaction.
class Changes {
public:
    // Takes them from the run, which the caller has locked, together with the steps that wait for this save.
    // `is_sqlite` says which database they are for.
    static std::shared_ptr<Changes> TakeFrom(Run& run, base::UidGenerator& uids, bool is_sqlite) {
        return std::shared_ptr<Changes>(new Changes(run, uids, is_sqlite));
    }

    bool IsEmpty() const { return is_empty_; }
    // Whether they are all of a run that has no rows yet and needs none in `open_run`.
    bool OnlyInserts() const;
    // How others wait for the transaction that writes them.
    bool AreLarge() const;

    // Throws Fenced. `again`: an earlier try failed and may have been committed all the same; then nothing is written
    // twice.
    void Write(storage::Connection& connection, const Observers& observers, bool again);

    // Call once the changes are committed. The caller has locked the run.
    void Confirm(Run& run) const;
    // Call when the changes were not written and won't be retried as they are: marks them as unsaved again in the run,
    // which the caller has locked.
    void PutBack(Run& run) const;

    SaveState::Callbacks then;
    std::vector<RunSignal> unreadSignals;  // which `Write` has found

private:
    // A change of an instance's wake-up time.
    struct Delay {
        std::size_t instance;
        DelayAppinstQueue row;
        DueTime before;
        DueTime after;
    };

    Changes(Run& run, base::UidGenerator& uids, bool is_sqlite);
    void TakeInstance(Run& run, std::size_t number, const std::string* data, base::UidGenerator& uids);
    bool PassFence(storage::Connection& connection, bool again);
    bool TouchExecution(storage::Connection& connection) const;
    bool RaiseFence(storage::Connection& connection, bool again);
    bool DeleteOpenRow(storage::Connection& connection, bool again);
    void WriteRows(storage::Connection& connection);
    void WriteExecution(const RunTables& tables);
    RunTables TablesIn(storage::Connection& connection) const;

    const bool is_empty_;
    const std::optional<Week> stored_in_;
    OpenRun open_;  // as this process knows the row
    bool had_open_row_ = false;
    bool keeps_open_row_ = false;
    bool deletes_signals_ = false;

    const Unsaved taken_;
    std::vector<std::size_t> new_;              // those of its instances that had no row
    Execution execution_;                       // only the uid when nothing else of it is needed
    std::optional<std::string> stored_output_;  // what the row gets in place of its output
    bool insert_ = false;
    bool update_ = false;
    std::vector<AppInst> new_instances_;
    std::vector<AppInst> changed_instances_;
    std::vector<Delay> delays_;
    std::vector<LocalVariableInst> variables_;
    std::vector<Cancellation> cancellations_;
};

}  // namespace runs
