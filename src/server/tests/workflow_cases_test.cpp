/*
 * Turns each JSON file of tests/workflows into a real run and compares what comes out with the
 * file's "expect". Before main, the initialiser of `registered` reads the folder and registers a
 * CaseTest for each file and engine. When such a test runs, a Case stores the other workflows and
 * variables, starts the run, plays the events in order, waits for the end and compares.
 * ReadDocument expands the short form both for choosing engines and for running. The services work
 * in their own threads, so a run's mutex is held while the test looks into it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <future>
#include <set>
#include <sstream>
#include <thread>

#include "runs/kept/local_variables.h"
#include "server/tests/test_services.h"

// Runs every file of tests/workflows on each engine that takes its nodes: tests/workflows/README.md tells what they
// say.
namespace server {
namespace {

using namespace std::chrono_literals;

// Relative, so the tests depend on the folder they are started from; AreFound reports a wrong one.
constexpr std::string_view kFolder = "tests/workflows";

json::Value Read(const std::filesystem::path& file) {
    std::ostringstream text;
    // The stream is a temporary, but it lives to the end of the statement, long enough for its
    // buffer to be copied.
    text << std::ifstream(file).rdbuf();
    return json::Parse(text.str());
}

std::string TextOf(const json::Object& object, std::string_view key, std::string_view otherwise) {
    const json::Value* value = object.if_contains(key);
    return std::string(value ? std::string_view(value->as_string()) : otherwise);
}

// The whole document behind the short form.
workflows::WorkflowData ReadDocument(const json::Object& short_form, const workflows::NodeTypes& types) {
    workflows::WorkflowData document{.name = TextOf(short_form, "name", "case")};
    for (const auto& [id, value] : short_form.at("nodes").as_object()) {
        const json::Object& node = value.as_object();
        // Only for the first node is the list of apps still empty. So {"a": {}, "b": {}} makes a a
        // start-trigger and b a do-nothing, both named after their ids.
        workflows::AppData app{.instId = id,
                               .name = TextOf(node, "name", id),
                               .template_ = TextOf(node, "is", document.apps.empty() ? "start-trigger" : "do-nothing"),
                               .positions = {0, 0}};
        if (const json::Value* parameters = node.if_contains("with")) app.parameters = parameters->as_object();
        // "to" lists the successors outright. Without it, parameters named after an outlet of the
        // node's type give them, in the order of the type's outlets: with an outlet "yes",
        // {"with": {"yes": "c"}} connects to c. A node with neither gets no connections.
        if (const json::Value* connections = node.if_contains("to"))
            app.connections = json::To<std::vector<std::string>>(*connections);
        else if (const workflows::NodeType* type = types.Find(app.template_))
            for (const std::string& outlet : type->outlets)
                if (const json::Value* successor = app.parameters.if_contains(outlet))
                    app.connections.emplace_back(successor->as_string());
        if (const json::Value* handler = node.if_contains("fails")) json::Read(*handler, app.errorHandler);
        if (const json::Value* handler = node.if_contains("repeats")) {
            // Set before the handler is read, since afterwards it would overwrite a type that the
            // file gives.
            app.loopHandler.loopType = "for";
            json::Read(*handler, app.loopHandler);
        }
        if (const json::Value* ignored = node.if_contains("ignored")) app.isIgnore = ignored->as_bool();
        document.apps.push_back(std::move(app));
    }
    return document;
}

// What must come out may leave members out; a text that begins with "..." may stand anywhere in the real one.
void ExpectPart(const json::Value& expected, const json::Value& found, const std::string& place) {
    // Only the expected members are visited, so others in the real object go unnoticed. A missing
    // one counts as null: expecting null accepts it, while expecting {} fails.
    if (expected.is_object() && found.is_object()) {
        for (const auto& [key, value] : expected.get_object()) {
            const json::Value* member = found.get_object().if_contains(key);
            ExpectPart(value, member ? *member : json::Value(), place + "." + std::string(key));
        }
        return;
    }
    // Arrays can't leave elements out. When the lengths differ, the comparison at the end fails
    // and shows both texts.
    if (expected.is_array() && found.is_array() && expected.get_array().size() == found.get_array().size()) {
        for (std::size_t at = 0; at < expected.get_array().size(); ++at)
            ExpectPart(expected.get_array()[at], found.get_array()[at], place + "." + std::to_string(at));
        return;
    }
    // The three dots are cut off before the search, so "...boom" accepts "it went boom", and "..."
    // alone accepts any text, though not null or a number.
    if (expected.is_string() && expected.get_string().starts_with("...") && found.is_string()) {
        EXPECT_NE(found.get_string().find(std::string_view(expected.get_string()).substr(3)), std::string::npos)
            << place << " is " << found;
        return;
    }
    EXPECT_EQ(json::Text(expected), json::Text(found)) << place;
}

// Good for one Run: the uid, the stored ids and the answered tokens belong to the single run it
// starts.
class Case {
public:
    Case(const std::filesystem::path& file, std::string engine) : engine_(std::move(engine)), told_(Read(file)) {}

    void Run() {
        const json::Object& told = told_.as_object();
        // These come first because the main document may name them as children, and their ids are
        // known only once they are stored.
        if (const json::Value* others = told.if_contains("workflows"))
            for (const auto& [name, short_form] : others->as_object()) StoreWorkflow(name, short_form.as_object());
        if (const json::Value* variables = told.if_contains("variables"))
            for (json::Value variable : variables->as_array()) {
                auto declared = json::To<runs::LocalVariable>(variable);
                // The file needn't say whose variable it is; it goes to the workflow and project
                // that the run is started under below.
                declared.workflowId = kWorkflow;
                declared.project = kProject;
                services_->assembly.runs.localVariables.AddLocalVariable(declared);
            }
        workflows::WorkflowData document = ReadDocument(told, services_->types);
        for (workflows::AppData& app : document.apps)
            if (const json::Value* child = app.parameters.if_contains("child_workflow_id"))
                if (child->is_string())
                    app.parameters["child_workflow_id"] = stored_.at(std::string(child->as_string()));
        document.engine = engine_;
        // The main workflow isn't stored first: the whole document goes along with the start,
        // under a fixed id.
        uid_ = services_->runs.CreateExecution({.workflow = {.id = kWorkflow,
                                                             .name = document.name,
                                                             .project = kProject,
                                                             .owner = "somebody",
                                                             .engine = engine_,
                                                             .document = json::Text(json::ToValue(document))},
                                                .data = TextOf(told, "data", "")});
        if (const json::Value* events = told.if_contains("events"))
            for (const json::Value& event : events->as_array()) Happen(event.as_object());
        // After a restart event these are the new services, so the wait is for an end that they
        // report themselves.
        ASSERT_TRUE(services_->closings.WaitFor(uid_)) << "the run never ended";
        Compare(told.at("expect").as_object());
    }

private:
    using Answered = runs::Runs::Answered;
    static constexpr std::int64_t kWorkflow = 77;
    inline static const std::string kProject = "project";

    void StoreWorkflow(const std::string& name, const json::Object& short_form) {
        workflows::WorkflowData document = ReadDocument(short_form, services_->types);
        // The key under "workflows" is the name that counts, whatever the short form says. The
        // engine is the child's own too, so a fast run may have a standard child.
        document.name = name;
        document.engine = TextOf(short_form, "engine", "standard");
        auto row = workflows::MakeWorkflow(kProject, "somebody", std::move(document), services_->types);
        row.enabled = true;
        stored_[name] = services_->workflows.Store(std::move(row), "", "somebody").id;
    }

    // Waits until the node waits, since that is what the outside world would see.
    std::string TokenOf(const std::string& node) {
        // The pause is in the loop's header, so each `continue` goes through it too, and by then
        // the run's mutex has been released. It gives up after at least 10 s.
        for (int tries = 0; tries < 2000; ++tries, std::this_thread::sleep_for(5ms)) {
            const runs::RunPtr run = services_->runs.Owned().Find(uid_);
            // A run that isn't in memory, for instance because the services have just been
            // restarted, may still turn up.
            if (!run) continue;
            const std::lock_guard lock(run->mutex);
            const int place = run->Definition().Find(node);
            const runs::Instance* instance = run->Newest(place);
            // A node that waits more than once would otherwise offer the token of its last pass
            // again, and answering that isn't a first answer.
            if (!instance || instance->triggerToken.empty() || answered_.contains(instance->triggerToken)) continue;
            // A token alone isn't enough: the node's newest pass must also stand as waiting in the
            // ledger.
            if (run->ledger.At(static_cast<std::size_t>(run->Passes(place).back())) == runs::Ledger::State::Waiting)
                return instance->triggerToken;
        }
        ADD_FAILURE() << node << " never waited";
        return {};
    }

    void WaitUntilRunning(const std::string& node) {
        for (int tries = 0; tries < 2000; ++tries, std::this_thread::sleep_for(5ms)) {
            const runs::RunPtr run = services_->runs.Owned().Find(uid_);
            // Here a run that is no longer in memory ends the wait without a failure; what became
            // of it shows in Compare.
            if (!run) return;
            const std::lock_guard lock(run->mutex);
            if (run->HasRun(run->Definition().Find(node))) return;
        }
        ADD_FAILURE() << node << " never ran";
    }

    void Happen(const json::Object& event) {
        // The first known key decides what kind of event this is, and any other keys are just its
        // details or go unused.
        if (const json::Value* node = event.if_contains("answer")) {
            const std::string token = TokenOf(std::string(node->as_string()));
            auto answered = Answered::NotExist;
            // The waiting node is in memory a moment before it is stored, and only then does it exist for others.
            for (int tries = 0; tries < 200 && answered == Answered::NotExist;
                 ++tries, std::this_thread::sleep_for(5ms)) {
                answered = services_->runs.Answer(token, TextOf(event, "with", "")).answered;
            }
            EXPECT_EQ(answered, Answered::Yes);
            answered_.insert(token);
        } else if (const json::Value* node = event.if_contains("reach")) {
            WaitUntilRunning(std::string(node->as_string()));
        } else if (event.contains("stop")) {
            // Expects true, so a case that stops its run must do so while there is still something
            // to stop.
            EXPECT_TRUE(services_->runs.StopExecution(kProject, uid_));
        } else if (event.contains("restart")) {
            // Without this, the new services would be built while the old ones were still at work
            // on the same database.
            services_.reset();
            services_ = std::make_unique<TestServices>(home_);
        } else {
            ADD_FAILURE() << "unknown event " << json::Value(event);
        }
    }

    void Compare(const json::Object& expected) {
        // Loaded through the reader by project and uid, as the run is expected to have left the
        // owned ones by now.
        const runs::RunPtr run = services_->runs.Reader().Load(kProject, uid_);
        ASSERT_TRUE(run);
        const std::lock_guard lock(run->mutex);
        const workflows::WorkflowData document = runs::Document(runs::Passes(*run)).document;
        json::Object nodes;
        for (const workflows::AppData& app : document.apps)
            nodes[app.instId] = app.runtime ? json::ToValue(*app.runtime) : json::Value();
        // "expect" can speak of these four members; any other key is compared with null and fails
        // unless it expects just that.
        ExpectPart(expected,
                   json::Object{{"status", document.status},
                                {"output", run->output},
                                {"error", run->error},
                                {"nodes", std::move(nodes)}},
                   "the run");
        // One closing, no more, counted since the last restart, as the counter belongs to the
        // services.
        EXPECT_EQ(services_->closings.times[uid_], 1);
        EXPECT_EQ(services_->runs.Owned().Count(), 0U);
    }

    const std::string engine_;
    const json::Value told_;
    // Must stand before services_, whose initialiser takes it and which have to be destroyed
    // first.
    const storage::TestDatabase home_;
    std::unique_ptr<TestServices> services_ = std::make_unique<TestServices>(home_);
    std::map<std::string, std::int64_t> stored_;
    std::string uid_;
    std::set<std::string> answered_;  // tokens; the run hears of an answer a moment after it is stored
};

// Carries the file and engine from registration to execution. The Case, with its database and
// services, lives only within TestBody.
class CaseTest : public testing::Test {
public:
    CaseTest(std::filesystem::path file, std::string engine) : file_(std::move(file)), engine_(std::move(engine)) {}
    void TestBody() override { Case(file_, engine_).Run(); }

private:
    const std::filesystem::path file_;
    const std::string engine_;
};

// One node type that isn't fast rules the engine out, as does the mark "standard-only". An unknown
// type doesn't, so such a case runs on both. The child workflows aren't looked at, since they name
// their own engine.
bool RunsOnFast(const json::Value& told, const workflows::NodeTypes& types) {
    if (told.as_object().contains("standard-only")) return false;
    const auto document = ReadDocument(told.as_object(), types);
    return std::ranges::all_of(document.apps, [&](const workflows::AppData& app) {
        const workflows::NodeType* type = types.Find(app.template_);
        return !type || type->fast;
    });
}

// One test for each file and engine, named after them.
const bool registered = [] {
    // Runs during static initialisation, since gtest must know its tests before they are started.
    const workflows::NodeTypes types(NodeTypeFiles());
    // Iterating over a missing folder would throw before main; false leaves the report to
    // AreFound.
    if (!std::filesystem::exists(kFolder)) return false;
    for (const auto& entry : std::filesystem::directory_iterator(kFolder)) {
        if (entry.path().extension() != ".json") continue;
        std::vector<std::string> engines = {"standard"};
        if (RunsOnFast(Read(entry.path()), types)) engines.emplace_back("fast");
        // A file a.json gives the tests a.standard and perhaps a.fast. The factory keeps copies of
        // path and engine, as it is called long after this loop has ended.
        for (const std::string& engine : engines)
            testing::RegisterTest("Workflows", (entry.path().stem().string() + "." + engine).c_str(), nullptr, nullptr,
                                  __FILE__, __LINE__,
                                  [file = entry.path(), engine]() -> CaseTest* { return new CaseTest(file, engine); });
    }
    return true;
}();

// Without this test, starting in the wrong folder would register no case and still pass.
TEST(WorkflowCases, AreFound) { EXPECT_TRUE(registered) << "run the tests from the folder that holds " << kFolder; }

}  // namespace
}  // namespace server
