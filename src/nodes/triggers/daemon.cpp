#include "triggers/daemons/daemon.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/sleep.h"
#include "engine/parameters/parameters.h"
#include "engine/parameters/path.h"
#include "nodes/code/filled_code.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/daemon_runs.h"

namespace nodes {
namespace {

using Clock = std::chrono::steady_clock;

// Runs a script again and again for as long as its execution lasts. The copies that belong to a workflow which is
// switched on are others: triggers::Daemons keeps them.
class Daemon final : public engine::BaseApp {
public:
    Daemon(const engine::NodeSetup& setup, scripts::Runner& runner, scripts::DaemonRuns& runs)
        : BaseApp(setup),
          runner_(runner),
          runs_(runs),
          count_(std::clamp<std::int64_t>(Settings().Integer("process_count"), 0, triggers::kMaxDaemonProcesses)),
          max_failures_(Settings().Integer("fail_try_count")) {
        const std::string type = Settings().Text("type");
        if (type != "cmd" && type != "file") Refuse("invalid param type, only cmd/file is required");
        const std::string name = Settings().Text("language");
        const auto language = triggers::DaemonLanguage(name);
        if (!language) Refuse(fmt::format("the language \"{}\" can't run as a daemon", name));
        script_ = {.language = *language,
                   .params = Settings().Texts("params"),
                   .paramsAsFiles = type == "file",
                   .project = Execution().Record().project,
                   .name = fmt::format("daemon-{}-{}", Execution().Uid(), App().instId)};
        const workflows::Template* code = engine::TemplateOf(Node(), "code");
        script_.code =
            !code || code->IsWhole() ? Settings().Text("code") : FilledCode(*language, *code, ValuesOf(*code));
    }

    engine::Outcome Run() override {
        const std::stop_token stop = StopToken();
        runs_.DeleteInterrupted(Execution().Uid(), stop);
        std::vector<std::jthread> workers;
        for (int worker = 0; worker < count_; ++worker)
            workers.emplace_back([this, worker, stop] {
                try {
                    Work(worker, stop);
                } catch (const std::exception& error) {
                    Warn(fmt::format("[{}]{}", worker, error.what()));
                }
            });
        for (std::jthread& worker : workers) worker.join();
        if (Execution().IsFast()) runs_.Delete(Execution().Uid(), stop);
        return stop.stop_requested() || was_canceled_ ? Interrupted(std::string(scripts::kCanceled)) : Done();
    }

private:
    void Work(int worker, const std::stop_token& stop) {
        // Unsaved workflows, which have no id, are nobody's duplicate.
        const std::int64_t workflow = Execution().Record().workflowId;
        const auto held = workflow > 0 ? runs_.TryHold(workflow, App().instId, worker) : nullptr;
        if (workflow > 0 && !held)
            return Warn(fmt::format("[{}]_{}_{} daemon is already exist", worker, workflow, App().instId));

        scripts::RestartPause pause;
        while (!stop.stop_requested()) {
            Warn(fmt::format("[{}]start new process...", worker));
            const auto begin = Clock::now();
            const bool has_failed = !RunOnce(stop);
            if (stop.stop_requested() || was_canceled_ || !MayRunAgain(stop)) return;
            const auto ran = Clock::now() - begin;
            base::Sleep(has_failed ? pause.AfterFailure(ran) : pause.AfterSuccess(ran), stop);
        }
    }

    bool RunOnce(const std::stop_token& stop) {
        scripts::DaemonRunLog run{
            .executionUid = Execution().Uid(), .workflowId = Execution().Record().workflowId, .status = "doing"};
        runs_.Add(run, stop);
        try {
            run.output = engine::TextOf(
                runner_.RunDaemon(script_, stop, [&](pid_t, const std::string& file) { run.filename = file; }).value);
            run.status = "done";
        } catch (const base::Error& error) {
            run.error = error.what();
            run.status = "error";
            if (run.error == scripts::kCanceled) was_canceled_ = true;
            Error(fmt::format("return Output error:{:.1000}", run.error));
        }
        runs_.Update(run, stop);
        return run.status == "done";
    }

    // 0: always; below: never; above: until more runs of this execution have failed.
    bool MayRunAgain(const std::stop_token& stop) const {
        return max_failures_ == 0 || (max_failures_ > 0 && runs_.CountErrors(Execution().Uid(), stop) <= max_failures_);
    }

    scripts::Runner& runner_;
    scripts::DaemonRuns& runs_;
    const std::int64_t count_;
    const std::int64_t max_failures_;
    scripts::Script script_;
    std::atomic<bool> was_canceled_ = false;  // the server has ended a script: it is about to end itself
};

}  // namespace

void AddDaemon(engine::Factory& factory, const Services& services) {
    factory.Add<Daemon>("daemon", services.scripts.runner, services.scripts.daemonRuns);
}

}  // namespace nodes
