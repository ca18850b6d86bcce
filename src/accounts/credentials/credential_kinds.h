#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace accounts {

// The kinds of credentials, as kinds.json beside this file describes them. The editor reads the same file, whose order
// is that of its menus; web/src/credentials/kinds.ts explains the members that are missing here. `addresses` are where
// a chat platform is reached, each with the setting that replaces it.

// A parameter of a credential.
struct CredentialField {
    std::string key;
    // Also "secret", "lines", "secret-lines", "number", "switch", "choice", "workflow", and "provider" of models.
    std::string kind = "text";
    json::Value initial;  // in the editor's form
    json::Value example;  // for agents, where the initial value is none
    std::string meaning;  // for agents, where the key doesn't tell it
    bool optional = false;
    bool hidden = false;  // only callers of the API set it, no form
    json::Object when;    // it applies only while other parameters have these values

    bool IsRequired() const { return (kind == "text" || kind == "secret") && !optional && !hidden && when.empty(); }
};
BOOST_DESCRIBE_STRUCT(CredentialField, (), (key, kind, initial, example, meaning, optional, hidden, when))

struct CredentialKind {
    std::string key;
    std::string title;
    std::string missing;  // what callers hear without a required parameter; "": the keys of all that are required
    std::vector<CredentialField> fields;
};
BOOST_DESCRIBE_STRUCT(CredentialKind, (), (key, title, missing, fields))

const std::vector<CredentialKind>& CredentialKinds();

// The name of a kind as people know it, "" for an unknown one.
std::string_view CredentialTitle(std::string_view key);

// The parameters of a credential of the kind `key`, ready for ReadParameters. Throws Error, for people to read, when
// the kind is unknown or something is missing. The hosted service refuses machines of its own network.
json::Object CheckedParameters(std::string_view key, const json::Value& parameters, bool is_hosted);

}  // namespace accounts
