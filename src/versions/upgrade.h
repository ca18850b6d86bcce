#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

#include "base/json/json.h"
#include "state/duty.h"
#include "versions/manifest.h"

namespace accounts {
struct Accounts;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace storage {
class Databases;
}

namespace versions {

// A line of an upgrade's progress.
struct UpgradeActivity {
    std::string content;
    std::string timestamp;
    std::string size = "large";
    std::string type;
    std::string icon;
};
BOOST_DESCRIBE_STRUCT(UpgradeActivity, (), (content, timestamp, size, type, icon))

// Replaces this program by a newer version. Whatever fails, and whenever the process is killed, the folder holds a
// whole program, the old or the new one; copies of the old one and of the SQLite databases stay in "bak".
class Upgrade {
public:
    Upgrade(storage::Databases& databases, accounts::Accounts& accounts, http::Client& client,
            const config::Catalogues& texts, const config::CmdFlag& settings, std::filesystem::path server_folder)
        : databases_(databases),
          accounts_(accounts),
          client_(client),
          texts_(texts),
          settings_(settings),
          folder_(std::move(server_folder)) {}

    // Set before the server answers requests: ends this process, which starts again with what lies in the folder then.
    void OnRestart(std::function<void()> restart) { restart_ = std::move(restart); }

    // Begins an upgrade on a thread of its own, unless one is under way. `user` reads its progress.
    void DoUpgrade(const std::string& user);
    // Looks for a newer version each hour, in one process of the installation.
    void StartChecking(state::Locks& locks);
    // Ends the checks, and an upgrade that hasn't changed the program yet.
    void Stop();

    struct Progress {
        std::vector<UpgradeActivity> list;
        bool isUpgrading = false;
        bool tryToRestartAfterUpgrade = false;  // until the process ends
    };
    Progress GetProgress() const;

    VersionResponse GetLatestVersion();

private:
    enum class Kind { Done, Failed, UnderWay };

    void Run(const std::string& user, const std::stop_token& stop);
    // Leaves the new program beside the old one.
    void Prepare(const VersionResponse& manifest, const std::string& url, const std::filesystem::path& backup,
                 const std::string& language, const std::stop_token& stop);
    void Tell(Kind kind, std::string content);
    void CheckUpgradeAndNotice();

    storage::Databases& databases_;
    accounts::Accounts& accounts_;
    http::Client& client_;
    const config::Catalogues& texts_;
    const config::CmdFlag& settings_;
    const std::filesystem::path folder_;
    std::function<void()> restart_;

    mutable std::mutex mutex_;  // guards what follows
    Progress progress_;
    std::jthread thread_;
    std::optional<state::Duty> checks_;
};
BOOST_DESCRIBE_STRUCT(Upgrade::Progress, (), (list, isUpgrading, tryToRestartAfterUpgrade))

}  // namespace versions
