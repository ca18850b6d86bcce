/*
 * Runs the code of a custom node and gathers its value, log and error in one CustomResult.
 * RunCustom chooses the way by language: those in kPrograms run as a separate process, and the
 * rest goes to the JavaScript interpreter. For a process the code and a bootstrap become one
 * script file, which reads its parameters from a second file and writes its result to a third.
 * LogOf and OutputOf then turn the streams and that file into the result. The other Runner methods
 * here find the program of a language and ask for its version, without running anyone's code.
 */
#include "scripts/custom_code.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <charconv>

#include "base/error.h"
#include "base/json/json_structure.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "scripts/hidden_params.h"
#include "scripts/processes/program_copy.h"
#include "scripts/runner.h"
#include "scripts/scratch.h"

namespace scripts {
namespace {

using Why = Ended::Why;
using Clock = std::chrono::steady_clock;

constexpr auto kVersionLimit = std::chrono::seconds(5);
// Both ways of running report a timeout with this same text.
constexpr const char* kTimedOut = "custom app execution timeout";

// How a program runs the code: what follows it calls main_handler. The names there begin with "_wf_", so that they meet
// none of the code's.
struct Program {
    std::string_view lang;
    const char* command;
    const char* extension;
    const char* package;
    // It goes behind the code, so that the line numbers in errors are those the author sees. It
    // begins with a line break, as the code's last line may lack one.
    std::string_view bootstrap;
};

// Both bootstraps take the parameters' file as the first argument after the script and the output
// file as the second. They report failures as "[ERROR] ..." with exit status 1, and EntryOf turns
// that mark into a level. In Node.js "beforeExit" comes when no work is left, so a promise still
// pending then will never settle. The line of an error is the number behind the script's file name
// in the stack; "%23" stands for "#" where the stack shows a URL.
constexpr Program kPrograms[] = {
    {"python", "python3", ".py", "python3", R"(

# ===== AUTO-GENERATED BOOTSTRAP =====
import io as _wf_io
import json as _wf_json
import sys as _wf_sys

with _wf_io.open(_wf_sys.argv[1], encoding="utf-8") as _wf_file:
    _wf_params = _wf_json.load(_wf_file)
if "main_handler" not in globals():
    _wf_sys.stderr.write("[ERROR] main_handler function is not defined\n")
    _wf_sys.exit(1)
def _wf_finite(value):
    if isinstance(value, float):
        return value if abs(value) < float("inf") else None
    if isinstance(value, dict):
        return {_wf_finite(key): _wf_finite(member) for key, member in value.items()}
    return [_wf_finite(element) for element in value] if isinstance(value, (list, tuple)) else value
def _wf_text(result):
    try:
        return _wf_json.dumps(result, ensure_ascii=False, default=str, allow_nan=False)
    except ValueError as error:
        # JSON has neither NaN nor infinity.
        if "Out of range" not in str(error):
            raise
        return _wf_json.dumps(_wf_finite(result), ensure_ascii=False, default=str)
_wf_result = _wf_text(main_handler(_wf_params))
with _wf_io.open(_wf_sys.argv[2], "w", encoding="utf-8", errors="replace") as _wf_file:
    _wf_file.write(_wf_result)
)"},
    {"javascript", "node", ".js", "nodejs", R"(

// ===== AUTO-GENERATED BOOTSTRAP =====
;(function () {
  // Code with "import" is a module, which has no "require".
  const _wf_fs = process.getBuiltinModule?.("fs") ?? require("fs");
  const _wf_params = JSON.parse(_wf_fs.readFileSync(process.argv[2], "utf8"));
  const _wf_fail = (text) => {
    process.stderr.write(`[ERROR] ${text}\n`);
    process.exit(1);
  };
  if (typeof main_handler !== "function") _wf_fail("main_handler function is not defined");
  const _wf_unsettled = () => _wf_fail("main_handler returned a promise that nothing settles");
  process.once("beforeExit", _wf_unsettled);
  Promise.resolve(main_handler(_wf_params))
    .then((_wf_result) => {
      process.off("beforeExit", _wf_unsettled);
      _wf_fs.writeFileSync(process.argv[3], JSON.stringify(_wf_result) ?? "null");
    })
    .catch((_wf_error) => {
      const _wf_file = process.argv[1].split("/").pop();
      const _wf_place = String(_wf_error?.stack).replaceAll("%23", "#").split(`${_wf_file}:`)[1];
      _wf_fail((_wf_error?.message || _wf_error) + (_wf_place ? ` (line ${parseInt(_wf_place)})` : ""));
    });
})();
)"},
};

// The programs of the languages that people may ask for, and how each tells its version.
struct KnownProgram {
    std::string_view lang;
    const char* program;  // "": the embedded interpreter
    const char* argument;
};

// RunCustom doesn't look here but in kPrograms, so a language that is found here may still run as
// JavaScript there.
constexpr KnownProgram kKnownPrograms[] = {
    {"js_vm", "", ""},
    {"javascript", "node", "--version"},
    {"python", "python3", "--version"},
    {"python3", "python3", "--version"},
    {"php", "php", "-v"},
    {"shell", "bash", "--version"},
    {"lua", "lua", "-v"},
    {"go", "go", "version"},
};

const KnownProgram* FindKnown(std::string_view lang) {
    const auto* const found = std::ranges::find(kKnownPrograms, lang, &KnownProgram::lang);
    return found == std::end(kKnownPrograms) ? nullptr : found;
}

// Null sends the code to the interpreter. The comparison is exact: "Python" finds nothing.
const Program* FindProgramOf(std::string_view lang) {
    const auto* const found = std::ranges::find(kPrograms, lang, &Program::lang);
    return found == std::end(kPrograms) ? nullptr : found;
}

// A mark counts only at the start of the line and is cut off: "[WARN] a" gives warn and "a",
// "[ERROR]b" gives error and "b". A line without one stays whole, at level "log".
CustomAppLogEntry EntryOf(std::string_view line) {
    static constexpr std::pair<std::string_view, std::string_view> kLevels[] = {
        {"[ERROR]", "error"}, {"[WARN]", "warn"}, {"[INFO]", "info"}};
    for (const auto& [mark, level] : kLevels)
        if (line.starts_with(mark)) return {std::string(level), std::string(base::Trim(line.substr(mark.size())))};
    return {"log", std::string(line)};
}

// The output is a single entry with its line breaks, while the errors make one entry per line that
// isn't blank. The output comes first, whichever was written earlier.
std::vector<CustomAppLogEntry> LogOf(const Ended& ended) {
    std::vector<CustomAppLogEntry> logs;
    if (!ended.output.empty()) logs.push_back({"log", base::ToUtf8(ended.output)});
    const std::string errors = base::ToUtf8(ended.errors);
    for (std::string_view rest = errors; !rest.empty();) {
        // Without a line break find returns npos, and the minimum makes the rest the last line.
        const std::size_t end = std::min(rest.find('\n'), rest.size());
        if (const auto line = base::Trim(rest.substr(0, end)); !line.empty()) logs.push_back(EntryOf(line));
        // Steps over the line break too, but not past the end: for a last line "a", end is 1 and
        // the step min(2, 1) = 1.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return logs;
}

// An object, a list or null as such, and a text without its quotes. Whatever else JSON can say stays as it is written.
json::Value OutputOf(const std::string& text) {
    if (auto structure = json::ParseStructure(text)) return *std::move(structure);
    if (text.starts_with('"') || text == "null") return json::Parse(text);
    // A number or a truth value ends here, so a script that returns 42 gives the text "42".
    return json::Value(text);
}

}  // namespace

// Only looks for the program and starts nothing, so the version stays empty. A language that isn't
// in the table is taken for the name of a program.
Interpreter Runner::FindInterpreter(const std::string& lang) const {
    const KnownProgram* const known = FindKnown(lang);
    const std::string program = known ? known->program : lang;
    if (program.empty()) return {.lang = lang, .available = true, .path = "built-in"};
    // A name with a slash is a path, and it is reported as unavailable without a search.
    const auto path = program.find('/') == program.npos ? FindProgram(program) : std::nullopt;
    return {.lang = lang, .available = path.has_value(), .path = path.value_or("")};
}

// Joins both streams, as some programs tell their version on the error stream, and keeps the first
// line. A program that fails or exceeds kVersionLimit gives "".
std::string Runner::VersionOf(const std::string& program, const std::string& argument) {
    const Ended ended = processes_.Run(SharedCommand({program, argument}), Clock::now() + kVersionLimit, {});
    const std::string text = base::ToUtf8(ended.output + ended.errors);
    const std::string_view answer = base::Trim(text);
    return ended.Succeeded() ? std::string(base::Trim(answer.substr(0, answer.find('\n')))) : "";
}

// Unlike FindInterpreter this starts the program, so it can block for as long as kVersionLimit.
Interpreter Runner::CheckInterpreter(const std::string& lang) {
    Interpreter found = FindInterpreter(lang);
    const KnownProgram* const known = FindKnown(lang);
    // Without an entry in the table nobody knows which argument asks for the version, so the
    // program isn't started.
    if (!found.available || !known) return found;
    if (!*known->program) {
        found.version = "built-in JavaScriptCore";
        return found;
    }
    found.version = VersionOf(found.path, known->argument);
    return found;
}

// Numbers are cut to whole seconds, 2.9 to 2. A text must be a whole number from its first
// character to its last. Zero, negative values, other types and texts that don't fit give the
// default.
std::chrono::seconds CustomLimit(const json::Object& parameters) {
    constexpr std::int64_t kDefault = 60;
    // About 68 years. RunCustom adds the limit to the present time, and a 64-bit count of
    // nanoseconds would overflow beyond some 292 years.
    constexpr std::int64_t kMax = std::int64_t(1) << 31;
    const json::Value* const value = parameters.if_contains("timeout");
    std::int64_t seconds = 0;
    if (value && value->is_string()) {
        const std::string_view text = value->get_string();
        const auto read = std::from_chars(text.data(), text.data() + text.size(), seconds);
        // from_chars is content with a beginning: of "1.5" it reads 1 and stops at the point. A
        // text too long for 64 bits sets ec. Both end up at the default.
        if (read.ec != std::errc() || read.ptr != text.data() + text.size()) seconds = 0;
    } else if (value && value->is_number()) {
        // The comparison with kMax precedes the cast, since casting a double that the integer
        // can't hold is undefined.
        const auto number = value->to_number<double>();
        // Less than a second leaves no time at all.
        if (number > 0) return std::chrono::seconds(number < kMax ? static_cast<std::int64_t>(number) : kMax);
    }
    return std::chrono::seconds(seconds >= 1 ? std::min(seconds, kMax) : kDefault);
}

CustomResult Runner::RunCustom(const CustomCode& code, const std::stop_token& stop) {
    // Taken before all else, so that writing the files counts towards the limit, too.
    const auto deadline = Clock::now() + code.limit;
    const Program* const program = FindProgramOf(code.lang);
    if (!program) {
        Evaluated evaluated =
            interpreters_.Run(SharedCommand(CopyOfProgram(Role::JavaScript)),
                              {.code = code.code, .parameters = code.parameters, .isCustom = true}, deadline, stop);
        // There is no value unless the interpreter has exited by itself, but the log up to then is
        // kept.
        if (evaluated.why != Why::Exited)
            return {
                .logs = std::move(evaluated.returned.logs), .error = kTimedOut, .reason = base::Because("too_slow")};
        return {.output = std::move(evaluated.returned.value),
                .logs = std::move(evaluated.returned.logs),
                .error = ErrorText(evaluated.returned.error)};
    }
    // Stands behind the interpreter's branch, so such a host refuses programs and still runs the
    // built-in JavaScript.
    if (flag_.isCloudQuenriftHost) return {.error = "Not support"};
    if (!FindProgram(program->command))
        return {.error = fmt::format("{} interpreter not found in PATH, {} mode unavailable: install the Debian "
                                     "package {}",
                                     program->command, program->lang, program->package),
                .reason =
                    base::Because("not_installed").With("program", program->command).With("package", program->package)};

    Command command = code.author == code.project
                          ? CommandFor(code.project, {program->command})
                          : CommandForForeignCode(code.project, code.author, {program->command});
    // The files lie in a folder that belongs to the command, and the command's user is passed
    // along because the script runs as that user. The object has to live until the output is read
    // below.
    Scratch scratch(command.ownFolders.back(), code.name, command.user);
    // The file starts with "{}", which is the output of a script that exits before the bootstrap
    // writes. It is read through `result`, opened here, and not by its name, so a script that puts
    // a link in its place can't redirect the reading.
    const auto [output, result] = scratch.AddOpenFile(".json", "{}");
    const std::string script = scratch.AddFile(program->extension, code.code + std::string(program->bootstrap));
    if (program->lang == "python") AddPythonScript(command, script, {}, scratch);
    else command.arguments.push_back(script);
    UseNodeModules(command);
    // The order matters: the bootstraps expect the script, then the parameters, then the output.
    command.arguments.push_back(scratch.AddFile(".json", json::Text(code.parameters)));
    command.arguments.push_back(output);

    Ended ended = processes_.Run(command, deadline, stop);
    // Nobody chose the file's name.
    boost::replace_all(ended.errors, script, std::string("script") + program->extension);
    // LogOf copies the errors, so the script's name has to be replaced before this.
    CustomResult custom{.logs = LogOf(ended)};
    if (ended.why == Why::TimedOut) {
        custom.error = kTimedOut;
        custom.reason = base::Because("too_slow");
    } else if (ended.why == Why::Stopped) {
        custom.error = "custom app execution canceled";
    } else if (ended.why == Why::Excess) {
        custom.error = ended.excess;
    } else if (!ended.Succeeded()) {
        custom.error = ErrorText(fmt::format("{}: {}", ended.Failure(), ended.errors));
        // Node.js takes it since 20.19.
        if (ended.errors.find("Cannot use import statement") != std::string::npos)
            custom.error += "\nIn place of import x from \"y\", write const x = require(\"y\").";
    } else {
        // Asks for one byte more than allowed, which tells an output of exactly the limit from a
        // longer one.
        const auto text = result.ReadAt(0, Processes::kMaxOutput + 1);
        if (!text) custom.error = "read output file failed";
        else if (text->size() > Processes::kMaxOutput)
            custom.error = fmt::format("the script has returned more than {} MiB", Processes::kMaxOutput >> 20);
        else custom.output = OutputOf(base::ToUtf8(*text));
    }
    return custom;
}

}  // namespace scripts
