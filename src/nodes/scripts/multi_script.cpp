/*
 * Runs a list of stored snippets as script nodes of their own and gathers their results in one
 * object. BeforeRun makes a turn for each path, with settings, script and result; Run lets one or
 * more threads work through the turns and then reads them in the order of the list. The threads
 * share the list and a counter that gives each turn to one thread, so the turns need no lock. A
 * snippet that is refused or fails leaves its error in its turn, and the step fails at the end
 * with all the results as its output.
 */
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <filesystem>
#include <thread>

#include "base/not_begun.h"
#include "base/sleep.h"
#include "engine/parameters/path.h"
#include "nodes/nodes.h"
#include "nodes/scripts/script.h"
#include "scripts/bundle.h"
#include "workspace/bundle.h"
#include "workspace/snippets.h"

namespace nodes {
namespace {

// What became of one snippet.
struct SnippetResult {
    json::Value output;
    std::string startAt;
    std::string endAt;
    std::int64_t cost = 0;  // milliseconds
    std::string error;
    std::string printed;  // before it failed

    static constexpr std::string_view kJsonOptional[] = {"printed"};
};
BOOST_DESCRIBE_STRUCT(SnippetResult, (), (output, startAt, endAt, cost, error, printed))

// Runs several stored snippets of one language, one after the other or at once. A failing one doesn't stop the others.
class MultiScript final : public engine::BaseApp {
public:
    MultiScript(const engine::NodeSetup& setup, scripts::Runner& runner, workspace::Snippets& snippets)
        : BaseApp(setup), own_setup_(setup), runner_(runner), snippets_(snippets) {
        const std::string type = Settings().Text("type");
        if (type != "cmd" && type != "file")
            throw base::Error(base::codes::kInvalidParams, "invalid param type, only cmd/file is required");
    }

    // Starts from an empty list, so that a repeated call doesn't add the snippets a second time.
    void BeforeRun() override {
        turns_.clear();
        for (const std::string& path : Settings().Texts("snippet_list")) Prepare(turns_.emplace_back(path));
    }

    engine::Outcome Run() override {
        const auto most = static_cast<std::int64_t>(turns_.size());
        const std::int64_t wanted = Settings().Integer("concurrency");
        // With 5 snippets, a concurrency of 2 gives 2 threads, 9 gives 5, and 0 or less gives 5.
        if (Settings().Text("run_mode") == "sequence") RunAtOnce(1);
        else RunAtOnce(wanted > 0 ? std::min(wanted, most) : most);

        json::Object results;
        std::vector<std::string> failed;
        base::Reason reason;
        for (Turn& turn : turns_) {
            if (!turn.result.error.empty()) failed.push_back(turn.script ? turn.key : turn.path);
            // The step can give one reason, which is the first in the order of the list, whichever
            // snippet failed first in time.
            if (reason.empty()) reason = std::move(turn.reason);
            // A path that is listed twice has one entry here, that of its later turn.
            results[turn.key] = json::ToValue(turn.result);
        }
        if (failed.empty()) return Done(std::move(results));
        return Fail(fmt::format("error file:{}", fmt::join(failed, "、")), std::move(reason), std::move(results));
    }

private:
    struct Turn {
        explicit Turn(std::string snippet) : path(std::move(snippet)) {}

        const std::string path;
        std::string key;                          // in the output
        json::Object parameters;                  // of its script, which refers to them
        std::unique_ptr<engine::BaseApp> script;  // null when its settings are refused
        SnippetResult result;
        base::Reason reason;
    };

    void Prepare(Turn& turn) {
        // The same wherever the server's folder lies.
        const std::string file = snippets_.FileOf(turn.path);
        const std::string folder = std::filesystem::current_path();
        // With the folder "/srv/app", "/srv/app/files/a.py" becomes "./files/a.py". A file outside
        // the folder keeps its full path.
        turn.key = file.starts_with(folder + "/") ? "." + file.substr(folder.size()) : file;
        // These settings make the script take its code from the stored file and not from a "code"
        // setting.
        turn.parameters = {{"snippet", turn.path}, {"snippet_operation", "reference"}};
        for (const char* key : {"language", "type", "params", "timeout"})
            if (const json::Value* value = Settings().Find(key)) turn.parameters[key] = *value;
        try {
            auto script = NewScript({.run = own_setup_.run,
                                     .instance = own_setup_.instance,
                                     .parameters = turn.parameters,
                                     .environment = own_setup_.environment,
                                     .stop = own_setup_.stop},
                                    runner_, snippets_);
            script->BeforeRun();
            // Set only after BeforeRun has loaded the code, so a null script marks a turn that was
            // refused on the way.
            turn.script = std::move(script);
        } catch (const storage::Unavailable&) {
            // This ends the whole step, and it can do so because no snippet has run yet.
            throw;
        } catch (const base::Error& error) {
            Note(turn, error);
        }
    }

    // On so many threads, each of which takes the next one in the list.
    void RunAtOnce(std::int64_t count) {
        // Each next++ gives out another number, so no two threads take the same turn.
        std::atomic<std::size_t> next = 0;
        const auto work = [&] {
            for (std::size_t at = next++; at < turns_.size(); at = next++) Take(turns_[at]);
        };
        // The calling thread works too, so a count of 3 starts two others. Their destructors wait
        // for them to end, so all the results are there when this method returns.
        std::vector<std::jthread> others;
        for (std::int64_t number = 1; number < count; ++number) others.emplace_back(work);
        work();
    }

    void Take(Turn& turn) const {
        Info(fmt::format("execute {}", turn.path));
        const base::Time start = base::Now();
        turn.result.startAt = base::TimeText(start);
        // A refused snippet keeps the error from Prepare, and has a start but no end and a cost of
        // 0.
        if (!turn.script) return;
        try {
            engine::Outcome outcome = Run(*turn.script);
            if (outcome.kind == engine::Outcome::Kind::Failed) {
                Note(turn, std::move(outcome.error), std::move(outcome.reason));
                turn.result.printed = engine::TextOf(outcome.output);
            } else {
                turn.result.output = std::move(outcome.output);
            }
        } catch (const std::exception& error) {
            // An exception that left the function of a thread would end the whole process, so it
            // becomes the result of this snippet.
            Note(turn, error);
        }
        const base::Time end = base::Now();
        turn.result.endAt = base::TimeText(end);
        turn.result.cost = (end - start).count();
    }

    // What the others have done can't be undone, so one that can't begin waits here and not with the whole step.
    engine::Outcome Run(engine::BaseApp& script) const {
        constexpr std::chrono::milliseconds kPause{500};
        for (;;) try {
                return script.Run();
            } catch (const base::NotBegun&) {
                base::Sleep(kPause, StopToken());
                // Thrown from here, it reaches Take, which notes it as the failure of this one
                // snippet.
                if (Execution().IsFast() || StopToken().stop_requested()) throw;
                // Script::Run moves its code away, so the code has to be loaded again before the
                // next try.
                script.BeforeRun();
            }
    }

    static void Note(Turn& turn, const std::exception& error) {
        Note(turn, error.what(), base::ReasonOf(error, base::Because("code").Quoting(error.what())));
    }
    static void Note(Turn& turn, std::string error, base::Reason reason) {
        turn.result.error = std::move(error);
        turn.reason = std::move(reason);
        // The author of this node never wrote a "snippet" setting, so the reason points to the
        // list. A reason that names "timeout" stays, since this node has that setting itself.
        if (turn.reason.setting.empty() || turn.reason.setting == "snippet") turn.reason.setting = "snippet_list";
    }

    const engine::NodeSetup own_setup_;
    scripts::Runner& runner_;
    workspace::Snippets& snippets_;
    // A deque leaves its elements in place as it grows at the end, which the scripts need, as they
    // refer to the parameters in their turns.
    std::deque<Turn> turns_;  // in the order of the list
};

}  // namespace

void AddMultiScript(engine::Factory& factory, const Services& services) {
    factory.Add<MultiScript>("multi-script-task", services.scripts.runner, services.workspace.snippets);
}

}  // namespace nodes
