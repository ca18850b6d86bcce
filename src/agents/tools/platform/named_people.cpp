/*
 * Checks that the people whom approval and form-task nodes ask have accounts, before a workflow is
 * used. CheckNamedPeople walks the nodes of the document and hands each literal name to Check,
 * which searches the accounts over the server's API. The first name without an account ends the
 * walk with an error that lists some existing ones. A document of another shape passes without a
 * check.
 */
#include "agents/tools/platform/named_people.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/text/values.h"

namespace agents {
namespace {

struct Account {
    std::string name;
};
BOOST_DESCRIBE_STRUCT(Account, (), (name))

struct Accounts {
    std::vector<Account> list;
};
BOOST_DESCRIBE_STRUCT(Accounts, (), (list))

// Nothing when the caller may not look for accounts.
std::optional<std::vector<std::string>> FindAccounts(const PlatformCall& call, std::string_view keyword) {
    const json::Value found = ResultIn(call.Post("/v1/user/search", {{"keyword", keyword}}));
    if (!found.is_object()) return std::nullopt;
    std::vector<std::string> names;
    for (Account& account : json::To<Accounts>(found).list) names.push_back(std::move(account.name));
    return names;
}

// The search may return names that merely resemble the one asked for, so only a match of the whole
// name, ignoring case, counts. A second search with an empty keyword collects examples for the
// error.
void Check(const PlatformCall& call, std::string_view node, const std::string& name) {
    const auto similar = FindAccounts(call, name);
    const auto is_same = [&](const std::string& other) { return base::SameIgnoringCase(other, name); };
    if (!similar || std::ranges::any_of(*similar, is_same)) return;
    constexpr std::size_t kMaxShown = 20;
    std::vector<std::string> all = FindAccounts(call, "").value_or(std::vector<std::string>());
    if (all.size() > kMaxShown) all.resize(kMaxShown);
    base::ThrowInvalid(fmt::format("the node {} asks \"{}\", who has no account. Some accounts: {}", node, name,
                                   fmt::join(all, ", ")));
}

}  // namespace

void CheckNamedPeople(const PlatformCall& call, const std::string& workflow) {
    json::Value document;
    try {
        document = json::Parse(workflow);
    } catch (const base::Error&) {
        return;  // the server says what is wrong
    }
    // Missing members and values that aren't objects give null, so lookups can be nested without a
    // check at each level.
    const auto member = [](const json::Value& value, std::string_view key) {
        const json::Value* const found = value.is_object() ? value.get_object().if_contains(key) : nullptr;
        return found ? *found : json::Value();
    };
    const json::Value nodes = member(document, "apps");
    if (!nodes.is_array()) return;
    for (const json::Value& node : nodes.get_array()) {
        const json::Value kind = member(node, "template");
        if (kind != json::Value("approval") && kind != json::Value("form-task")) continue;
        const json::Value names = member(member(node, "parameters"), "members");
        if (!names.is_array()) continue;
        // Names with "{{" are skipped, since their value isn't fixed in the document. The node's
        // id goes to Check as JSON text, which brings its own quotes.
        for (const json::Value& name : names.get_array())
            if (name.is_string() && name.get_string().find("{{") == name.get_string().npos)
                Check(call, json::Text(member(node, "instId")), std::string(name.get_string()));
    }
}

}  // namespace agents
