#include "agents/skills/node_reference.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>

namespace agents {
namespace {

using workflows::NodeSetting;
using workflows::NodeType;

struct KindOfSetting {
    std::string_view kind;
    std::string_view value;    // what such a setting holds, as a table's cell
    std::string_view example;  // in JSON, for one that must not stay empty
};

constexpr KindOfSetting kKinds[] = {
    {"addresses", "IP addresses, separated by `;`", R"("127.0.0.1")"},
    {"agent", "the uid of an agent that belongs to the workflow's owner (`list_agents`)", R"("uid of the agent")"},
    {"agents", "a list of the uids of such agents", "[]"},
    {"arguments", "a JSON schema of an object, as a text", R"("{}")"},
    {"chat-buttons",
     "a list of buttons. One of `type` `site` opens the address in `value`; one of `appinst` leads to the node "
     "`receive-inline-keyboard-event` whose `instId` is its `value`",
     R"([{"name": "Open", "key": "", "type": "site", "value": "https://example.com"}])"},
    {"chart", "a JSON object, itself as a text, with the options that ECharts documents", R"("{}")"},
    {"choice", "one of the words", ""},
    {"choices", "a list of these words", ""},
    {"code", "source code", R"("")"},
    {"conditions", "a list of conditions: see `../flow.md`",
     R"([{"type": "Number", "value1": "{{start.output.0.Body.amount}}", "operation": "gt", "value2": "100"}])"},
    {"credential", "the id of a credential, or -1 for the project's default one", "-1"},
    {"data", "a text, often JSON", R"("hello")"},
    {"data-filters",
     R"(a list such as `[{"column": "age", "operator": "gte", "value": "18"}]`; all must hold. Operators: `equals`, )"
     "`not_equals`, `contains` (ignores case), `gt`, `gte`, `lt`, `lte`, `between` (with `value2`), `is_true`, "
     "`is_false`, `is_empty`, `is_not_empty`, `is_null`, `is_not_null`",
     "[]"},
    {"command-parameters",
     "a list of the flags that people may give behind the command. `short` is a flag's name, here `-n`, and `type` is "
     "`String`, `Integer`, `Float` or `Boolean`. Words without a flag aren't read: take them from `message.text`",
     R"([{"type": "Integer", "short": "n", "description": "How many", "default_value": "1"}])"},
    {"data-rows", "a list of objects whose members are columns, or one expression that gives such a list",
     R"([{"name": "Ada"}])"},
    {"data-rows-by-id", "the same with the member `id`, which says what row to change",
     R"([{"id": 1, "name": "Ada"}])"},
    {"data-table", "the uid of a data table (`list_data_tables`)", R"("uid of the table")"},
    {"form", "the uid of a form (`list_forms`)", R"("uid of the form")"},
    {"integer", "a whole number", "0"},
    {"knowledge", "the id of a knowledge base (`list_knowledge_bases`)", "1"},
    {"knowledges", "a list of the ids of knowledge bases (`list_knowledge_bases`)", "[]"},
    {"list", "a list of texts", R"(["one"])"},
    {"long-text", "a text", R"("hello")"},
    {"lua", "a condition in Lua, in which expressions stand for values; quotes around them aren't needed",
     R"("{{start.output.0.Body.amount}} > 100")"},
    {"mcp-tools",
     R"(a list with `["ID OF THE WORKFLOW", ID OF THE TOOL]` for each tool, the first as a text and the second as a )"
     "number",
     "[]"},
    {"nodes", "a list of the `instId` of nodes", "[]"},
    {"number", "a number", "1"},
    {"pairs", "a JSON object of texts, itself as a text", R"("{}")"},
    {"password", "a text", R"("secret")"},
    {"path", "a part of an address, without `/`", R"("orders")"},
    {"people", "a list of user names", R"(["quenrift"])"},
    {"records", "a JSON object or a list of them, itself as a text", R"("[{\"name\": \"Ada\"}]")"},
    {"rules",
     "a JSON object, itself as a text, with one rule for each column: "
     R"(`{"title": {"css": "h2 a", "value": "@href"}}`, or `xpath` in place of `css`. `value` is an attribute, or )"
     "`string(.)` for the text",
     R"("{\"link\": {\"css\": \"h2 a\", \"value\": \"@href\"}}")"},
    {"schedule", "a cron expression: minute, hour, day, month, day of the week", ""},
    {"skills", "a list of the folders of skills (`list_skills`)", "[]"},
    {"snippet", "the `filepath` of a snippet (`list_snippets`)", R"("")"},
    {"snippets", "a list of the `filepath` of snippets (`list_snippets`)", R"([])"},
    {"source", "source code without expressions", ""},
    {"sql", "an SQL statement", R"("select id, name from customers limit 100")"},
    {"switch", "`true` or `false`", ""},
    {"text", "a text", R"("hello")"},
    {"url", "an address", R"("https://example.com/orders")"},
    {"variable", "the name of a variable that the workflow declares", R"("count")"},
    {"workflow", "the id of a workflow (`list_workflows`)", "1"},
    {"workflows", "a list of the ids of workflows (`list_workflows`)", "[]"},
};

// Better than what fits any setting of that kind.
struct ExampleOfSetting {
    std::string_view type;  // "": any
    std::string_view setting;
    std::string_view example;
};

constexpr ExampleOfSetting kExamples[] = {
    {"", "command", R"("/order")"},
    {"data-table-delete", "row_ids", R"(["{{find.output.0.rows}}"])"},
    {"de-duplicate", "data", R"("{{start.output.0.Body.number}}")"},
    {"json-to-csv", "content", R"("[{\"name\": \"Ada\", \"amount\": 12.5}]")"},
    {"json-to-csv", "filename", R"("reports/orders")"},
    {"mcp-tool", "name", R"("opening_hours")"},
    {"mcp-tool", "desc", R"("Tells when the shop in a city is open.")"},
    {"throw-exception", "name", R"("CardExpired")"},
    {"throw-exception", "content", R"("The card has expired.")"},
    {"workflow-output", "workflow_output", R"("Hello {{start.output.0.Body.name}}!")"},
    {"write-file", "content", R"("{{start.output.0.Body.text}}")"},
    {"write-file", "filename", R"("reports/today.txt")"},
};

const KindOfSetting& Explain(const NodeSetting& setting) {
    const auto kind = std::ranges::find(kKinds, setting.kind, &KindOfSetting::kind);
    if (kind == std::end(kKinds)) throw std::logic_error("settings of the kind " + setting.kind + " aren't explained");
    return *kind;
}

std::string English(const std::map<std::string, std::string>& texts) {
    const auto text = texts.find("en");
    return text == texts.end() ? std::string() : text->second;
}

// A line break or a "|" would end the cell of a table.
std::string Cell(std::string text) {
    boost::replace_all(text, "\n", " ");
    boost::replace_all(text, "|", "\\|");
    return text;
}

std::string Words(const std::vector<std::string>& words) { return fmt::format("`{}`", fmt::join(words, "`, `")); }

bool IsEmpty(const json::Value& value) {
    if (value.is_null()) return true;
    if (const auto* text = value.if_string()) return text->empty() || *text == "{}";
    if (const auto* list = value.if_array()) return list->empty();
    return value.is_int64() && value.get_int64() == 0;
}

// Shows the members of a list's objects where the node's own example leaves the list empty.
std::string ExampleOfMembers(const NodeSetting& setting) {
    const std::string_view example = Explain(setting).example;
    const bool is_shown = setting.required || !IsEmpty(setting.initial);
    return is_shown || !example.starts_with("[{") ? "" : fmt::format(". Example: `{}`", example);
}

std::string ValueOf(const NodeSetting& setting) {
    if (setting.kind == "choice") return "one of " + Words(setting.choices);
    if (setting.kind == "choices") return "a list of some of " + Words(setting.choices);
    std::string text = std::string(Explain(setting).value) + ExampleOfMembers(setting);
    if (setting.kind == "credential") text += "; template " + Words(setting.choices);
    return text;
}

std::string SettingRow(const NodeSetting& setting) {
    std::string meaning = English(setting.title) + ".";
    if (const std::string help = English(setting.help); !help.empty()) meaning += " " + help;
    if (!setting.when.empty()) {
        std::vector<std::string> conditions;
        for (const auto& [key, value] : setting.when) conditions.push_back(fmt::format("`{}` is `{}`", key, value));
        meaning += fmt::format(" Only if {}.", fmt::join(conditions, " and "));
    }
    for (const auto& [key, value] : setting.unless) meaning += fmt::format(" Not if `{}` is `{}`.", key, value);
    if (setting.required)
        meaning = (setting.instead.empty() ? "**Required.** "
                                           : fmt::format("**Required**, or `{}` in its place. ", setting.instead)) +
                  meaning;
    const std::string initial = json::Text(setting.initial);
    constexpr std::size_t kMaxInitial = 60;
    const bool is_short = !IsEmpty(setting.initial) && initial.size() <= kMaxInitial;
    return fmt::format("| `{}` | {} | {} | {} |\n", setting.key, Cell(ValueOf(setting)),
                       is_short ? "`" + Cell(initial) + "`" : "", Cell(meaning));
}

std::string Traits(const NodeType& type) {
    std::string text;
    if (type.starts) text += "- It begins a workflow: nothing leads to it.\n";
    if (type.catchesErrors) text += "- It begins a branch of its own, beside the workflow's start.\n";
    if (!type.outlets.empty())
        text += fmt::format(
            "- It chooses its successor: put the `instId` of each into the parameters {}, and all of them into "
            "`connections`, too.\n",
            Words(type.outlets));
    else if (type.branches) text += "- It may have several `connections`.\n";
    if (!type.tool.empty())
        text += fmt::format("- Only nodes of the kind `{}` follow it, and at least one.\n", type.tool);
    if (!type.fast) text += "- It needs the engine `standard`.\n";
    if (type.api)
        text +=
            "- With the `login_verification` `None` everybody may call it. Use `Token` if it stores or reveals "
            "anything.\n";
    if (type.callerWaits)
        text +=
            "- Its caller waits for the output, which a `workflow-output` node sets. Work behind that node goes on.\n";
    return text.empty() ? text : text + "\n";
}

std::string Output(const NodeType& type) {
    if (!type.givesOutput) return "It has no output.\n\n";
    if (type.example.is_null() && type.output.empty())
        throw std::logic_error("the description of " + type.key + " says nothing of its output");
    if (type.example.is_null()) return fmt::format("Output: {}\n\n", type.output);
    const std::string example =
        fmt::format("Its output looks like this:\n\n```json\n{}\n```\n\n", json::Text(type.example));
    return type.output.empty() ? example : example + type.output + "\n\n";
}

json::Value ExampleValue(const NodeType& type, const NodeSetting& setting) {
    for (const ExampleOfSetting& each : kExamples)
        if ((each.type.empty() || each.type == type.key) && each.setting == setting.key)
            return json::Parse(each.example);
    if (!setting.required || !IsEmpty(setting.initial)) return setting.initial;
    return json::Parse(Explain(setting).example);
}

// Others have no effect, given the example's choices.
bool Applies(const NodeSetting& setting, const NodeType& type) {
    return std::ranges::all_of(setting.when, [&](const auto& condition) {
        const auto other = std::ranges::find(type.settings, condition.first, &NodeSetting::key);
        if (other == type.settings.end()) return true;
        const json::Value& value = other->initial;
        return condition.second == (value.is_string() ? std::string(value.get_string()) : json::Text(value));
    });
}

}  // namespace

json::Object ExampleNode(const NodeType& type) {
    json::Object parameters;
    for (const NodeSetting& setting : type.settings)
        if (Applies(setting, type) && setting.kind != "sample")
            parameters.emplace(setting.key, ExampleValue(type, setting));
    json::Array connections;
    for (const std::string& outlet : type.outlets) {
        parameters.emplace(outlet, connections.empty() ? "next" : "");
        if (connections.empty()) connections.emplace_back("next");
    }
    if (type.outlets.empty()) connections.emplace_back("next");
    return {{"instId", "node"},
            {"name", English(type.title)},
            {"template", type.key},
            {"positions", json::Array{400, 160}},
            {"connections", std::move(connections)},
            {"parameters", std::move(parameters)}};
}

std::string NodeReference(const NodeType& type) {
    std::string text =
        fmt::format("# {}: `{}`\n\n{}\n\n{}", English(type.title), type.key, English(type.help), Traits(type));
    text += Output(type);
    if (!type.settings.empty()) {
        text += "| parameter | value | editor's default | meaning |\n|---|---|---|---|\n";
        // `execute_workflow` takes the data of a test.
        for (const NodeSetting& setting : type.settings)
            if (setting.kind != "sample") text += SettingRow(setting);
        text += "\n";
    }
    return text + fmt::format("```json node\n{}\n```\n", json::Text(ExampleNode(type)));
}

std::string NodeIndex(const workflows::NodeTypes& types) {
    std::string text = "\n## Kinds of nodes\n";
    std::string_view group;
    for (const NodeType& type : types.All()) {
        if (type.group != group) text += fmt::format("\n{}:\n\n", type.group);
        group = type.group;
        text += fmt::format("- `{}`: {}\n", type.key, English(type.title));
    }
    return text;
}

}  // namespace agents
