#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/crypto/crypto.h"
#include "base/embedded.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"
#include "workspace/bundle.h"
#include "workspace/files/run_files.h"

std::span<const base::EmbeddedFile> ChartProgram();
std::span<const base::EmbeddedFile> ChartLibrary();

namespace nodes {
namespace {

struct JsonToEChartsOutput {
    std::string filePath;
    std::string fileFormat;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(JsonToEChartsOutput, (), (filePath, fileFormat))

// Draws a chart into a file, which later nodes of the run can send.
class JsonToECharts final : public engine::BaseApp {
public:
    JsonToECharts(const engine::NodeSetup& setup, scripts::Runner& runner, const workspace::RunFiles& files)
        : BaseApp(setup), runner_(runner), files_(files), format_(Settings().Trimmed("format")) {
        // It becomes a part of the file's name.
        if (!std::ranges::all_of(format_, [](unsigned char c) { return c < 0x80 && std::isalnum(c); }))
            Refuse("format may only have letters and digits",
                   base::Because("file_name").At("format").With("value", format_));
    }

    engine::Outcome Run() override {
        if (ChartLibrary().empty()) return FailOn("this server was built without the library for charts");
        const scripts::FileProgram program{.name = "json_to_echarts.py",
                                           .code = ChartProgram().front().bytes,
                                           .resources = {{"ECHARTS", ChartLibrary().front().bytes}},
                                           .text = Settings().Text("json"),
                                           .file = fmt::format("{}.{}", base::UUID(), format_),
                                           .project = Execution().Record().project};
        Info(fmt::format("'python3 {} {}'", program.name, program.file));
        const auto [ended, chart] = runner_.MakeFile(program, StopToken());
        switch (ended.why) {
            case scripts::Ended::Why::Stopped: return FailOn(scripts::kCanceled);
            case scripts::Ended::Why::TimedOut: return FailOn(scripts::kTimeout, base::Because("too_slow"));
            case scripts::Ended::Why::Excess: return FailOn(ended.excess);
            case scripts::Ended::Why::Exited: break;
        }
        if (!ended.Succeeded()) return FailOn(ended.errors.empty() ? ended.Failure() : ended.errors);
        if (ended.output != "ok") return FailOn(ended.output.empty() ? "the program said nothing" : ended.output);
        if (!chart) return FailOn("the program made no file");
        return Done(json::ToValue(JsonToEChartsOutput{files_.SaveFile(Execution(), program.file, *chart), format_}));
    }

private:
    engine::Outcome FailOn(std::string_view message, base::Reason reason = {}) const {
        Error(fmt::format("return Output error:{}", message));
        if (reason.empty()) {
            // The program names a format that it can't write.
            const bool is_format = message.find(fmt::format("\"{}\"", format_)) != message.npos;
            reason = base::Because("other").At(is_format ? "format" : "json").Quoting(message);
        }
        return Fail(std::string(message), std::move(reason), json::ToValue(JsonToEChartsOutput{.fileFormat = format_}));
    }

    scripts::Runner& runner_;
    const workspace::RunFiles& files_;
    const std::string format_;
};

}  // namespace

void AddJsonToEcharts(engine::Factory& factory, const Services& services) {
    factory.Add<JsonToECharts>("json-to-echarts", services.scripts.runner, services.workspace.runFiles);
}

}  // namespace nodes
