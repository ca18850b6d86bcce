#pragma once

#include <mysql.h>

#include <cstdint>

#include "storage/database.h"

namespace storage {

// Tells a dead connection from a slow statement. A call that receives nothing for a few seconds asks the server, on a
// new connection, whether it is still executing the statement. If it isn't, or can't be reached, the call fails as on a
// broken connection; otherwise it keeps waiting.
class SilenceWatch {
public:
    // For a connected handle; `id` is its number in the server's process list. This object must end before the handle
    // is closed.
    SilenceWatch(MYSQL* handle, MysqlAddress address, std::int64_t id);
    ~SilenceWatch();
    SilenceWatch(const SilenceWatch&) = delete;

private:
    // Stands in for the driver's poll(): 1 when the socket is ready, 0 when the call shall fail.
    static int Wait(my_socket socket, my_bool is_read, int timeout);
    bool MayBeWorking() const;

    MYSQL* const handle_;
    const int socket_;
    const MysqlAddress address_;
    const std::int64_t id_;
};

}  // namespace storage
