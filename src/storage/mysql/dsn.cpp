/*
 * Cuts a DSN into a MysqlAddress by looking for separators; the parts stay views into the caller's
 * text until they are copied into the result. ParseDsn cuts at the last '/', then at the last '@'
 * before it, then at the first ':' of the account, so a password may hold all three characters,
 * but a user name can't hold ':'. ReadServer then overwrites the default host and port where the
 * text names them.
 */
#include "storage/mysql/dsn.h"

#include <algorithm>
#include <utility>

namespace storage {
namespace {

// What stands before and after `position`; the whole text and nothing where there is none.
std::pair<std::string_view, std::string_view> SplitAt(std::string_view text, std::size_t position) {
    // npos + 1 would wrap to 0 and make the second part the whole text.
    if (position == text.npos) return {text, {}};
    return {text.substr(0, position), text.substr(position + 1)};
}

[[noreturn]] void ThrowMalformed() {
    base::ThrowInvalid("the DSN must have the form user:password@tcp(host:port)/database");
}

bool DemandsTls(std::string_view options) {
    while (!options.empty()) {
        const auto [option, rest] = SplitAt(options, options.find('&'));
        // Any other value counts as a demand, "tls=skip-verify" as well as "tls=true".
        if (option.starts_with("tls=") && option != "tls=false" && option != "tls=0" && option != "tls=preferred")
            return true;
        options = rest;
    }
    return false;
}

// "tcp(host:port)"; an IPv6 address stands in brackets. What is left out keeps its default.
void ReadServer(std::string_view server, MysqlAddress& address) {
    if (server.empty() || server == "tcp") return;
    if (!server.starts_with("tcp(") || !server.ends_with(')')) ThrowMalformed();
    server = server.substr(4, server.size() - 5);
    // In "[::1]" the last ':' belongs to the address, so a closing bracket means that no port
    // follows; "[::1]:3307" is cut before 3307.
    auto [host, port] = SplitAt(server, server.ends_with(']') ? server.npos : server.rfind(':'));
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    // An empty port passes and keeps the default. The range is checked only on connecting.
    if (!std::ranges::all_of(port, [](char digit) { return digit >= '0' && digit <= '9'; })) ThrowMalformed();
    if (!host.empty()) address.host = host;
    if (!port.empty()) address.port = port;
}

}  // namespace

MysqlAddress ParseDsn(std::string_view dsn) {
    const auto [before, after] = SplitAt(dsn, dsn.rfind('/'));
    const auto [database, options] = SplitAt(after, after.find('?'));
    const std::size_t at = before.rfind('@');
    // An '@' after the last '/' shows that this '/' stood in the password:
    // "ann:a@/s3cret@tcp(db1)" would otherwise give the database "s3cret@tcp(db1)".
    if (database.empty() || at == before.npos || database.find('@') != database.npos) ThrowMalformed();
    if (DemandsTls(options)) base::ThrowInvalid("the DSN asks for TLS, which this server doesn't speak to MySQL");
    const auto [account, server] = SplitAt(before, at);
    const auto [user, password] = SplitAt(account, account.find(':'));
    MysqlAddress address{.host = "127.0.0.1",
                         .port = "3306",
                         .database = std::string(database),
                         .user = std::string(user),
                         .password = std::string(password)};
    ReadServer(server, address);
    return address;
}

}  // namespace storage
