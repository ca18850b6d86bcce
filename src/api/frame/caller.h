#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace config {
class Catalogues;
}

namespace api {

// Who asks, and in which project. The frame fills it before a handler runs; nothing in a request's body changes it.
struct Caller {
    std::string user;               // "" when the request runs anonymously
    std::string project;            // uuid; "" when the request names none
    std::string projectOwner;       // user name; "" without project
    std::string projectPermission;  // the word of the caller's membership; "rw" for signed requests
    std::string lang = "en";
    std::string clientAddress;
    std::string session;    // id of the browser's session; "" without one
    bool byApiKey = false;  // the request is signed with the key of `project`
    bool secure = false;    // the session cookie travels over TLS only
    // Set for an agent: whether it works in a run that no member of the project has begun. What it starts counts alike.
    std::optional<bool> byStranger;
    const config::Catalogues* catalogues = nullptr;

    bool OwnsProject() const { return !user.empty() && user == projectOwner; }
    bool MayWrite() const;
    // Not a program with the project's key, and not an agent that works for the user. Only a person uses the rights of
    // an administrator.
    bool IsPerson() const { return !session.empty(); }
    bool IsAgent() const { return byStranger.has_value(); }

    // A text of the catalogues in the caller's language.
    std::string Text(std::string_view key) const;
    std::string Text(std::string_view key, std::string_view value) const;
    // An error that tells the caller such a text: throw caller.Refusal(kPermissionDenied, "notice_not_project_owner").
    base::Error Refusal(std::string_view code, std::string_view key, std::string cause = {}) const;
    // For a request that can't be understood. The caller learns the cause, which must quote nothing but the request.
    base::Error InvalidRequest(const std::string& cause) const;
};

}  // namespace api
