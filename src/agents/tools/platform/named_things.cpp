/*
 * Checks that what a workflow's nodes refer to exists: accounts, forms, tables, agents and other
 * things chosen by id. NamesIn uses the settings of each node type to collect kind, id and node
 * from a document. CheckNames first collects those of the stored workflow, then checks only what
 * the new document adds. People are looked up by an account search, other kinds by reading the
 * server's lists. The first missing one raises an error that names the node and some valid
 * choices.
 */
#include "agents/tools/platform/named_things.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <tuple>

#include "base/text/values.h"
#include "workflows/document/node_types.h"

namespace agents {
namespace {

constexpr std::size_t kMaxShown = 20;
// Serves both as the size asked for and as the test for a last page, so the two must stay equal.
constexpr std::int64_t kPage = 100;

struct Named {
    std::string kind;  // of the setting
    std::string id;
    std::string node;

    // The node is left out, so a form used by five nodes is looked up once, and an error names the
    // first of them.
    bool operator==(const Named& other) const { return kind == other.kind && id == other.id; }
};

// What a kind of setting chooses from.
struct Source {
    std::string_view kind;
    std::string_view word;
    const char* list;
    std::string_view id;  // the member by which settings name it
};
// Compared by pointer, not by text, in ReadList and CheckThing. The rows for agents must therefore
// use this constant rather than repeat the path.
constexpr const char* kAgents = "/v1/agent/list";
constexpr std::string_view kPeople = "people";
// A kind that is neither here nor kPeople is not checked at all. A new row needs a list that
// ReadList can page through and the member that holds the id.
constexpr Source kSources[] = {
    {"form", "form", "/v1/form/list", "uid"},
    {"data-table", "data table", "/v1/data_table/list", "uid"},
    {"knowledge", "knowledge base", "/v1/rag/knowledge_list", "id"},
    {"knowledges", "knowledge base", "/v1/rag/knowledge_list", "id"},
    {"workflow", "workflow", "/v1/workflow/list", "id"},
    {"workflows", "workflow", "/v1/workflow/list", "id"},
    {"credential", "credential", "/v1/credential/list", "id"},
    {"agent", "agent", kAgents, "uid"},
    {"agents", "agent", kAgents, "uid"},
};

// The result points into the value, which must outlive it; null stands for a missing member or a
// value that isn't an object.
const json::Value* Member(const json::Value& value, std::string_view key) {
    return value.is_object() ? value.get_object().if_contains(key) : nullptr;
}

// Makes ids comparable whatever their JSON type: the number 42 and the string "42" both give 42.
// Missing and null give empty text.
std::string TextOf(const json::Value* value) {
    if (!value || value->is_null()) return {};
    return value->is_string() ? std::string(value->get_string()) : json::Text(*value);
}

// A setting without conditions applies to every node of its type. A parameter that is missing
// reads as empty text in the comparison.
bool Applies(const workflows::NodeSetting& setting, const json::Value& parameters) {
    return std::ranges::all_of(setting.when, [&](const auto& condition) {
        return TextOf(Member(parameters, condition.first)) == condition.second;
    });
}

// An expression may stand for anything.
bool IsChosen(const std::string& id) { return !id.empty() && id != "0" && id != "-1" && id.find("{{") == id.npos; }

std::vector<Named> NamesIn(const PlatformCall& call, const json::Value& document) {
    std::vector<Named> names;
    const json::Value* const nodes = Member(document, "apps");
    if (!nodes || !nodes->is_array()) return names;
    for (const json::Value& node : nodes->get_array()) {
        const workflows::NodeType* const type = call.Types().Find(TextOf(Member(node, "template")));
        const json::Value* const parameters = Member(node, "parameters");
        // Nodes of an unknown type have no settings to go by and are passed over.
        if (!type || !parameters) continue;
        for (const workflows::NodeSetting& setting : type->settings) {
            const json::Value* const value = Member(*parameters, setting.key);
            // Values left in settings whose conditions don't hold are ignored, so they can't block
            // a change.
            if (!value || !Applies(setting, *parameters)) continue;
            const auto add = [&](const json::Value& one) {
                // From the list [0, 7, "{{x}}"] only 7 is kept.
                if (std::string id = TextOf(&one); IsChosen(id))
                    names.push_back({setting.kind, std::move(id), TextOf(Member(node, "instId"))});
            };
            if (value->is_array()) std::ranges::for_each(value->get_array(), add);
            else add(*value);
        }
    }
    return names;
}

// Nothing when the caller may not look for accounts.
std::optional<std::vector<std::string>> FindAccounts(const PlatformCall& call, std::string_view keyword) {
    const json::Value found = ResultIn(call.Post("/v1/user/search", {{"keyword", keyword}}));
    const json::Value* const list = Member(found, "list");
    // An empty list is not the same as none: it means that nobody matches, and CheckPerson then
    // refuses the name.
    if (!list || !list->is_array()) return std::nullopt;
    std::vector<std::string> names;
    for (const json::Value& account : list->get_array()) names.push_back(TextOf(Member(account, "name")));
    return names;
}

void CheckPerson(const PlatformCall& call, const Named& person) {
    const auto similar = FindAccounts(call, person.id);
    const auto is_same = [&](const std::string& other) { return base::SameIgnoringCase(other, person.id); };
    // Without the right to search, the name can't be judged and is let through.
    if (!similar || std::ranges::any_of(*similar, is_same)) return;
    std::vector<std::string> all = FindAccounts(call, "").value_or(std::vector<std::string>());
    if (all.size() > kMaxShown) all.resize(kMaxShown);
    base::ThrowInvalid(fmt::format("the node \"{}\" asks \"{}\", who has no account. Some accounts: {}", person.node,
                                   person.id, fmt::join(all, ", ")));
}

// Agents are read by GET with the workflow's id and no offset. For a new workflow that id is
// empty, and Send leaves the parameter out.
std::string ReadList(const PlatformCall& call, const Source& source, const std::string& workflow, std::int64_t offset) {
    if (source.list == kAgents)
        return call.Send({.method = "GET", .path = kAgents, .query = {{"workflowId", workflow}}});
    return call.Post(source.list, {{"keyword", ""}, {"enabled", -1}, {"limit", kPage}, {"offset", offset}});
}

// Reads page after page until the id turns up. With 250 entries the offsets are 0, 100 and 200,
// and the third page, with 50 entries, is the last. Agents come in one answer, so their loop ends
// after the first round.
void CheckThing(const PlatformCall& call, const Named& thing, const Source& source, const std::string& workflow) {
    std::vector<std::string> shown;
    for (std::int64_t offset = 0;; offset += kPage) {
        const json::Value page = ResultIn(ReadList(call, source, workflow, offset));
        const json::Value* const list = Member(page, "list");
        if (!list) return;  // the caller may not see them
        const std::size_t count = list->is_array() ? list->get_array().size() : 0;
        for (std::size_t at = 0; at < count; ++at) {
            const json::Value& one = list->get_array()[at];
            const std::string id = TextOf(Member(one, source.id));
            if (id == thing.id) return;
            // Only the first 20 are kept for the message, while the search goes on through the
            // rest.
            if (shown.size() < kMaxShown) shown.push_back(fmt::format("{} ({})", id, TextOf(Member(one, "name"))));
        }
        if (count < kPage || source.list == kAgents) break;
    }
    base::ThrowInvalid(
        fmt::format("the node \"{}\" names the {} {}, which doesn't exist. {}", thing.node, source.word, thing.id,
                    shown.empty() ? "There is none yet." : fmt::format("There are: {}", fmt::join(shown, ", "))));
}

}  // namespace

void CheckNames(const PlatformCall& call, const json::Value& document, const json::Value& stored) {
    // Starting with the stored names is what exempts them: they count as checked before the loop
    // begins.
    std::vector<Named> checked = NamesIn(call, stored);
    for (const Named& one : NamesIn(call, document)) {
        if (std::ranges::find(checked, one) != checked.end()) continue;
        const auto source = std::ranges::find(kSources, one.kind, &Source::kind);
        if (one.kind == kPeople) CheckPerson(call, one);
        else if (source != std::end(kSources)) CheckThing(call, one, *source, TextOf(Member(stored, "workflowId")));
        // Reached only when the check has passed, so a repeated name costs no further requests.
        checked.push_back(one);
    }
}

}  // namespace agents
