/*
 * Downloads, checks and installs a newer program over the running one, and looks for new versions
 * each hour. DoUpgrade starts a thread on which Run fetches the manifest, Prepare makes the copies
 * and the tested new program, and a rename puts that in place before the restart. Tell records the
 * steps in progress_, which GetProgress copies out for other threads. The mutex guards progress_
 * and thread_, so code that holds it must not call Tell or wait for a thread that still needs it.
 */
#include "versions/upgrade.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <memory>

#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "accounts/messages/messages.h"
#include "accounts/projects/projects.h"
#include "base/files/files.h"
#include "base/log/log.h"
#include "base/sleep.h"
#include "base/text/values.h"
#include "config/catalogues.h"
#include "config/settings.h"
#include "http/client/client.h"
#include "storage/database.h"
#include "versions/package.h"
#include "versions/version.h"

namespace versions {
namespace {

using namespace std::chrono_literals;

constexpr const char* kProgram = "quenrift";
constexpr const char* kPackage = "bak/quenrift.tar.gz";  // never named by its address, which anybody may have written
constexpr const char* kNewProgram = "bak/quenrift.new";
constexpr const char* kDatabase = "quenrift.db";
constexpr const char* kDataTables = "data_tables.db";  // also with MySQL
// 256 MiB. The package is held in memory until its signature is checked.
constexpr std::size_t kMaxPackage = 256 << 20;
// The browser must see that the upgrade has succeeded.
constexpr auto kPauseBeforeRestart = 2s;

// "20250301120000"
std::string Digits(base::Time time) {
    std::string text = base::SecondsText(time);
    std::erase_if(text, [](char c) { return c < '0' || c > '9'; });
    return text;
}

struct CloseProgram {
    void operator()(FILE* output) const { ::pclose(output); }
};

// What the new program says of itself, "v2.5.0 linux/amd64"; "" when it doesn't start here: it may be built for another
// machine, or lack a library. The server works in its own folder.
std::string NewVersion() {
    const std::string command = fmt::format("exec ./{} --version 2>/dev/null", kNewProgram);
    const std::unique_ptr<FILE, CloseProgram> output(::popen(command.c_str(), "re"));
    // Takes the first line, up to 63 characters. Closing the pipe then waits for the program to
    // end.
    char text[64] = "";
    return output && std::fgets(text, sizeof text, output.get()) ? std::string(base::Trim(text)) : "";
}

// Does a step. Its failure begins with the words of `failed`.
void Try(const std::string& failed, const std::function<void()>& step) {
    std::string why;
    try {
        // Success leaves here; what follows the handlers runs after a failure.
        return step();
    } catch (const base::Error& error) {
        // An Error may carry a cause besides its text, so it is caught before the general case.
        // With "X" as `failed`, the text "can't write" and the cause "disk full" become "X,
        // err:can't write: disk full".
        why = error.Cause().empty() ? error.what() : fmt::format("{}: {}", error.what(), error.Cause());
    } catch (const std::exception& error) {
        why = error.what();
    }
    base::ThrowInternal(fmt::format("{}, err:{}", failed, why));
}

}  // namespace

Upgrade::Progress Upgrade::GetProgress() const {
    // A copy, since the upgrade's thread may add lines while the caller reads.
    const std::lock_guard lock(mutex_);
    return progress_;
}

VersionResponse Upgrade::GetLatestVersion() { return GetLatestOnlineVersion(client_, settings_.upgradeManifestUrl); }

void Upgrade::Tell(Kind kind, std::string content) {
    const std::lock_guard lock(mutex_);
    const auto mark = [](UpgradeActivity& line, Kind as) {
        line.type = as == Kind::Done ? "success" : as == Kind::Failed ? "danger" : "warning";
        line.icon = as == Kind::Done ? "el-icon-check" : as == Kind::Failed ? "el-icon-close" : "el-icon-loading";
    };
    // The next line ends what was under way, for good or ill.
    if (!progress_.list.empty() && progress_.list.back().type == "warning") mark(progress_.list.back(), kind);
    // When a download fails, its line thus goes from "warning" to "danger", and a second "danger"
    // line gives the reason.
    mark(progress_.list.emplace_back(
             UpgradeActivity{.content = std::move(content), .timestamp = base::SecondsText(base::Now())}),
         kind);
}

void Upgrade::DoUpgrade(const std::string& user) {
    const std::lock_guard lock(mutex_);
    // After a successful upgrade the restart is still to come, so a second one is refused until
    // the process ends.
    if (progress_.isUpgrading || progress_.tryToRestartAfterUpgrade) return;
    progress_ = {.isUpgrading = true};
    // Assigning joins the previous thread while the lock is held. That causes no deadlock:
    // isUpgrading was false, and clearing it is the last thing for which that thread takes the
    // lock.
    thread_ = std::jthread([this, user](const std::stop_token& stop) {
        // An exception that left the thread would end the whole process.
        try {
            Run(user, stop);
        } catch (const std::exception& error) {
            base::log::Error("DoUpgrade=> {}", error.what());
            Tell(Kind::Failed, error.what());
        }
        const std::lock_guard again(mutex_);
        progress_.isUpgrading = false;
    });
}

void Upgrade::Run(const std::string& user, const std::stop_token& stop) {
    const std::string language = accounts_.languages.GetLanguage(user);
    Tell(Kind::Done, std::string(texts_.Text(language, "upgrade_start")));
    const VersionResponse manifest = GetLatestOnlineVersion(client_, settings_.upgradeManifestUrl, stop);
    if (!manifest.IsNewer()) return Tell(Kind::Done, std::string(texts_.Text(language, "upgrade_no_need_to_upgrade")));
    const auto url = manifest.download.find(PlatformKey());
    if (url == manifest.download.end())
        base::ThrowInternal(texts_.Text(language, "upgrade_key_download_url_not_found", PlatformKey()));

    // The time gives an attempt a folder of its own, such as "bak/20250301120000_old".
    const std::filesystem::path backup = folder_ / "bak" / (Digits(base::Now()) + "_old");
    try {
        Prepare(manifest, url->second, backup, language, stop);
        // The last chance to give up: a Stop that comes after the rename no longer keeps the new
        // program out.
        if (stop.stop_requested()) base::ThrowInternal("the server ends");
        // From here on the new program starts, whatever happens.
        std::filesystem::rename(folder_ / kNewProgram, folder_ / kProgram);
    } catch (const std::exception&) {
        // Nothing has changed, and the disk may be full.
        std::error_code ignored;
        // The backup goes too, being a copy of what is still in place. Errors are ignored here so
        // that the one which ended the upgrade reaches the user.
        for (const auto& path : {backup, folder_ / kPackage, folder_ / kNewProgram})
            std::filesystem::remove_all(path, ignored);
        throw;
    }

    Tell(Kind::Done, texts_.Text(language, "upgrade_success_and_restart", manifest.latestVersion));
    Tell(Kind::UnderWay, std::string(texts_.Text(language, "upgrade_auto_restarting")));
    base::log::Info("DoUpgrade=>Upgrade to {} successful, restarting automatically...", manifest.latestVersion);
    {
        // Must be set before the pause, during which the browser is to read it.
        const std::lock_guard lock(mutex_);
        progress_.tryToRestartAfterUpgrade = true;
    }
    base::Sleep(kPauseBeforeRestart, stop);
    // If the server is stopping anyway, its next start picks up the new program.
    if (!stop.stop_requested()) restart_();
}

void Upgrade::Prepare(const VersionResponse& manifest, const std::string& url, const std::filesystem::path& backup,
                      const std::string& language, const std::stop_token& stop) {
    const std::filesystem::path package = folder_ / kPackage;
    const auto text = [&](std::string_view key, const std::string& more = {}) {
        return std::string(texts_.Text(language, key)) + more;
    };
    std::filesystem::remove_all(backup);  // an upgrade that was killed may have made it in the same second
    base::MakeFolder(backup, 0700);
    Tell(Kind::Done, text("upgrade_create_tmp_dir_to_save", backup.native()));
    // Without a program to read there is nothing to save, and the upgrade goes on.
    if (const auto program = base::ReadFile(folder_ / kProgram)) {
        Try(text("upgrade_save_tmp_file_failed", backup.native()),
            [&] { base::WriteFileSafely(backup / kProgram, *program, 0755); });
        Tell(Kind::Done, text("upgrade_save_tmp_file_success", backup.native()));
    }
    if (settings_.IsSqlite()) {
        Try(text("upgrade_save_quenriftdb_file_failed", backup.native()),
            [&] { databases_.Main().BackUp(backup / kDatabase); });
        Tell(Kind::Done, text("upgrade_save_quenriftdb_file_success", backup.native()));
    }
    // This file is SQLite whatever the main database is, so what counts is whether it exists and
    // not the setting.
    if (std::filesystem::exists(folder_ / kDataTables))
        Try(kDataTables, [&] { storage::OpenSqlite(folder_ / kDataTables)->BackUp(backup / kDataTables); });

    Tell(Kind::UnderWay, text("upgrade_downloading_package"));
    Try(text("upgrade_download_failed"), [&] {
        const http::Response answer =
            client_.Send({.url = url, .timeLimit = 30min, .sizeLimit = kMaxPackage, .stop = stop});
        if (answer.status != 200) base::ThrowInternal(fmt::format("HTTP {}", answer.status));
        // Checked on the bytes in memory, before they are written, unpacked or run: NewVersion
        // executes what the package holds.
        if (!IsSigned(manifest, PlatformKey(), answer.body, settings_.upgradePublicKey))
            base::ThrowInternal(text("upgrade_wrong_signature"));
        base::WriteFileSafely(package, answer.body, 0600);
    });
    Tell(Kind::Done, text("upgrade_download_new_file_success", package.native()));

    Try(text("upgrade_extract_file_failed", package.filename()), [&] {
        UnpackProgram(package, folder_ / kNewProgram);
        // Running it shows that it works on this machine, which a signature can't.
        const std::string version = NewVersion();
        if (version.empty()) base::ThrowInternal("the new program doesn't start on this machine");
        // The program's own answer must agree with the manifest, for example "v2.5.0 linux/amd64";
        // otherwise a package with the wrong build would be installed.
        if (version != fmt::format("{} {}", manifest.latestVersion, PlatformKey()))
            base::ThrowInternal("the package holds " + version);
    });
    Tell(Kind::Done, text("upgrade_extract_file_success", package.filename()));
}

void Upgrade::StartChecking(state::Locks& locks) {
    if (settings_.isCloudQuenriftHost || settings_.upgradeManifestUrl.empty() || !settings_.HasSchedulingRole()) return;
    checks_.emplace(locks, "CheckUpgrade", 1h, [this](const std::stop_token&) { CheckUpgradeAndNotice(); });
}

void Upgrade::Stop() {
    checks_.reset();
    // Its end takes the lock, so the thread must not be replaced under it.
    std::jthread ending;
    {
        const std::lock_guard lock(mutex_);
        // `ending` is destroyed after the lock is released; its destructor asks the thread to stop
        // and waits for it. With the lock held, each would wait for the other.
        ending.swap(thread_);
    }
}

// Tells the built-in administrator.
void Upgrade::CheckUpgradeAndNotice() {
    VersionResponse manifest;
    try {
        manifest = GetLatestVersion();
    } catch (const base::Error& error) {
        // A failed check is merely logged, and the next hour's run tries again.
        return base::log::Warning("[upgrade] get latest online version failed:{}", error.what());
    }
    if (!manifest.IsNewer()) return base::log::Info("[upgrade] no new version");
    const std::string title = fmt::format("New version:{}", manifest.latestVersion);
    const auto project = accounts_.projects.GetDefaultProject("quenrift");
    if (!project) return base::log::Error("[upgrade] get default project error");
    accounts_.messages.AddOrUpdateMessage({.project = project->uuid,
                                           .user = "quenrift",
                                           .type = "Product",
                                           .title = title,
                                           .content = title,
                                           .isDaily = false});
}

}  // namespace versions
