#include "storage/mysql/silence.h"

#include <poll.h>

#include <cerrno>
#include <chrono>
#include <mutex>
#include <unordered_map>

#include "storage/mysql/mysql_connection.h"

namespace storage {
namespace {

using std::chrono::milliseconds;

constexpr milliseconds kMaxSilence(3000);
// The server may have finished just before it was asked, with its answer still on the way.
constexpr milliseconds kGrace(500);

// The driver tells its waiting function nothing but the socket.
std::mutex watches_mutex;
std::unordered_map<int, const SilenceWatch*> watches;

const SilenceWatch& WatchOf(int socket) {
    const std::lock_guard lock(watches_mutex);
    return *watches.at(socket);
}

bool IsReady(int socket, bool is_read, milliseconds timeout) {
    pollfd file{.fd = socket, .events = static_cast<short>(is_read ? POLLIN : POLLOUT)};
    int ready = 0;
    do ready = poll(&file, 1, static_cast<int>(timeout.count()));
    while (ready < 0 && errno == EINTR);
    return ready > 0;
}

}  // namespace

SilenceWatch::SilenceWatch(MYSQL* handle, MysqlAddress address, std::int64_t id)
    : handle_(handle), socket_(mysql_get_socket(handle)), address_(std::move(address)), id_(id) {
    mysql_optionsv(handle, MARIADB_OPT_IO_WAIT, &Wait);
    const std::lock_guard lock(watches_mutex);
    watches[socket_] = this;
}

SilenceWatch::~SilenceWatch() {
    mysql_optionsv(handle_, MARIADB_OPT_IO_WAIT, nullptr);
    const std::lock_guard lock(watches_mutex);
    // The driver closes a broken socket at once, so its number may be another connection's by now.
    if (const auto found = watches.find(socket_); found != watches.end() && found->second == this) watches.erase(found);
}

int SilenceWatch::Wait(my_socket socket, my_bool is_read, int timeout) {
    for (milliseconds waited{}; timeout <= 0 || waited < milliseconds(timeout); waited += kMaxSilence) {
        if (IsReady(socket, is_read, kMaxSilence)) return 1;
        if (WatchOf(socket).MayBeWorking()) continue;
        if (IsReady(socket, is_read, kGrace)) return 1;
        break;
    }
    errno = ETIMEDOUT;
    return 0;
}

bool SilenceWatch::MayBeWorking() const {
    try {
        MysqlConnection probe(address_, MysqlConnection::Use::Probe);
        constexpr std::string_view kWorking =
            "select id from information_schema.processlist where id=? and command<>'Sleep'";
        return probe.Value<std::int64_t>(kWorking, id_).has_value();
    } catch (const TooManyConnections&) {
        return true;
    } catch (const Unavailable&) {
        return false;
    } catch (const std::exception&) {
        return true;
    }
}

}  // namespace storage
