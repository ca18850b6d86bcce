/*
 * Fills script templates and checks one of two outcomes: the script gives the text that the case
 * expects, or `FilledCode` throws. The fixture's tests run the filled script through `Printed`, so
 * they show what the language itself makes of the escapes, not how these are spelled. The refusals
 * need no interpreter: they call `Filled` directly and look for words of the error.
 */
#include "nodes/code/filled_code.h"

#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "engine/parameters/escaping_cases.h"
#include "scripts/test_interpreter.h"

namespace nodes {
namespace {

using accounts::FailureOf;
using scripts::Language;

// Tries to break out of every kind of quotes.
const std::string kHostile =
    "END;\nEND\n\\\",6*7)#'''\"\"\"{6*7}${6*7}{$argv[print(6*7)]} $argc */ ?><?php `]] ]=] \r\t\x01 größe\\";

// `FilledCode` takes the values by position and doesn't check their number. Copies beyond the last
// expression of the template are never read.
std::string Filled(Language language, const std::string& code, const std::string& value) {
    return FilledCode(language, workflows::ParseTemplate(code), std::vector<std::string>(30, value));
}

// What the real interpreters make of it.
class FilledCodeTest : public testing::Test {
protected:
    // The result has to be a string: the Lua and JavaScript cases return one from `main_handler`,
    // the others print it.
    std::string Printed(Language language, const std::string& code, const std::string& value) {
        return std::string(
            runner_.Run({.language = language, .code = Filled(language, code, value)}, {}).value.as_string());
    }

    // The order matters: `runner_` is built last, from the three members before it, and is
    // destroyed first.
    const storage::TestDatabase home_;
    storage::Databases databases_{home_.Open()};
    const config::CmdFlag flag_;
    scripts::Runner runner_{databases_, flag_, home_.Folder()};
};

// The Lua case puts the digit 1 right behind the value, which ends with a backslash. That is
// written as `\092`; with only two digits Lua would take the 1 into the escape.
TEST_F(FilledCodeTest, ValuesNeverBecomeCode) {
    struct {
        Language language;
        const char* code;
        std::string_view expected;  // with % for the value
    } const cases[] = {
        {Language::Python, R"code(# it's {{x}}
n = {'a': 1}
print('{{x}}', "{{x}}", '''it's
{{x}}''', f"{n['a']:#x}{{x}}", "C:\{{x}}", r'\'', '{{x}}', sep='|', end=''))code",
         "%|%|it's\n%|0x1%|C:\\%|\\'|%"},
        {Language::JavaScriptVm, R"code(/* it's {{x}} */ // it's {{x}}
const half = 4 / 2, quote = /'/.source;
const main_handler = () => ['{{x}}', "{{x}}", `${{x}}`, `${[{ a: `{{x}}` }][0].a}{{x}}`, half / 1 + '{{x}}'].join('|'))code",
         "%|%|$%|%%|2%"},
        {Language::Php, R"code(it's<?php # it's {{x}}
$a = ['k' => 1]; /* " {{x}} */
echo '{{x}}|', "{{x}}|", "${{x}}|", "{$a["k"]}{{x}}|", 'C:\{{x}}|', <<<END
  it's
  {{x}}
  END; // ?>|<?= "{{x}}";)code",
         "it's%|%|$%|1%|C:\\%|it's\n%|%"},
        {Language::Lua, R"code(--[==[ it's {{x}} ]==] -- it's {{x}}
function main_handler() return '{{x}}|' .. [[it's|]] .. "{{x}}1" end)code",
         "%|it's|%1"},
        {Language::GoVm, R"code(package main // it's {{x}}
import "fmt"
func main() { _ = '"'; fmt.Print(`"|` + "{{x}}") })code",
         "\"|%"},
    };
    for (const auto& [language, code, pattern] : cases) {
        std::string expected;
        // Each % becomes the whole value. Places in comments have none in the pattern, as a space
        // is written there instead.
        for (const char c : pattern) expected += c == '%' ? kHostile : std::string(1, c);
        EXPECT_EQ(Printed(language, code, kHostile), expected) << code;
    }
}

TEST_F(FilledCodeTest, JsonWithinQuotesStaysJson) {
    for (const auto& [text, value, result, is_refused] : engine::EscapingCases("python"))
        EXPECT_EQ(Printed(Language::Python, text, value), result) << text;
}

TEST_F(FilledCodeTest, TakesAsTheyAreThoseThatNeedNoQuotes) {
    // The value is trimmed and gets a space after the minus sign: `1- -41` is 42, while `1--41`
    // would begin a comment.
    EXPECT_EQ(Printed(Language::Lua, "function main_handler() return '' .. 1-{{x}} end", "-41\n"), "42");
    EXPECT_EQ(Printed(Language::JavaScriptVm, "const main_handler = () => {{x}}.join()", "[1, [2.5], true]"),
              "1,2.5,true");
    // The value holds `]]`, but only `]=]` ends these brackets.
    EXPECT_EQ(Printed(Language::Lua, "function main_handler() return [=[{{x}}]=] end", R"({"a":[["\n"]]})"),
              R"({"a":[["\n"]]})");
}

// Pasted values are judged together with their surroundings: in `[[{{x}}{{x}}]]` one value ends
// with `]` and the next begins with it, which makes `]]`. Likewise `$` before `{process.env}`
// makes `${`.
TEST(FilledCode, RefusesWhatWouldRun) {
    struct {
        Language language;
        const char* code;
        const char* value;
    } const cases[] = {
        {Language::Python, "print({{x}})", "exit()"},
        {Language::Python, "print({{x}})", "[exit()]"},
        {Language::Python, "print(f'{ {{x}} }')", "secret"},
        {Language::Python, "print(r'{{x}}')", "'+secret+'"},
        {Language::Python, "print(r'{{x}}', '{{x}}')", "a\\"},
        {Language::Python, "print(rf'{{x}}')", "{secret}"},
        {Language::JavaScript, "// it's\nconsole.log({{x}})", "process.env"},
        {Language::JavaScript, "console.log(`${ {{x}} }`)", "process.env"},
        {Language::JavaScript, "console.log(String.raw`${{x}}`)", "{process.env}"},
        {Language::Php, "Hello <{{x}}", "?php phpinfo();"},
        {Language::Php, "<?php echo `ls {{x}}`;", "a; id"},
        {Language::Php, "<?php echo <<<'END'\n{{x}}\nEND;", "END; phpinfo(); /*"},
        {Language::Lua, "a = [[{{x}}]]", "]] .. os.getenv('HOME') .. [["},
        {Language::Lua, "a = [[{{x}}{{x}}]]", "] os.remove('a') --[[ ]"},
        {Language::Go, "fmt.Print(`{{x}}`)", "`+secret+`"},
    };
    for (const auto& one : cases)
        EXPECT_NE(FailureOf([&] { Filled(one.language, one.code, one.value); }).find("could run as code"),
                  std::string::npos)
            << one.code;
}

}  // namespace
}  // namespace nodes
