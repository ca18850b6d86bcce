/*
 * Finds how far a named zone is from UTC by reading the system's zone files, and writes moments as
 * text for the server's own zone or for a given distance. DistanceFromUtc checks the name before
 * it becomes part of a path, then loads the file for a single lookup, so nothing is kept between
 * calls. Its result can go to SecondsTextAt, which needs no zone data itself.
 */
#include "base/time_zones.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace base {
namespace {

constexpr std::string_view kFolder = "/usr/share/zoneinfo/";
constexpr std::size_t kMaxName = 64;

// No dots, so that it leads to no other folder.
bool IsZoneName(std::string_view name) {
    constexpr std::string_view kLetters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_+-/";
    return !name.empty() && name.size() <= kMaxName && name.front() != '/' &&
           name.find_first_not_of(kLetters) == name.npos;
}

// A file in the form of RFC 8536: a part with times of 32 bits, then the same with 64.
class ZoneFile {
public:
    // Leaves data_ empty when there is no such file or the name is a folder like "Europe";
    // ReadHeader then refuses it.
    explicit ZoneFile(std::string_view name) {
        const std::filesystem::path path = std::string(kFolder).append(name);
        std::error_code gone;
        if (!std::filesystem::is_regular_file(path, gone)) return;
        std::ifstream file(path, std::ios::binary);
        data_.assign(std::istreambuf_iterator<char>(file), {});
    }

    std::optional<std::chrono::seconds> DistanceAt(std::int64_t moment) {
        if (!ReadHeader(0)) return std::nullopt;
        // The first header must be read before this, since its counts tell where the second one
        // starts. This call replaces them with the counts of the 64-bit part.
        if (!ReadHeader(kHeader + SizeOfPart(4))) return std::nullopt;
        const std::size_t times = part_ + kHeader;
        // One byte for each change follows the times; it is an index into the types, which come
        // next.
        const std::size_t kinds = times + changes_ * 8;
        const std::size_t distances = kinds + changes_;
        const std::size_t end = part_ + kHeader + SizeOfPart(8);
        // Covers the reads of times, kinds and distances below, which do no checks of their own.
        if (end > data_.size() || types_ == 0) return std::nullopt;
        std::size_t next = 0;
        while (next < changes_ && Number(times + next * 8, 8) <= moment) ++next;
        // What comes after the last change follows a rule, which has a comma where the clock goes on being changed.
        if (next == changes_ && data_.find(',', end) != data_.npos) return std::nullopt;
        // With changes at 100 and 200, the moment 150 leaves next at 1, so the kind of the change
        // at 100 counts. Before the first change it is type 0.
        const std::size_t kind = next == 0 ? 0 : static_cast<unsigned char>(data_[kinds + next - 1]);
        if (kind >= types_) return std::nullopt;
        return std::chrono::seconds(Number(distances + kind * kType, 4));
    }

private:
    static constexpr std::size_t kHeader = 44;
    static constexpr std::size_t kType = 6;

    bool ReadHeader(std::size_t at) {
        // Only from version 2 on does a file have the 64-bit part.
        if (data_.size() < at + kHeader || data_.compare(at, 4, "TZif") != 0 || data_[at + 4] < '2') return false;
        part_ = at;
        // A count with its highest bit set comes out negative and turns huge in the cast, so the
        // comparison at the end refuses it.
        const auto count = [&](std::size_t place) { return static_cast<std::size_t>(Number(at + 20 + place * 4, 4)); };
        marks_ = count(0) + count(1);
        leaps_ = count(2);
        changes_ = count(3);
        types_ = count(4);
        letters_ = count(5);
        return std::max({marks_, leaps_, changes_, types_, letters_}) <= data_.size();
    }
    std::size_t SizeOfPart(std::size_t time) const {
        return changes_ * (time + 1) + types_ * kType + letters_ + leaps_ * (time + 4) + marks_;
    }
    // The first byte is the highest one, and has the sign.
    std::int64_t Number(std::size_t at, std::size_t size) const {
        // The bytes FF FF F1 F0 give -1, -1, -15 and at last -3600, one hour west of UTC.
        std::int64_t number = static_cast<unsigned char>(data_[at]);
        if (number > 127) number -= 256;
        for (std::size_t byte = 1; byte < size; ++byte)
            number = number * 256 + static_cast<unsigned char>(data_[at + byte]);
        return number;
    }

    std::string data_;
    std::size_t part_ = 0;
    std::size_t marks_ = 0;
    std::size_t leaps_ = 0;
    std::size_t changes_ = 0;
    std::size_t types_ = 0;
    std::size_t letters_ = 0;
};

}  // namespace

std::optional<std::chrono::seconds> DistanceFromUtc(std::string_view zone, Time moment) {
    if (!IsZoneName(zone)) return std::nullopt;
    // Rounds down also before 1970, where a plain cast would round towards zero.
    return ZoneFile(zone).DistanceAt(std::chrono::floor<std::chrono::seconds>(moment).time_since_epoch().count());
}

std::string ServersZone(Time moment) {
    const std::time_t when = std::chrono::system_clock::to_time_t(moment);
    std::tm parts{};
    localtime_r(&when, &parts);
    // The sign is taken off first, so that division and remainder stay positive: -12600 seconds
    // are 210 minutes and become "UTC-3:30".
    const long minutes = std::abs(parts.tm_gmtoff) / 60;
    if (minutes == 0) return "UTC";
    const char sign = parts.tm_gmtoff < 0 ? '-' : '+';
    return minutes % 60 == 0 ? fmt::format("UTC{}{}", sign, minutes / 60)
                             : fmt::format("UTC{}{}:{:02}", sign, minutes / 60, minutes % 60);
}

std::string TextWithZone(Time moment) { return fmt::format("{} ({})", SecondsText(moment), ServersZone(moment)); }

std::string SecondsTextAt(std::chrono::seconds distance, Time moment) {
    // The distance is added beforehand, so that gmtime_r gives the fields of the other clock.
    const std::time_t shown = std::chrono::system_clock::to_time_t(moment + distance);
    std::tm parts{};
    gmtime_r(&shown, &parts);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts)};
}

}  // namespace base
