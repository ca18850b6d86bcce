/*
 * Gives engine tests a run whose state the test sets by hand. Begin parses the apps and builds the
 * run, Ran adds an ended instance with its output, and At wraps such an instance in the scope to
 * be tested. Begin must come first, since run_ is null until then.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <span>
#include <string>

#include "accounts/schema.h"
#include "engine/parameters/parameters.h"
#include "state/bundle.h"
#include "storage/test_database.h"

namespace engine {

// A run of a document whose nodes have run or not, just as the test says; nothing executes it.
class TestRun : public testing::Test {
protected:
    TestRun() { databases_.Main().Prepare(accounts::Tables()); }

    // A second call destroys the former run, along with what belongs to it.
    void Begin(std::string_view apps) {
        workflows::WorkflowData document;
        json::Read(json::Parse(apps), document.apps);
        run_ = std::make_unique<runs::Run>(runs::Execution{.uid = "42", .project = "p"},
                                           std::make_shared<const workflows::Definition>(std::move(document), types_));
    }
    // Without `output` the instance keeps the default one.
    runs::Instance& Ran(std::string_view node, int index, std::string_view output = {}) {
        const int place = run_->Definition().Find(node);
        auto& instance = run_->At(run_->Queue({.node = place, .index = index, .status = runs::Status::Done}));
        if (!output.empty()) instance.output = json::Parse(output);
        return instance;
    }
    Scope At(const runs::Instance& instance) { return {*run_, instance, environment_}; }

    // The order of these members matters: the databases are opened from home_, and environment_ is
    // built from databases_ and state_.
    storage::TestDatabase home_;
    storage::Databases databases_{home_.Open()};
    state::Bundle state_;
    static constexpr base::EmbeddedFile kKinds[] = {
        {"model.json", R"({"key":"model","modelText":"content"})"},
        {"clock.json", R"({"key":"clock","localTimes":[""]})"},
        {"votes.json", R"({"key":"votes","localTimes":["list.*.at"]})"},
    };
    const workflows::NodeTypes types_{kKinds};
    accounts::EnvVars environment_{databases_, state_};
    std::unique_ptr<runs::Run> run_;
};

}  // namespace engine
