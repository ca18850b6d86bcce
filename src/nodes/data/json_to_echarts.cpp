/*
 * Runs an embedded Python program on the chart's options and saves the file it makes with the run.
 * Run checks the input, starts the program, and goes through the ways it can fail before it saves
 * anything. Share then puts a copy into the cache if the server is part of a cluster. Failures in
 * Run go through FailOn, which logs them and works out which setting to blame.
 */
#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/crypto/crypto.h"
#include "base/embedded.h"
#include "config/settings.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"
#include "state/cache.h"
#include "state/unavailable.h"
#include "workspace/bundle.h"
#include "workspace/files/run_files.h"

std::span<const base::EmbeddedFile> ChartProgram();
std::span<const base::EmbeddedFile> ChartLibrary();

namespace nodes {
namespace {

// Share passes this in seconds: 10 days are 864000.
constexpr std::chrono::days kSharedFor{10};

struct JsonToEChartsOutput {
    std::string filePath;
    std::string fileFormat;
    std::string fileRedisKey;  // under which other programs find it in Base64; "" without a Redis that they share
    std::string path;          // the same file, as scripts find it, too

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
    static constexpr std::string_view kJsonOptional[] = {"path"};
};
// `path` comes first here but last in the struct. Run fills the struct by position, so the
// struct's order is the one that its braces must follow.
BOOST_DESCRIBE_STRUCT(JsonToEChartsOutput, (), (path, filePath, fileFormat, fileRedisKey))

// Draws a chart into a file, which later nodes of the run can send.
class JsonToECharts final : public engine::BaseApp {
public:
    // The check takes each byte as unsigned because std::isalnum is undefined for negative values,
    // and tests for ASCII first so that no locale can let other letters in. "png" passes; "a/b" or
    // "a.b" is refused before the node can run.
    JsonToECharts(const engine::NodeSetup& setup, const config::CmdFlag& server, state::Cache& cache,
                  scripts::Runner& runner, const workspace::RunFiles& files)
        : BaseApp(setup),
          server_(server),
          cache_(cache),
          runner_(runner),
          files_(files),
          format_(Settings().Trimmed("format")) {
        // It becomes a part of the file's name.
        if (!std::ranges::all_of(format_, [](unsigned char c) { return c < 0x80 && std::isalnum(c); }))
            Refuse("format may only have letters and digits",
                   base::Because("file_name").At("format").With("value", format_));
    }

    engine::Outcome Run() override {
        if (Settings().Trimmed("json").empty())
            return FailOn("the chart has no options", base::Because("empty").At("json"));
        // Run takes front() of this span below, which is undefined for an empty one.
        if (ChartLibrary().empty()) return FailOn("this server was built without the library for charts");
        // The UUID keeps the files of different runs apart: with the format "png" the name is a
        // UUID followed by ".png". SaveFile later gets the same name.
        const scripts::FileProgram program{.name = "json_to_echarts.py",
                                           .code = ChartProgram().front().bytes,
                                           .resources = {{"ECHARTS", ChartLibrary().front().bytes}},
                                           .text = Settings().Text("json"),
                                           .file = fmt::format("{}.{}", base::UUID(), format_),
                                           .project = Execution().Record().project};
        Info(fmt::format("'python3 {} {}'", program.name, program.file));
        const auto [ended, chart] = runner_.MakeFile(program, StopToken());
        // Each case but Exited returns, so the checks below can take it that the program ended by
        // itself.
        switch (ended.why) {
            case scripts::Ended::Why::Stopped: return FailOn(scripts::kCanceled);
            case scripts::Ended::Why::TimedOut: return FailOn(scripts::kTimeout, base::Because("too_slow"));
            case scripts::Ended::Why::Excess: return FailOn(ended.excess);
            case scripts::Ended::Why::Exited: break;
        }
        if (!ended.Succeeded()) return FailOn(ended.errors.empty() ? ended.Failure() : ended.errors);
        // A clean exit isn't enough: the program must also answer "ok". Any other output is taken
        // as its error message.
        if (ended.output != "ok") return FailOn(ended.output.empty() ? "the program said nothing" : ended.output);
        if (!chart) return FailOn("the program made no file");
        // The path for scripts is built from the name that SaveFile returns, not from the one
        // asked for.
        const std::string file = files_.SaveFile(Execution(), program.file, *chart);
        return Done(
            json::ToValue(JsonToEChartsOutput{file, format_, Share(*chart), runner_.PathOf(program.project, file)}));
    }

private:
    // The workflow's latest chart.
    std::string Share(std::string_view chart) const {
        if (!server_.IsCluster()) return {};
        // The key holds the workflow, not the run, so a later run of the same workflow replaces
        // the chart under it.
        std::string key = fmt::format("json_to_echarts#{}", Execution().Record().workflowId);
        try {
            // The chart is saved already, so an unavailable cache costs a warning and leaves the
            // key empty, but doesn't fail the node.
            cache_.SetCacheValue(key, base::Base64(chart), std::chrono::seconds(kSharedFor).count());
        } catch (const state::Unavailable& error) {
            Warn(fmt::format("the chart isn't shared: {}", error.what()));
            return {};
        }
        return key;
    }

    // A given reason is kept. Without one, the message decides: for the format "png", a message
    // that contains "png" in double quotes blames the setting "format", and any other blames
    // "json". The output still names the format, with its other members empty.
    engine::Outcome FailOn(std::string_view message, base::Reason reason = {}) const {
        Error(fmt::format("return Output error:{}", message));
        if (reason.empty()) {
            // The program names a format that it can't write.
            const bool is_format = message.find(fmt::format("\"{}\"", format_)) != message.npos;
            reason = base::Because("other").At(is_format ? "format" : "json").Quoting(message);
        }
        return Fail(std::string(message), std::move(reason), json::ToValue(JsonToEChartsOutput{.fileFormat = format_}));
    }

    // These references are kept for as long as the node lives, so what they refer to must outlive
    // it.
    const config::CmdFlag& server_;
    state::Cache& cache_;
    scripts::Runner& runner_;
    const workspace::RunFiles& files_;
    const std::string format_;
};

}  // namespace

void AddJsonToEcharts(engine::Factory& factory, const Services& services) {
    factory.Add<JsonToECharts>("json-to-echarts", services.settings, services.cache, services.scripts.runner,
                               services.workspace.runFiles);
}

}  // namespace nodes
