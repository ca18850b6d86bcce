#include "agents/skills/credential_reference.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "accounts/credentials/credential_kinds.h"
#include "ai/models/providers.h"
#include "base/error.h"

namespace agents {
namespace {

// Values that fit a parameter wherever it occurs, and what its name doesn't tell.
struct Parameter {
    std::string_view key;
    std::string_view example;  // in JSON
    std::string_view meaning;
};

constexpr Parameter kParameters[] = {
    {"host", R"("server.example.com")", ""},
    {"from", R"("me@example.com")",
     "the sender's address, with which it logs in; where that is refused, with `username`"},
    {"https", "true", "TLS from the first byte, as port 465 wants it"},
    {"connect-timeout", "10", "seconds"},
    {"read-timeout", "10", "seconds"},
    {"charset", R"("utf8mb4")", "of MySQL"},
    {"private_key", R"("")", "in OpenSSH's or PEM's form; then `password` is the one that opens it"},
    {"receive_message", R"("pull")", "`pull`, or `callback` when Telegram shall call this server at `webhook_url`"},
    {"webhook_url", R"("https://hooks.example.com/1")", ""},
    {"brokers", R"("kafka.example.com:9092")", "separated by commas"},
    {"server_url", R"("http://127.0.0.1:11434")", ""},
    {"temperature", "0", "0 leaves it to the model"},
    {"enable_reply_msg", "false", "whether new followers get an answer"},
    {"msg_type", R"("text")", "of this answer: `text`, `image` or `text+image`"},
    {"platform", R"("tencent")", ""},
};

json::Value PortOf(std::string_view kind) {
    if (kind == "smtp") return 465;
    if (kind == "ssh") return 22;
    return kind == "redis-auth" ? 6379 : 3306;
}

json::Value Example(std::string_view kind, std::string_view key, const json::Value& empty) {
    if (key == "port") return PortOf(kind);
    if (key == "product") return json::Value(ai::Providers().front().key);
    const auto* const known = std::ranges::find(kParameters, key, &Parameter::key);
    if (known != std::end(kParameters)) return json::Parse(known->example);
    return empty.is_string() ? json::Value("...") : empty;
}

json::Object ExampleOf(const accounts::CredentialKind& kind) {
    json::Object parameters;
    for (const auto& [key, empty] : kind.parameters) parameters.emplace(key, Example(kind.key, key, empty));
    return parameters;
}

// Those without which the server refuses the example.
std::vector<std::string> Required(const accounts::CredentialKind& kind, const json::Object& example) {
    std::vector<std::string> required;
    for (const auto& member : example) try {
            json::Object without = example;
            without.erase(member.key());
            accounts::NewCredential(kind.key, without, false);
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
    const json::Object example = ExampleOf(kind);
    std::string text = fmt::format("\n## `{}`: {}\n\n", kind.key, kind.title);
    if (const auto users = UsersOf(kind.key, types); !users.empty())
        text += fmt::format("For nodes of the kind `{}`. ", fmt::join(users, "`, `"));
    if (const auto required = Required(kind, example); !required.empty())
        text += fmt::format("Required: `{}`.", fmt::join(required, "`, `"));
    text += "\n\n";
    for (const Parameter& parameter : kParameters)
        if (!parameter.meaning.empty() && example.contains(parameter.key))
            text += fmt::format("- `{}`: {}\n", parameter.key, parameter.meaning);
    if (example.contains("product")) {
        text += "- `product`: the provider,";
        for (const ai::Provider& provider : ai::Providers()) text += fmt::format(" `{}`", provider.key);
        text += "\n";
    }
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
