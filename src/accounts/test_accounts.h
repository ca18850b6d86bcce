/*
 * Builds what the account tests stand on: a fresh database with its tables, the settings, a cache
 * and the Accounts object over them. Suites derive from AccountsTest and run once for each kind of
 * database. The helpers below it turn errors and records into plain values that are easy to
 * compare.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/schema.h"
#include "accounts/users.h"
#include "state/bundle.h"
#include "state/cache.h"
#include "storage/test_database.h"

namespace accounts {

// The whole folder on an empty database. A test file derives its suite and names it in ON_EACH_DATABASE.
class AccountsTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // Skipping returns before anything is made, so the pointers below stay null. A derived
        // SetUp has to ask IsSkipped before it uses them.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        flag_.salt = "test-salt-1";
        flag_.initPassword = "First-Word-1";
        flag_.credentialKey = "0123456789abcdef";
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        // The tables must exist before a test creates its first account.
        databases_->Main().Prepare(Tables());
        accounts_ = std::make_unique<Accounts>(*databases_, state_, flag_);
    }

    template <class Work>
    auto Write(Work work) {
        return databases_->Main().Write(work);
    }
    template <json::Record T>
    std::int64_t Rows() {
        // An empty condition counts all rows of the table.
        return databases_->Main().Read([](storage::Connection& connection) { return connection.Count<T>(""); });
    }
    // Reads the account back, so that the result has its stored id, digest and project.
    User Create(const std::string& name) {
        accounts_->users.CreateUser({.name = name, .password = "Secret-1"});
        return accounts_->users.GetUser(name).value();
    }

    config::CmdFlag flag_;
    // The order of these members matters: they are destroyed from the last to the first, so
    // accounts_ goes before the databases and the state that it was given.
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    state::Bundle state_;
    // Not owned. It is initialized from state_, which therefore has to be declared above it.
    state::Cache* cache_ = state_.cache.get();
    std::unique_ptr<Accounts> accounts_;
};

// What a failing call tells people; "" when it doesn't fail.
template <class Call>
std::string FailureOf(Call call) {
    // Only base::Error becomes a text. Other exceptions leave this function and fail the test.
    try {
        call();
        return {};
    } catch (const base::Error& error) {
        return error.Code() + ": " + error.what();
    }
}

// Base is a parameter of its own because a pointer to an inherited member names the class that
// declares it, not T.
template <class T, class Base, class Member>
auto Each(const std::vector<T>& records, Member Base::*member) {
    std::vector<Member> values;
    for (const T& record : records) values.push_back(record.*member);
    return values;
}

}  // namespace accounts

#define ON_EACH_DATABASE(Suite)                                                                                     \
    INSTANTIATE_TEST_SUITE_P(                                                                                       \
        Databases, Suite, testing::Values(storage::TestDatabase::Kind::Sqlite, storage::TestDatabase::Kind::Mysql), \
        [](const auto& kind) { return kind.param == storage::TestDatabase::Kind::Mysql ? "Mysql" : "Sqlite"; })
