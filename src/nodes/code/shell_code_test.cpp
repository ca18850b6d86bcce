/*
 * Runs generated scripts in a real sh and compares what they print with the inserted values, so
 * the shell itself decides whether a value stayed data. Printed parses a template, lets ShellCode
 * put the values in, and returns what the process wrote. The tests give it values full of shell
 * syntax in many surroundings.
 */
#include "nodes/code/shell_code.h"

#include <gtest/gtest.h>

#include <chrono>

#include "base/error.h"
#include "base/text/values.h"
#include "engine/parameters/escaping_cases.h"
#include "scripts/processes/processes.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

// What a real shell makes of it.
std::string Printed(const std::string& code, const std::vector<std::string>& values) {
    scripts::Processes processes(1 << 30);
    const std::string script = ShellCode(workflows::ParseTemplate(code), values);
    const auto ended = processes.Run({.arguments = {"sh", "-c", script}}, std::chrono::steady_clock::now() + 10s, {});
    // Errors count as output, so a script that the shell complains about fails the comparison too.
    return ended.output + ended.errors;
}

TEST(ShellCode, ValuesNeverBecomeCode) {
    const std::string hostile = "a'; echo stolen; \"$(echo stolen)`echo stolen`\" #\n\\ $HOME";
    // Several scripts first hold what looks like an open quote or here-document and is none, such
    // as the apostrophe in a comment or the shift in 1<<2.
    for (const char* code : {
             "printf %s '{{x}}'",
             "printf %s \"{{x}}\"",
             "printf '%s' \"$(printf %s \"{{x}}\")\"",
             "# it's a comment\nprintf %s '{{x}}'",
             ": \\'; printf %s '{{x}}'",
             "printf %s \"$(printf %s \"it's \")\" >/dev/null; printf %s '{{x}}'",
             "y=$((1<<2)); case a in a) printf %s '{{x}}';; esac",
             "x={{x}}; printf %s \"$x\"",
             "printf %s {{x}}",
             "printf %s \"`printf %s {{x}}`\"",
             "# a << b\nprintf %s '{{x}}'",
             ": $(( (1 << 2) ))\nprintf %s '{{x}}'",
             ": <<'THE-END'\nit's\nTHE-END\nprintf %s {{x}}",
         })
        EXPECT_EQ(base::Trim(Printed(code, {hostile})), hostile) << code;
    EXPECT_EQ(Printed("cat <<END\nit's {{x}}\nEND\nprintf %s '{{y}}'", {hostile, "y'"}), "it's " + hostile + "\ny'");
    EXPECT_EQ(Printed("echo 'a {{x}} b {{y}}'", {"1", "2"}), "a 1 b 2\n");
    // printf repeats its format for each argument, so a value split at its spaces would print
    // several pairs of brackets.
    EXPECT_EQ(Printed("printf '<%s>' a/{{x}}", {"b --upload /*"}), "<a/b --upload /*>");
    EXPECT_EQ(Printed("printf %s \"${{x}} C:\\{{y}}\"", {"5", "a"}), "$5 C:\\a");
    EXPECT_EQ(Printed("echo $(( ({{x}} + 1) * 2 ))", {"20\n"}), "42\n");
    EXPECT_THROW(ShellCode(workflows::ParseTemplate("echo $(({{x}}))"), {"PATH=1"}), base::Error);
    // The quoted END keeps the shell from expanding variables in the here-document, so even an
    // empty value is refused.
    EXPECT_THROW(ShellCode(workflows::ParseTemplate("cat <<'END'\n{{x}}\nEND\n"), {""}), base::Error);
}

TEST(ShellCode, ProgramsSeeJsonThatStaysJson) {
    for (const auto& [text, value, result, is_refused] : engine::EscapingCases("shell"))
        EXPECT_EQ(Printed(text, std::vector<std::string>(3, value)), result) << text;
}

}  // namespace
}  // namespace nodes
