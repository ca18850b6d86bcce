#include "nodes/code/code_failure.h"

#include <re2/re2.h>

#include <string>

#include "base/text/values.h"

namespace nodes {
namespace {

// A script runs from a file with a long name that nobody chose, and the interpreter's own frames help nobody.
std::string Tidied(std::string_view words) {
    static const re2::RE2 kScriptFile(R"((?:/[^\s"'/]+)*/\d+#[^\s"'/:()]+(\.\w+))");
    // For a panic, interpreted Go names where each function begins.
    static const re2::RE2 kNoise(R"(^condition:\d+: |\n\s+at .*node:internal.*|\nNode\.js v.*|\nexit status \d+$|)"
                                 R"((?m:^.*\.go:\d+:\d+: panic\n)|)"
                                 R"((?s:\ngoroutine \d+ \[running\]:\nruntime/debug\.Stack.*))");
    std::string text(base::Trim(words));
    re2::RE2::GlobalReplace(&text, kScriptFile, R"(script\1)");
    re2::RE2::GlobalReplace(&text, kNoise, "");
    return std::string(base::Trim(text));
}

constexpr const char* kLineOfBuiltIn = R"( \(line (\d+)\)$)";

// Python names the place of the mistake last, the others first. "" when none is named.
std::string LineIn(const std::string& words) {
    static const re2::RE2 kPython(R"((?s).*"script\.py", line (\d+))");
    static const re2::RE2 kBuiltIn(kLineOfBuiltIn);
    static const re2::RE2 kOthers(R"(\bscript(?:\.\w+)?(?:: ?| on line |: line )(\d+))");
    std::string line;
    for (const re2::RE2* place : {&kPython, &kBuiltIn, &kOthers})
        if (re2::RE2::PartialMatch(words, *place, &line)) break;
    return line;
}

// The package that code in Go wants and doesn't find, in the words of the compiler or of the interpreter; "" for
// others.
std::string MissingGoPackage(const std::string& words) {
    static const re2::RE2 kMissing(
        R"(no required module provides package ([^\s:;]+)|package (\S+) is not in (?:GOROOT|std)|)"
        R"~(import "([^"]+)" error: )~");
    std::string names[3];
    re2::RE2::PartialMatch(words, kMissing, &names[0], &names[1], &names[2]);
    return names[0] + names[1] + names[2];
}

// The package that code in Python or for Node.js wants and doesn't find; "" for others. One with a path is a file.
std::string MissingPackage(const std::string& words) {
    static const re2::RE2 kMissing(R"((?:No module named|Cannot find (?:module|package)) '([^'./][^']*)')");
    std::string name;
    re2::RE2::PartialMatch(words, kMissing, &name);
    return name;
}

}  // namespace

base::Reason CodeFailure(std::string_view words, std::string_view setting, bool has_lines) {
    const std::string detail = Tidied(words);
    if (const std::string package = MissingGoPackage(detail); !package.empty())
        return base::Because("go_package").At(setting).With("name", package).Quoting(detail);
    if (const std::string package = MissingPackage(detail); !package.empty())
        return base::Because("no_package").At(setting).With("name", package).Quoting(detail);
    const std::string line = has_lines ? LineIn(detail) : "";
    return (line.empty() ? base::Because("code") : base::Because("code_line").With("line", line))
        .At(setting)
        .Quoting(detail);
}

std::string WithoutLine(std::string_view words) {
    static const re2::RE2 kLine(kLineOfBuiltIn);
    std::string text(words);
    re2::RE2::Replace(&text, kLine, "");
    return text;
}

}  // namespace nodes
