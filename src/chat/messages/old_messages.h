#pragma once

#include <chrono>
#include <filesystem>
#include <map>
#include <string>

#include "accounts/data_owners.h"
#include "base/files/paths.h"
#include "base/time.h"
#include "runs/records/retention.h"
#include "runs/records/runs_without_rows.h"

namespace runs {
class Run;
class Runs;
}  // namespace runs
namespace scripts {
class Runner;
}
namespace workspace {
class Uploads;
}

namespace chat {

class Bots;
class MessageLog;
class Platform;

// What people have written to bots and sent them goes with the runs that it has started. Only figures stay. The folder
// in which agents work for somebody goes where the project deletes old runs: once nothing of the conversation is left
// and nobody has been there for as long as runs are kept.
class OldMessages final : public accounts::DataOwner {
public:
    struct Services {
        storage::Databases& databases;
        runs::Runs& runs;
        scripts::Runner& scripts;
        Bots& bots;
        MessageLog& log;
        workspace::Uploads& uploads;
    };
    OldMessages(const Services& services, const std::filesystem::path& server_folder)
        : services_(services), spaces_(server_folder / "space") {}

    void ForgetElsewhere(const std::string& project, std::span<const accounts::OldRun> runs) override;
    void ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) override;
    void ForgetRest(const std::stop_token& stop) override;

private:
    void ForgetUpload(const std::string& project, const Platform& platform, const runs::Run& run,
                      std::span<const accounts::OldRun> going);
    // Since when there is something of each conversation, by the name of its folder.
    using Conversations = std::map<std::string, base::Time, std::less<>>;
    Conversations ReadConversations(storage::Database& database) const;
    void CleanFolders(const std::stop_token& stop);
    void CleanFolder(const runs::ExpiredRuns& expired, const base::Folder& space, const base::Folder::Entry& chat,
                     const Conversations& left);
    void RemoveFolder(const std::string& project, const base::Folder& space, const std::filesystem::path& chat);

    const Services services_;
    const base::Folder spaces_;
    runs::Retention retention_{services_.databases};
    runs::RunsWithoutRows messages_without_rows_{"telegram_msg"};
    runs::RunsWithoutRows official_without_rows_{"weixin_official_account_msg"};
    std::chrono::steady_clock::time_point next_cleaning_;
    bool has_left_people_ = true;  // perhaps, of earlier versions
};

}  // namespace chat
