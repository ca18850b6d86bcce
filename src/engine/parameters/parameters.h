#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/projects/env_vars.h"
#include "base/json/json.h"
#include "engine/parameters/filled_text.h"
#include "engine/parameters/path.h"
#include "runs/live/run.h"

namespace engine {

// What the expressions of one node instance may read. The run is locked while they do.
struct Scope {
    const runs::Run& run;
    const runs::Instance& instance;
    accounts::EnvVars& environment;
    // Puts the server's offset behind its local times, which nodes give without (workflows::NodeType::localTimes).
    bool withOffsets = false;
    std::string_view missing = {};  // what stands for a value that there isn't
};

// Reads what the expressions in the instance's parameters name. The function that this returns, to be called once,
// gives the parameters with every expression resolved, into fresh values: results are never scanned again. It takes
// long for large values, and needs no lock.
std::function<json::Object()> ParseAppParameters(const Scope& scope);
// The same for one of them; no function when it has no expressions.
std::function<json::Value()> ParseAppParameter(std::string_view key, const Scope& scope);

// One text with every expression resolved. `escaping`: as in workflows::NodeSetting.
std::string GetParsedParameters(const workflows::Template& text, const Scope& scope, std::string_view escaping = {});

// Settings that belong to no run, such as those of a trial: with the values of the project's variables, and nothing in
// place of all other expressions.
json::Object WithVariables(json::Object settings, const std::string& project, accounts::EnvVars& environment);

// For nodes that keep values apart from code: a setting as its author wrote it, null unless it is a text with
// expressions; and the values of a text's expressions, in their order and unescaped.
const workflows::Template* TemplateOf(const workflows::Definition::Node& node, std::string_view key);
std::vector<std::string> ValuesOf(const workflows::Template& text, const Scope& scope);
// The same for a node that can tell null, and a value that there isn't, from an empty text.
std::vector<Found> FoundValuesOf(const workflows::Template& text, const Scope& scope);
// Of a piece with this value: the name of the project's variable that it reads and that is missing or empty, else "".
std::string_view MissingVariable(const workflows::Template::Piece& piece, const Found& value);

// The texts of a setting with one line, or with a list of them, also where an expression gives the list. Empty ones are
// left out.
std::vector<FilledText> FilledTextsOf(std::string_view key, const Scope& scope);

// What may be logged of a text that can quote the node's settings, as a traceback does. A secret may appear there in
// any encoding, so the whole text is withheld if a setting reads one.
std::string_view ForLog(const workflows::Definition::Node& node, std::string_view text);

// Whether it shows the value of an environment variable, which may be a secret: such a text never goes into the log.
bool ReadsEnvironment(const workflows::Template& text);

// Whether this is true of one of the texts in a setting as its author wrote it, however deep in lists and objects.
bool HasText(const json::Value& setting, const std::function<bool(const workflows::Template&)>& is_wanted);

// Whether the node's settings or its stop condition read variables of the workflow.
bool ReadsVariables(const workflows::Definition::Node& node);

}  // namespace engine
