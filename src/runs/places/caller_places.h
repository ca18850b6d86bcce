#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>

#include "base/json/json.h"
#include "base/network/city_database.h"
#include "base/workers.h"

namespace http {
class Client;
}

namespace state {
struct Bundle;
}

namespace runs {

struct StartRequest;

// From where workflows are called, as far as there is a city database. All processes of an installation share its file.
class CallerPlaces {
public:
    CallerPlaces(http::Client& client, state::Bundle& state, std::string download_url,
                 const std::filesystem::path& server_folder);

    // From now on a database that another process fetches, or that a person puts there, is used soon.
    void Start();

    // Notes the country and the city of the caller who starts a run.
    void Mark(StartRequest& request, const std::string& address) const;

    const std::filesystem::path& File() const { return file_; }
    const std::string& DownloadUrl() const { return url_; }
    bool HasDatabase();

    // Fetches the database, and uses it at once. False when somebody is doing so already. Throws Error when it fails,
    // which leaves the old one.
    bool Download();
    struct Progress {
        int percent = 0;
        std::string status = "idle";  // "downloading", "done" or "error"
        std::string message;          // of the last failure
    };
    // Of the latest download, in whichever process.
    Progress GetProgress() const;

private:
    void Fetch(Progress& progress);
    void Note(const Progress& progress);
    void OpenIfNew();

    http::Client& client_;
    state::Bundle& state_;
    const std::string url_;
    const std::filesystem::path file_;
    base::CityDatabase cities_;
    std::mutex mutex_;  // guards `opened_`
    std::filesystem::file_time_type opened_;
    std::optional<base::PeriodicTask> follow_;
};
BOOST_DESCRIBE_STRUCT(CallerPlaces::Progress, (), (percent, status, message))

}  // namespace runs
