/*
 * Finds the country and city of callers in a database file on disk, and can fetch a new copy of
 * that file over HTTP. The file's modification time decides when it is opened again: the
 * constructor, a task every ten seconds, HasDatabase and Download all go through the same check. A
 * download runs under a named lock and replaces the file by a rename, so other processes notice
 * the new time by themselves. Its progress goes through the shared cache, where another process
 * can read it.
 */
#include "runs/places/caller_places.h"

#include <charconv>
#include <fstream>

#include "base/error.h"
#include "base/files/files.h"
#include "base/gzip.h"
#include "base/log/log.h"
#include "http/client/client.h"
#include "runs/live/start_request.h"
#include "runs/places/countries.h"
#include "state/bundle.h"
#include "state/cache.h"
#include "state/locks.h"
#include "state/unavailable.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMaxPacked = 500 << 20;
constexpr std::uint64_t kMaxUnpacked = std::uint64_t(1) << 30;
const std::string kProgress = "city_database_progress";
constexpr std::chrono::seconds kKeepProgress = 1h;

}  // namespace

CallerPlaces::CallerPlaces(http::Client& client, state::Bundle& state, std::string download_url,
                           const std::filesystem::path& server_folder)
    : client_(client),
      state_(state),
      url_(std::move(download_url)),
      file_(server_folder / "space/GeoLite2-City.mmdb"),
      cities_(file_) {
    OpenIfNew();
}

void CallerPlaces::Start() {
    // The task uses the mutex and the database. `follow_` is declared after both, so it is
    // destroyed before them.
    follow_.emplace("look for a new city database", 10s, [this](std::stop_token) { OpenIfNew(); });
}

void CallerPlaces::OpenIfNew() {
    const std::lock_guard lock(mutex_);
    std::error_code missing;
    const auto written = std::filesystem::last_write_time(file_, missing);
    if (missing || written == opened_) return;
    // Set before the attempt, so a file that can't be read is tried and logged once, not every ten
    // seconds, until its time changes.
    opened_ = written;
    try {
        cities_.Open();
        base::log::Info("[LoadGeoDB] load GeoLite2-City.mmdb success");
    } catch (const base::Error& error) {
        base::log::Error("[LoadGeoDB] load GeoLite2-City.mmdb error `{}`: {}, you can download from :{}\n",
                         file_.native(), error.Cause(), url_);
    }
}

void CallerPlaces::Mark(StartRequest& request, const std::string& address) const {
    if (!cities_.IsOpen()) return;
    base::CityDatabase::Place place = cities_.Find(address);
    request.callerCountry = CountryName(place.country);
    request.callerCity = std::move(place.city);
}

bool CallerPlaces::HasDatabase() {
    OpenIfNew();
    return cities_.IsOpen();
}

CallerPlaces::Progress CallerPlaces::GetProgress() const {
    const auto noted = state_.cache->GetCacheValueString(kProgress);
    return noted ? json::To<Progress>(json::Parse(*noted)) : Progress();
}

void CallerPlaces::Note(const Progress& progress) try {
    state_.cache->SetCacheValue(kProgress, json::Text(json::ToValue(progress)), kKeepProgress.count());
} catch (const state::Unavailable&) {
    // It is only shown.
}

bool CallerPlaces::Download() {
    const state::LockHandle held = state_.locks->TryLock("city database");
    if (!held) return false;
    Progress progress{.status = "downloading"};
    Note(progress);
    try {
        // Fetch counts in this same object, so the note of a failure keeps the percentage that was
        // reached, 40 for example.
        Fetch(progress);
    } catch (const std::exception& error) {
        progress.status = "error";
        progress.message = error.what();
        Note(progress);
        throw;
    }
    OpenIfNew();
    Note({.percent = 100, .status = "done"});
    return true;
}

// The database takes its place only when it is whole and can be read.
void CallerPlaces::Fetch(Progress& progress) {
    base::MakeFolder(file_.parent_path(), 0755);
    struct Temporary {
        const std::filesystem::path path;
        ~Temporary() {
            std::error_code ignored;
            std::filesystem::remove(path, ignored);
        }
    };
    // Both lie in the folder of the final file, so the rename at the end stays within one file
    // system. The names are fixed: only the lock taken in Download keeps two downloads from
    // writing to the same files.
    const Temporary packed{file_.native() + ".gz.part"};
    const Temporary unpacked{file_.native() + ".part"};
    std::ofstream file(packed.path, std::ios::binary | std::ios::trunc);
    std::uint64_t total = 0;
    std::uint64_t received = 0;
    http::Outgoing request{.url = url_, .timeLimit = 300s, .sizeLimit = kMaxPacked};
    request.headers.Add("Accept-Encoding", "identity");
    request.isComplete = [&](const http::Response& head) {
        const std::string_view length = head.headers.Get("Content-Length");
        // With a missing or unreadable length `total` stays 0, and then `onBody` writes the data
        // without noting a percentage.
        std::from_chars(length.data(), length.data() + length.size(), total);
        return false;
    };
    request.onBody = [&](std::string_view piece) {
        file.write(piece.data(), static_cast<std::streamsize>(piece.size()));
        received += piece.size();
        if (total == 0) return;
        // 30 MB of 60 MB give 50. The cap leaves 100 to Download, which notes it only after the
        // new file is in place.
        const int percent = static_cast<int>(std::min<std::uint64_t>(received * 100 / total, 99));
        if (std::exchange(progress.percent, percent) != percent) Note(progress);
    };
    const http::Response response = client_.Send(request);
    if (response.status != 200) base::ThrowInternal(fmt::format("HTTP {}", response.status));
    // Closing writes out what is still buffered, so only after it does the stream's state tell
    // whether every write succeeded.
    file.close();
    if (!file) base::ThrowInternal("the download can't be written");
    base::GunzipFile(packed.path, unpacked.path, kMaxUnpacked);
    base::CityDatabase(unpacked.path).Open();
    std::filesystem::rename(unpacked.path, file_);
}

}  // namespace runs
