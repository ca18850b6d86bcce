/*
 * Answers the requests that keep a project's code snippets, and runs code on trial. Snippets are
 * looked up together with the caller's project, and Found turns an empty result into kNotExist.
 * What is read goes out with a version made from CodeOf, against which /snippet/edit lets
 * VersionedSave compare a later change. A trial goes from trials_ through TryOut to RunCode, and
 * an exception from the script becomes a part of the TrialResult instead of failing the request.
 * Saving and deleting both report to usage_.
 */
#include "api/workspace/snippets.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <ctime>
#include <map>

#include "accounts/projects/usage.h"
#include "api/frame/routes.h"
#include "api/frame/trials.h"
#include "api/workspace/workflow_desc.h"
#include "base/files/paths.h"
#include "base/text/values.h"
#include "engine/node.h"
#include "scripts/runner.h"
#include "workflows/workflows.h"
#include "workspace/snippets.h"

namespace api {

namespace {

using base::codes::kIllegalParams;
using base::codes::kInvalidParams;
using base::codes::kNotExist;
using base::codes::kPermissionDenied;
using scripts::Language;
using workspace::CodeSnippet;

struct Id {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(Id, (), (id))

struct Place {
    std::string filepath;
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(Place, (), (filepath, id))

struct NewCode {
    // 0 or less asks /snippet/edit for a new snippet. The struct is also the shape from which
    // versions are made, so a field added here counts towards them.
    std::int64_t id = 0;
    std::string filename;
    std::string language;
    std::string code;
};
BOOST_DESCRIBE_STRUCT(NewCode, (), (id, filename, language, code))

struct SnippetList {
    std::string filename;
    std::string language;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};
BOOST_DESCRIBE_STRUCT(SnippetList, (), (filename, language, limit, offset))

struct Ids {
    std::vector<std::int64_t> ids;
};
BOOST_DESCRIBE_STRUCT(Ids, (), (ids))

struct Trial {
    std::string language;
    std::string code;
    std::vector<std::string> params;
};
BOOST_DESCRIBE_STRUCT(Trial, (), (language, code, params))

struct Item {
    std::int64_t id = 0;
    std::string filename;
    std::string filepath;
    std::string language;
    std::string md5;
    std::string user;
    base::Time createAt;
    base::Time updateAt;

    static constexpr json::KeyName kJsonNames[] = {{"md5", "md_5"}};
};
BOOST_DESCRIBE_STRUCT(Item, (), (id, filename, filepath, language, md5, user, createAt, updateAt))

struct TrialResult {
    std::string output;
    std::string error;    // begins with the time
    std::string problem;  // the same without it
    std::string interpreter;
    json::Value value;  // the output with its structure, which the text loses
};
BOOST_DESCRIBE_STRUCT(TrialResult, (), (output, error, problem, interpreter, value))

constexpr std::chrono::seconds kTrialLimit{60};

// "2026-05-01 10:20:30.5 +0800 CST"
std::string Moment() {
    const base::Time now = base::Now();
    const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
    // localtime_r fills this local struct, whereas localtime would hand out a shared one that
    // another thread may overwrite.
    std::tm parts{};
    ::localtime_r(&seconds, &parts);
    char date[32];
    char zone[32];
    std::strftime(date, sizeof date, "%F %T", &parts);
    std::strftime(zone, sizeof zone, "%z %Z", &parts);
    // Takes the last three digits of the clock's count as thousandths of a second, padded with
    // zeros so that 50 reads ".050" and not ".50".
    std::string fraction = fmt::format(".{:03}", now.time_since_epoch().count() % 1000);
    // Cuts trailing zeros, and the point too if nothing else is left: ".500" becomes ".5" and
    // ".050" becomes ".05". For ".000" the search finds nothing and gives npos, which plus 1 is 0,
    // so the whole text is erased.
    fraction.erase(fraction.find_last_not_of("0.") + 1);
    return fmt::format("{}{} {}", date, fraction, zone);
}

// A value as people read it in a console: map[a:1 b:[2 3]].
std::string Printed(const json::Value& value) {
    if (value.is_null()) return "<nil>";
    // Printed without quotes, so the text "1" and the number 1 look the same here.
    if (value.is_string()) return std::string(value.get_string());
    if (const json::Array* list = value.if_array()) {
        std::vector<std::string> items;
        for (const json::Value& item : *list) items.push_back(Printed(item));
        return fmt::format("[{}]", fmt::join(items, " "));
    }
    const json::Object* object = value.if_object();
    // What is left are numbers and booleans, which look the same as in JSON.
    if (!object) return json::Text(value);
    // Sorted by key, so that the same object prints the same way whatever order its members came
    // in. The map holds views and pointers into `value`, which outlives it.
    std::map<std::string_view, const json::Value*> sorted;
    for (const auto& [key, member] : *object) sorted.emplace(key, &member);
    std::string text;
    // An empty `text` marks the first member, which gets no space before it. This works for an
    // empty key too, as its entry still adds a colon.
    for (const auto& [key, member] : sorted)
        text += fmt::format("{}{}:{}", text.empty() ? "" : " ", key, Printed(*member));
    return "map[" + text + "]";
}

NewCode CodeOf(const CodeSnippet& snippet) { return {snippet.id, snippet.filename, snippet.language, snippet.code}; }

CodeSnippet Found(std::optional<CodeSnippet> snippet) {
    if (!snippet) throw base::Error(kNotExist);
    return *std::move(snippet);
}

json::Value RunCode(scripts::Runner& runner, const std::string& project, const Trial& trial, Language language,
                    const std::stop_token& stop) {
    auto [value, may_hold_json] = runner.Run({.language = language,
                                              .code = trial.code,
                                              .params = trial.params,
                                              .limit = kTrialLimit,
                                              .project = project,
                                              .name = "debug"},
                                             stop);
    // The flag promises a text, and as_string throws for another kind of value. The std::move is
    // needed because a conditional expression isn't moved from by itself, and a large result would
    // be copied.
    return may_hold_json ? engine::StrToJsonObj(std::string(value.as_string())) : std::move(value);
}

TrialResult TryOut(scripts::Runner& runner, const std::string& project, const Trial& trial,
                   const std::stop_token& stop) {
    // The words that a request may use. An unknown one is reported in the result and not thrown.
    static const std::map<std::string_view, Language> languages = {{"python3", Language::Python},
                                                                   {"javascript", Language::JavaScript},
                                                                   {"php", Language::Php},
                                                                   {"shell", Language::Shell}};
    TrialResult result;
    const auto fail = [&](std::string_view problem) {
        result.error = fmt::format("[{}] {}", Moment(), problem);
        result.problem = problem;
    };
    const auto found = languages.find(trial.language);
    if (found == languages.end()) {
        fail("not support language, only support python3/php/javascript/bash");
        // Nothing was run, so the output stays empty and only the two forms of the problem are
        // filled in.
        return result;
    }
    Language language = found->second;
    if (language == Language::JavaScript) {
        // If the runner can't run JavaScript as such, the code goes to JavaScriptVm. The
        // interpreter is named for this language alone, so that the reader learns which of the two
        // was used.
        if (!runner.CanRun(language)) language = Language::JavaScriptVm;
        result.interpreter = language == Language::JavaScript ? "javascript" : "javascript_vm";
    }
    try {
        result.value = RunCode(runner, project, trial, language, stop);
    } catch (const std::exception& error) {
        fail(error.what());
        // Gives null for other kinds of exceptions. A script that failed may have printed
        // something before, and this is kept as the value so that it still appears in the output.
        const auto* const failure = dynamic_cast<const scripts::ScriptFailure*>(&error);
        if (failure && !failure->printed.empty()) result.value = failure->printed;
    }
    // Set after a failure as well. If the script left nothing, the value is null and the output
    // reads "<nil>" after the time.
    result.output = fmt::format("[{}] {}", Moment(), Printed(result.value));
    return result;
}

}  // namespace

void SnippetApi::Register(Routes& routes) {
    // Local to Register, so the handlers below copy it with [=]; a reference would dangle once
    // Register has returned.
    const auto view = [](const CodeSnippet& snippet) { return Ok(WithVersion(snippet, CodeOf(snippet))); };

    routes.Get("/snippet/get/:id", Right::Read, [=, this](const Caller& caller, const Id& request) {
        return view(Found(snippets_.GetSnippet(request.id, caller.project)));
    });

    routes.Post("/snippet/code", Right::Read, [=, this](const Caller& caller, const Place& request) {
        // Comes before both lookups, so it also holds for a request that names an id. The search
        // covers the whole path, and a name such as "a..b.py" is refused too.
        for (const std::string_view up : {"..", "%2e%2e"})
            if (request.filepath.find(up) != std::string::npos) throw base::Error(kPermissionDenied);
        // An id wins over a path. With neither, the answer is an empty snippet without a version,
        // and not an error.
        if (request.id > 0) return view(Found(snippets_.GetSnippet(request.id, caller.project)));
        if (request.filepath.empty()) return Ok(CodeSnippet());
        return view(Found(snippets_.GetSnippetByFilepath(caller.project, request.filepath)));
    });

    routes.Post("/snippet/edit", Right::Write,
                [this](const Caller& caller, NewCode request, const VersionedSave& save) {
                    // The name is first cut down to a segment and then tested, so the test sees
                    // exactly what will be stored. The request is taken by value because its
                    // filename and id are changed here.
                    request.filename = base::Segment(request.filename);
                    if (base::HasDangerousChars(request.filename)) throw base::Error(kIllegalParams);
                    json::Object answer = WithErrorMessage([&] {
                        // Binds by position, so the names must follow the order of the fields in
                        // NewCode. They refer to `request` itself and copy nothing.
                        const auto& [id, name, language, code] = request;
                        if (id <= 0) {
                            request.id = snippets_.AddSnippet(caller.project, caller.user, name, language, code);
                            json::Object made{{"id", request.id}};
                            // By now `request` carries the new id, so the version is made from the
                            // same fields that CodeOf gives on a later read.
                            return caller.IsAgent() ? WithVersion(made, request) : made;
                        }
                        // The reading callback looks in the caller's project, so an id from
                        // another one ends in kNotExist before anything is written.
                        return save.Replace(
                            fmt::format("snippet/{}", id), request,
                            [&] { return CodeOf(Found(snippets_.GetSnippet(id, caller.project))); },
                            [&] { snippets_.UpdateSnippet(id, name, language, code, caller.project); });
                    });
                    // The answer from Replace needs the id as well; for a new snippet this writes
                    // the same id again.
                    answer["id"] = request.id;
                    usage_.SnippetsChanged(caller.project);
                    return Ok(answer);
                });

    routes.Post("/snippet/list", Right::Read, [this](const Caller& caller, const SnippetList& request) {
        // Lets a client ask for "Python3.9" and get the snippets that are kept under "python3".
        const std::string language = request.language == "Python3.9" ? "python3" : request.language;
        const auto page = snippets_.GetCodeSnippets(caller.project, std::string(base::Trim(request.filename)), language,
                                                    request.limit, request.offset);
        std::vector<Item> items;
        for (const CodeSnippet& one : page.list)
            items.push_back(
                {one.id, one.filename, one.filepath, one.language, one.md5, one.user, one.createAt, one.updateAt});
        return List(page.total, items);
    });

    routes.Post("/snippet/delete", Right::Write, [this](const Caller& caller, const Ids& request) {
        snippets_.DeleteSnippet(caller.project, request.ids);
        usage_.SnippetsChanged(caller.project);
        return Ok();
    });

    routes.Post("/snippet/related_workflows", Right::Read, [this](const Caller& caller, const Id& request) {
        // Workflows are searched by the path of the snippet, not by its id, so the snippet has to
        // be loaded first. This also ends the request if it isn't in the caller's project.
        const CodeSnippet snippet = Found(snippets_.GetSnippet(request.id, caller.project));
        std::vector<WorkflowDesc> list;
        for (const auto& [id, name] : workflows_.GetWorkflowNameByIds(
                 uses_.GetWorkflowIdsWithReferenceOperationBySnippet(caller.project, snippet.filepath)))
            list.emplace_back(settings_, id, name);
        return Ok(json::Object{{"list", json::ToValue(list)}});
    });

    routes.Post("/snippet/debug", Right::Write, [this](const Caller& caller, const Trial& request, const Reply& reply) {
        // Refused before trials_ is involved, so with this setting no trial is started.
        if (settings_.isCloudQuenriftHost) throw base::Error(kInvalidParams, "Not support");
        trials_.Run(caller, reply,
                    [&runner = scripts_, project = caller.project, request](const std::stop_token& gone) {
                        return json::ToValue(TryOut(runner, project, request, gone));
                    });
    });
}

}  // namespace api
