#pragma once

#include "accounts/data_owners.h"
#include "ai/history/memory_settings.h"
#include "runs/records/runs_without_rows.h"

namespace workflows {
class Definitions;
class Workflows;
}  // namespace workflows

namespace ai {

// Deletes what was said in a run together with it. What its node still remembers stays until it does so no more; such
// rows name no run.
class OldHistory final : public accounts::DataOwner {
public:
    OldHistory(storage::Databases& databases, workflows::Workflows& workflows, workflows::Definitions& definitions)
        : databases_(databases), workflows_(workflows), definitions_(definitions) {}

    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) override;
    void ForgetRest(const std::stop_token& stop) override;

private:
    struct Talker {
        std::string project;
        std::int64_t workflowId;
        std::string node;
    };
    void ForgetExpired(const std::stop_token& stop);
    static std::vector<Talker> TalkersWithoutRun(storage::Connection& connection);
    void ForgetRest(storage::Database& database, const Talker& talker, const std::stop_token& stop);
    std::optional<MemorySettings> SettingsOf(const Talker& talker);
    // False when there was nothing to forget.
    static bool Forget(storage::Database& database, const Talker& talker, const std::optional<MemorySettings>& settings,
                       const std::stop_token& stop);

    storage::Databases& databases_;
    workflows::Workflows& workflows_;
    workflows::Definitions& definitions_;
    runs::Retention retention_{databases_};
    runs::RunsWithoutRows without_rows_{"llm_chat_history"};
};

}  // namespace ai
