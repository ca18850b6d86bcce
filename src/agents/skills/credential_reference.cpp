#include "agents/skills/credential_reference.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "accounts/credentials/credential_kinds.h"
#include "ai/models/providers.h"
#include "base/error.h"

namespace agents {
namespace {

json::Value Example(const accounts::CredentialField& field) {
    if (!field.example.is_null()) return field.example;
    if (field.kind == "provider") return json::Value(ai::Providers().front().key);
    return field.initial.is_null() ? json::Value("...") : field.initial;
}

std::string Meaning(const accounts::CredentialField& field) {
    if (field.kind != "provider") return field.meaning;
    std::string providers = "the provider,";
    for (const ai::Provider& provider : ai::Providers()) providers += fmt::format(" `{}`", provider.key);
    return providers;
}

// Those without which the server refuses the example.
std::vector<std::string> Required(const accounts::CredentialKind& kind, const json::Object& example) {
    std::vector<std::string> required;
    for (const auto& member : example) try {
            json::Object without = example;
            without.erase(member.key());
            accounts::CheckedParameters(kind.key, without, false);
        } catch (const base::Error&) {
            required.emplace_back(member.key());
        }
    return required;
}

std::vector<std::string> UsersOf(std::string_view kind, const workflows::NodeTypes& types) {
    std::vector<std::string> users;
    for (const workflows::NodeType& type : types.All())
        for (const workflows::NodeSetting& setting : type.settings)
            if (setting.kind == "credential" && std::ranges::find(setting.choices, kind) != setting.choices.end())
                users.push_back(type.key);
    return users;
}

std::string Section(const accounts::CredentialKind& kind, const workflows::NodeTypes& types) {
    json::Object example;
    for (const accounts::CredentialField& field : kind.fields) example.emplace(field.key, Example(field));
    std::string text = fmt::format("\n## `{}`: {}\n\n", kind.key, kind.title);
    if (const auto users = UsersOf(kind.key, types); !users.empty())
        text += fmt::format("For nodes of the kind `{}`. ", fmt::join(users, "`, `"));
    if (const auto required = Required(kind, example); !required.empty())
        text += fmt::format("Required: `{}`.", fmt::join(required, "`, `"));
    text += "\n\n";
    for (const accounts::CredentialField& field : kind.fields)
        if (const std::string meaning = Meaning(field); !meaning.empty())
            text += fmt::format("- `{}`: {}\n", field.key, meaning);
    const json::Object call{{"name", kind.title}, {"template", kind.key}, {"parameters", example}};
    return text + fmt::format("\n```json create_credential\n{}\n```\n", json::Text(call));
}

}  // namespace

std::string CredentialReference(const workflows::NodeTypes& types) {
    std::string text =
        "# Credentials\n\n`parameters` is an object; the examples hold all that each template knows. Ask the user for "
        "secrets, and never invent them.\n";
    for (const accounts::CredentialKind& kind : accounts::CredentialKinds()) text += Section(kind, types);
    return text;
}

}  // namespace agents
