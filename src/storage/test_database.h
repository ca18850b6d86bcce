#pragma once

#include <unistd.h>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "storage/database.h"
#include "storage/mysql/mysql_connection.h"

namespace storage {

// An empty database for one test: a file in a temporary folder, or the database that the environment names.
class TestDatabase {
public:
    enum class Kind { Sqlite, Mysql };
    static constexpr const char* kHowTo = "needs a server: run it through scripts/with-mariadb";

    static bool HasMysql() { return std::getenv("QUENRIFT_TEST_MYSQL") != nullptr; }

    // On MySQL, a `suffix` names a further database on the same server.
    explicit TestDatabase(Kind kind = Kind::Sqlite, std::string suffix = {}) : kind_(kind), suffix_(std::move(suffix)) {
        std::string name = (std::filesystem::temp_directory_path() / "quenrift-test-XXXXXX").string();
        if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
        folder_ = name;
        if (kind == Kind::Mysql) Clear();
    }
    ~TestDatabase() { std::filesystem::remove_all(folder_); }
    TestDatabase(const TestDatabase&) = delete;

    // May be called again after the last one was closed, as a restart would.
    std::unique_ptr<Database> Open() const {
        return kind_ == Kind::Sqlite ? OpenSqlite(File()) : OpenMysql(Address(suffix_));
    }
    std::string File() const { return folder_ / "test.db"; }
    const std::filesystem::path& Folder() const { return folder_; }

    static MysqlAddress Address(const std::string& suffix = {}) {
        std::vector<std::string> parts;
        boost::split(parts, std::string(std::getenv("QUENRIFT_TEST_MYSQL")), boost::is_any_of(":"));
        return {parts.at(0), parts.at(1), parts.at(2) + suffix, parts.at(3), parts.at(4)};
    }

private:
    void Clear() const {
        MysqlConnection connection(Address(), MysqlConnection::Use::Schema);
        const std::string name = Address(suffix_).database;
        connection.Define("drop database if exists `" + name + "`");
        connection.Define("create database `" + name + "`");
    }

    Kind kind_;
    std::string suffix_;
    std::filesystem::path folder_;
};

}  // namespace storage
