#pragma once

#include <string_view>

#include "storage/database.h"

namespace storage {

// Reads "user:password@tcp(host:port)/database?options". The password may hold any character. Options are ignored, but
// one that demands TLS is refused. Throws Error with a message that quotes nothing of the text.
MysqlAddress ParseDsn(std::string_view dsn);

}  // namespace storage
