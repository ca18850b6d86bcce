#pragma once

#include <filesystem>
#include <mutex>
#include <string>

#include "base/json/json.h"
#include "base/network/city_database.h"

namespace http {
class Client;
}

namespace runs {

struct StartRequest;

// From where workflows are called, as far as there is a city database.
class CallerPlaces {
public:
    CallerPlaces(http::Client& client, std::string download_url, const std::filesystem::path& server_folder);

    // Notes the country and the city of the caller who starts a run.
    void Mark(StartRequest& request, const std::string& address) const;

    const std::filesystem::path& File() const { return file_; }
    const std::string& DownloadUrl() const { return url_; }
    bool HasDatabase() const { return cities_.IsOpen(); }

    // Fetches the database, and uses it at once. False when somebody is doing so already. Throws Error when it fails,
    // which leaves the old one.
    bool Download();
    struct Progress {
        int percent = 0;
        std::string status = "idle";  // "downloading", "done" or "error"
        std::string message;          // of the last failure
    };
    Progress GetProgress() const;

private:
    void Fetch();

    http::Client& client_;
    const std::string url_;
    const std::filesystem::path file_;
    base::CityDatabase cities_;
    mutable std::mutex mutex_;  // guards `progress_`
    Progress progress_;
};
BOOST_DESCRIBE_STRUCT(CallerPlaces::Progress, (), (percent, status, message))

}  // namespace runs
