/*
 * Runs custom code through a real Runner, on a test database and a temporary folder, and compares
 * what comes back. The fixture's Run puts output or error and log into one string, so that a case
 * is just code and the expected text. The tests cover the built-in JavaScript, the addresses it
 * refuses, the languages that run as programs, and the separation between projects. The last test
 * needs no Runner and checks CustomLimit alone.
 */
#include "scripts/custom_code.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files/paths.h"
#include "scripts/runner.h"
#include "scripts/schema.h"
#include "storage/test_database.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;

class CustomCodeTest : public testing::Test {
protected:
    // The members are built before this body, so the database is open by now. The tables must
    // exist before a test runs code.
    CustomCodeTest() { databases_.Main().Prepare(Tables()); }

    // The output, or the error, and behind it the log.
    std::string Run(std::string lang, std::string code, std::chrono::seconds limit = 20s) {
        // The parameters are the same for each case, hence "Ada" and the sum 1 + 2 = 3 in the
        // expectations. The empty stop token means that only the limit can end a run.
        const CustomResult result = runner_.RunCustom({.lang = std::move(lang),
                                                       .code = std::move(code),
                                                       .parameters = {{"name", "Ada"}, {"list", {1, 2}}},
                                                       .limit = limit},
                                                      {});
        // An error takes the place of the output. A result 1 with one line logged reads "1 | log
        // text".
        std::string text = result.error.empty() ? json::Text(result.output) : "error: " + result.error;
        for (const auto& [level, message] : result.logs) text += " | " + level + " " + message;
        return text;
    }

    // The order of the members matters: the databases open inside home_, and runner_ is built from
    // all three before it. They are destroyed in reverse, so runner_ goes first.
    storage::TestDatabase home_;
    storage::Databases databases_{home_.Open()};
    // Tests change it after runner_ has been built, and the next run must heed the change.
    config::CmdFlag flag_;
    Runner runner_{databases_, flag_, home_.Folder()};
};

TEST_F(CustomCodeTest, RunsJavaScriptWithItsHelpers) {
    // Some cases settle what wins: a value returned by main_handler replaces the exports, a
    // returned null leaves them, and without either the output is null. The last two belong
    // together and in this order: the first declares `seen`, which is still undefined where it is
    // read, and the second shows that nothing of it is left for the next run.
    const std::pair<const char*, const char*> cases[] = {
        {"function main_handler(p) { return { hello: p.name, sum: p.list[0] + p.list[1] } }",
         R"({"hello":"Ada","sum":3})"},
        {"const main_handler = async (p) => p === params", "true"},
        {"function main_handler() { return 0 }", "0"},
        {"exports('a', 1); exports('b', { c: [] })", R"({"a":1,"b":{"c":[]}})"},
        {"exports('a', 1); function main_handler() { return { only: 'this' } }", R"({"only":"this"})"},
        {"exports('a', 1); function main_handler() { return null }", R"({"a":1})"},
        {"let nothing = 1", "null"},
        {"function main_handler() { console.log('a', 1, {}); console.warn(); return 'x' }",
         R"("x" | log a 1 {} | warn )"},
        {"console.log({ a: [1] }, new Error('told'), null, console)", R"(null | log {"a":[1]} Error: told null {})"},
        {"console.error('before');\nfunction main_handler() {\n  throw new Error('told') }",
         "error: Error: told (line 3) | error before"},
        {"let a = 1;\nlet = ;", "error: SyntaxError: Unexpected token ';' (line 2)"},
        {"function main_handler() { return new Promise(() => {}) }",
         "error: main_handler returned a promise that nothing settles"},
        {"exports('md5', crypto.md5('a')); exports('hmac', crypto.hmacSha256('a', 'k').slice(0, 8));"
         "exports('sha', crypto.sha256('a').slice(0, 8)); exports('text', base64.decode(base64.encode('ä')))",
         R"({"md5":"0cc175b9c0f1b6a831c399e269772661","hmac":"78da9151","sha":"ca978112","text":"ä"})"},
        {"try { base64.decode('abc') } catch { exports('refused', true) }", R"({"refused":true})"},
        {"import fs from 'fs'",
         "error: SyntaxError: Unexpected identifier 'fs'. import call expects one or two arguments. Only Node.js has "
         "modules, not the built-in JavaScript. (line 1)"},
        {"typeof require + typeof setTimeout; exports('left', typeof seen); var seen = 1", R"({"left":"undefined"})"},
        {"exports('left', typeof seen)", R"({"left":"undefined"})"},
    };
    for (const auto& [code, expected] : cases) EXPECT_EQ(Run("js_vm", code), expected) << code;
    // Whatever is no program runs there, too.
    EXPECT_EQ(Run("Python", "exports('a', 1)"), R"({"a":1})");
    // A negative sleep returns at once, so it is the endless loop that the limit of one second has
    // to break.
    EXPECT_EQ(Run("js_vm", "sleep(-5); for (;;) {}", 1s), "error: custom app execution timeout");
    // What was logged before the timeout must survive it. Half a surrogate pair has no UTF-8 form,
    // so U+FFFD, the bytes EF BF BD, stands in its place.
    EXPECT_EQ(Run("js_vm", "console.log('begun'); console.error('\\ud800 stuck'); sleep(60000)", 1s),
              "error: custom app execution timeout | log begun | error \xEF\xBF\xBD stuck");
    // Each turn prints a million characters, so the limit on printing ends the loop long before
    // the 20 seconds do. Only the beginning is compared, as the amount follows it.
    EXPECT_TRUE(Run("js_vm", "const line = 'x'.repeat(1e6); for (;;) console.log(line)")
                    .starts_with("error: the script has printed more than"));
}

TEST_F(CustomCodeTest, ReachesNoInnerAddress) {
    for (const char* url : {"http://localhost:81", "http://127.1/", "http://[::1]:5000", "http://10.1.2.3",
                            "http://9.0.0.1", "http://[::ffff:192.168.0.1]/", "http://0.0.0.0", "http://[::]/",
                            "http://[fd00::1]/", "ftp://example.com", "example.com", "http://"})
        EXPECT_EQ(Run("js_vm",
                      std::string("try { http.get('") + url + "') } catch (error) { exports('why', error.message) }"),
                  R"({"why":"access to internal network is denied"})")
            << url;
}

TEST_F(CustomCodeTest, RunsPrograms) {
    // A number returned by a program arrives as text, "42", whereas the built-in JavaScript keeps
    // 0 a number. Printed output keeps its line break, "hello\n", while lines of the error stream
    // are trimmed and blank ones dropped. A failure shows the error stream twice: whole behind the
    // exit status, and line by line in the log.
    const struct {
        const char* lang;
        const char* code;
        const char* expected;
    } cases[] = {
        {"python", "def main_handler(p):\n  print('hello')\n  return {'hello': p['name']}",
         "{\"hello\":\"Ada\"} | log hello\n"},
        {"python", "def main_handler(p): return 42", R"("42")"},
        {"python", "def main_handler(p): return {'a': [float('nan'), 1.5], 'b': (float('-inf'), {'c': 'ä'})}",
         R"({"a":[null,1.5],"b":[null,{"c":"ä"}]})"},
        {"python", "def main_handler(p): return 'a\\nb'", R"("a\nb")"},
        {"python", "import sys\nsys.stderr.write('[WARN] a\\nplain\\n\\n[ERROR]b\\n')\ndef main_handler(p): return []",
         "[] | warn a | log plain | error b"},
        {"python", "x = 1",
         "error: exit status 1: [ERROR] main_handler function is not defined\n | error main_handler function is not "
         "defined"},
        {"python", "main_handler =",
         "error: exit status 1:   File \"script.py\", line 1\n    main_handler =\n               "
         "   ^\nSyntaxError: invalid syntax\n | log File \"script.py\", line 1 | log "
         "main_handler = | log ^ | log SyntaxError: invalid syntax"},
        // A link in place of the output leads nowhere.
        {"python", "import os, sys\nos.remove(sys.argv[2])\nos.symlink('/etc/hostname', sys.argv[2])\nos._exit(0)",
         "{}"},
        {"javascript", "async function main_handler(p) { console.log(1); return p.list }", "[1,2] | log 1\n"},
        {"javascript", "function main_handler() {}", "null"},
        {"javascript", "async function main_handler() { throw new Error('told') }",
         "error: exit status 1: [ERROR] told (line 1)\n | error told (line 1)"},
        {"javascript", "import { sep } from 'path';\nexport const main_handler = async () => sep", R"("/")"},
        {"javascript", "import 'path';\n\nasync function main_handler() { null.x }",
         "error: exit status 1: [ERROR] Cannot read properties of null (reading 'x') (line 3)\n | error Cannot read "
         "properties of null (reading 'x') (line 3)"},
        {"javascript", "function main_handler() { return new Promise(() => {}) }",
         "error: exit status 1: [ERROR] main_handler returned a promise that nothing settles\n | error main_handler "
         "returned a promise that nothing settles"},
    };
    for (const auto& [lang, code, expected] : cases) {
        // A machine without the program skips its cases instead of failing them.
        if (!runner_.FindInterpreter(lang).available) continue;
        EXPECT_EQ(Run(lang, code), expected) << code;
    }
    // The sleep is at the top level of the script, so the time runs out before the bootstrap looks
    // for main_handler.
    EXPECT_EQ(Run("python", "import time\ntime.sleep(60)", 1s), "error: custom app execution timeout");
    // From here on programs are refused before anyone looks for them on the machine, and the
    // built-in JavaScript goes on working.
    flag_.isCloudQuenriftHost = true;
    EXPECT_EQ(Run("python", "def main_handler(p): return 1"), "error: Not support");
    EXPECT_EQ(Run("js_vm", "exports('a', 1)"), R"({"a":1})");
}

// Its author could change the code at any time, and the project that uses it wouldn't notice.
TEST_F(CustomCodeTest, GivesAnotherProjectsCodeNoFiles) {
    // Mode 0644 lets every user read the file, so the mode isn't what keeps the other project's
    // code away from it.
    base::Folder(home_.Folder() / "space/p").Write("secret", "told", 0644);
    // The script first creates a file in its working folder, which must succeed for either author:
    // otherwise it would raise an error and the output would be null. It returns "nothing" where
    // it can't see or read the secret, so that a refusal is an output as well.
    const auto run = [&](const char* author) {
        return json::Text(runner_
                              .RunCustom({.lang = "python",
                                          .code = "import os\ndef main_handler(p):\n"
                                                  "    open('own', 'w').close()\n    path = p['path']\n"
                                                  "    return open(path).read() if os.path.exists(path) and "
                                                  "os.access(path, os.R_OK) else 'nothing'",
                                          .parameters = {{"path", (home_.Folder() / "space/p/secret").string()}},
                                          .project = "p",
                                          .author = author},
                                         {})
                              .output);
    };
    for (const bool has_users : {false, true}) {
        // Only root can switch users, so elsewhere the second round repeats the first.
        flag_.enableScriptUser = has_users && ::geteuid() == 0;
        // Author and project are the same here, and the code may read the project's files. For "q"
        // they differ.
        EXPECT_EQ(run("p"), R"("told")");
        EXPECT_EQ(run("q"), R"("nothing")");
    }
}

TEST(CustomLimitTest, TakesWholeSeconds) {
    // 0.5 gives 0 and not the default, because it is above zero and then cut. The text "1.5" gives
    // 60, since a text has to be a whole number.
    const std::pair<json::Value, int> cases[] = {{30, 30},   {2.9, 2},    {0.5, 0},  {0, 60},  {-5, 60},     {true, 60},
                                                 {"45", 45}, {"1.5", 60}, {"0", 60}, {"", 60}, {nullptr, 60}};
    for (const auto& [value, seconds] : cases)
        EXPECT_EQ(CustomLimit({{"timeout", value}}).count(), seconds) << json::Text(value);
    // A missing parameter counts like null.
    EXPECT_EQ(CustomLimit({}).count(), 60);
}

}  // namespace
}  // namespace scripts
