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

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMaxPacked = 500 << 20;
constexpr std::uint64_t kMaxUnpacked = std::uint64_t(1) << 30;

}  // namespace

CallerPlaces::CallerPlaces(http::Client& client, std::string download_url, const std::filesystem::path& server_folder)
    : client_(client),
      url_(std::move(download_url)),
      file_(server_folder / "space/GeoLite2-City.mmdb"),
      cities_(file_) {
    if (!std::filesystem::exists(file_)) return;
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

CallerPlaces::Progress CallerPlaces::GetProgress() const {
    const std::lock_guard lock(mutex_);
    return progress_;
}

bool CallerPlaces::Download() {
    {
        const std::lock_guard lock(mutex_);
        if (progress_.status == "downloading") return false;
        progress_ = {.status = "downloading"};
    }
    const auto end = [this](Progress progress) {
        const std::lock_guard lock(mutex_);
        progress_ = std::move(progress);
    };
    try {
        Fetch();
        cities_.Open();
    } catch (const std::exception& error) {
        end({.percent = GetProgress().percent, .status = "error", .message = error.what()});
        throw;
    }
    end({.percent = 100, .status = "done"});
    return true;
}

// The database takes its place only when it is whole and can be read.
void CallerPlaces::Fetch() {
    base::MakeFolder(file_.parent_path(), 0755);
    struct Temporary {
        const std::filesystem::path path;
        ~Temporary() {
            std::error_code ignored;
            std::filesystem::remove(path, ignored);
        }
    };
    const Temporary packed{file_.native() + ".gz.part"};
    const Temporary unpacked{file_.native() + ".part"};
    std::ofstream file(packed.path, std::ios::binary | std::ios::trunc);
    std::uint64_t total = 0;
    std::uint64_t received = 0;
    http::Outgoing request{.url = url_, .timeLimit = 300s, .sizeLimit = kMaxPacked};
    request.headers.Add("Accept-Encoding", "identity");
    request.isComplete = [&](const http::Response& head) {
        const std::string_view length = head.headers.Get("Content-Length");
        std::from_chars(length.data(), length.data() + length.size(), total);
        return false;
    };
    request.onBody = [&](std::string_view piece) {
        file.write(piece.data(), static_cast<std::streamsize>(piece.size()));
        received += piece.size();
        if (total == 0) return;
        const std::lock_guard lock(mutex_);
        progress_.percent = static_cast<int>(std::min<std::uint64_t>(received * 100 / total, 99));
    };
    const http::Response response = client_.Send(request);
    if (response.status != 200) base::ThrowInternal(fmt::format("HTTP {}", response.status));
    file.close();
    if (!file) base::ThrowInternal("the download can't be written");
    base::GunzipFile(packed.path, unpacked.path, kMaxUnpacked);
    base::CityDatabase(unpacked.path).Open();
    std::filesystem::rename(unpacked.path, file_);
}

}  // namespace runs
