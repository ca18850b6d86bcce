/*
 * Gives a suite of tests a database and services over it, once for each kind of database. SetUp
 * opens the database and calls Restart, which a test may call again to go on with the same data in
 * new services. Start begins a run, and End blocks until its result is told.
 */
#pragma once

#include <gtest/gtest.h>

#include <future>
#include <optional>
#include <thread>

#include "server/tests/test_services.h"

namespace server {

// Small workflows on each database, run by services that can be ended and built anew. A test file derives its suite and
// names it in RUN_ON_EACH_DATABASE.
class RunTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // The skip leaves SetUp at once, so `home_` and `services_` stay empty; TearDown can reset
        // an empty optional.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        Restart();
    }

    // They call what a derived suite has added, until they have ended.
    void TearDown() override { services_.reset(); }

    void Restart(const config::CmdFlag& flag = {}) {
        services_.reset();
        services_.emplace(*home_, flag, [this](Assembly& assembly) { BeforeStart(assembly); });
    }
    // Restart passes this to the services as a hook. `services_` may still be empty then, so an
    // override works with the assembly it is given.
    virtual void BeforeStart(Assembly&) {}

    static workflows::AppData Node(std::string id, std::string kind, std::vector<std::string> next = {},
                                   json::Object parameters = {}) {
        return {.instId = id,
                .name = id,
                .template_ = std::move(kind),
                .positions = {0, 0},
                .connections = std::move(next),
                .parameters = std::move(parameters)};
    }

    // The first of the nodes follows the start.
    std::string Start(std::vector<workflows::AppData> nodes, std::string_view engine = runs::kStandard) {
        // Takes the first node's id before the list grows, so `nodes` must not be empty.
        nodes.push_back(Node("start", "start-trigger", {nodes.front().instId}));
        const workflows::WorkflowData document{.name = "waiting", .apps = std::move(nodes)};
        return services_->runs.CreateExecution(StartOf(document, engine));
    }

    runs::Result End(const std::string& uid, std::chrono::milliseconds timeout = std::chrono::seconds(20)) {
        std::promise<runs::Result> told;
        services_->runs.Await("p", uid, timeout, [&](runs::Result result) { told.set_value(std::move(result)); });
        return told.get_future().get();
    }

    storage::Database& Database() { return services_->assembly.databases->Main(); }
    // Asks up to 10,000 times with 2ms between, so it gives up after 20s or more. The condition is
    // asked once again after it was met and has to stay true.
    static bool Eventually(const std::function<bool()>& condition) {
        for (int tries = 0; tries < 10'000 && !condition(); ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return condition();
    }

    std::optional<storage::TestDatabase> home_;
    std::optional<TestServices> services_;
};

}  // namespace server

#define RUN_ON_EACH_DATABASE(Suite)                                                                                 \
    INSTANTIATE_TEST_SUITE_P(                                                                                       \
        Databases, Suite, testing::Values(storage::TestDatabase::Kind::Sqlite, storage::TestDatabase::Kind::Mysql), \
        [](const auto& info) { return info.param == storage::TestDatabase::Kind::Sqlite ? "Sqlite" : "Mysql"; })
