/*
 * Checks ParseDsn against tables of texts: good ones must give the expected five parts, and bad
 * ones must throw an error that doesn't reveal the password.
 */
#include "storage/mysql/dsn.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace storage {
namespace {

TEST(Dsn, IsSplitIntoItsParts) {
    // The second password holds each separator that the parser looks for; the third and the last
    // case leave parts out and get the defaults.
    const std::pair<const char*, const char*> cases[] = {
        {"ann:pw@tcp(db1:3307)/runs?charset=utf8mb4&loc=Asia%2FShanghai", "ann|pw|db1|3307|runs"},
        {"ann:p@s:s/w)d?@tcp(db1:3307)/runs", "ann|p@s:s/w)d?|db1|3307|runs"},
        {"ann@tcp(db1)/runs?tls=false", "ann||db1|3306|runs"},
        {"ann:pw@tcp([::1]:3307)/runs", "ann|pw|::1|3307|runs"},
        {"ann:pw@/runs", "ann|pw|127.0.0.1|3306|runs"},
    };
    for (const auto& [dsn, parts] : cases) {
        const MysqlAddress got = ParseDsn(dsn);
        EXPECT_EQ(fmt::format("{}|{}|{}|{}|{}", got.user, got.password, got.host, got.port, got.database), parts);
    }
}

TEST(Dsn, AWrongOneIsRefusedWithoutQuotingIt) {
    for (const char* dsn : {"", "ann:s3cret@tcp(db1:3306)", "ann:s3cret@tcp(db1:3306)/", "ann:s3cret/runs",
                            "ann:s3cret@unix(/run/mysql.sock)/runs", "ann:a@/s3cret@tcp(db1)",
                            "ann:s3cret@tcp(db1:x)/runs", "ann:s3cret@tcp(db1)/runs?charset=utf8&tls=true"}) {
        try {
            ParseDsn(dsn);
            // Reached only if nothing was thrown.
            ADD_FAILURE() << dsn;
        } catch (const base::Error& error) {
            // The cause is searched too, since the password could show up there as well as in the
            // message.
            EXPECT_EQ((error.what() + error.Cause()).find("s3cret"), std::string::npos);
        }
    }
}

}  // namespace
}  // namespace storage
