#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "chat/bots/platform.h"

namespace accounts {
struct Credential;
class Credentials;
}  // namespace accounts

namespace chat {

// The chat platforms, and the bots that projects have there.
class Bots {
public:
    Bots(accounts::Credentials& credentials, bool is_hosted) : credentials_(credentials), is_hosted_(is_hosted) {}

    // Before anything else is called.
    template <class T, class... Arguments>
    T& Add(Arguments&&... arguments) {
        auto platform = std::make_unique<T>(std::forward<Arguments>(arguments)...);
        T& added = *platform;
        platforms_.push_back(std::move(platform));
        return added;
    }
    const std::vector<std::unique_ptr<Platform>>& Platforms() const { return platforms_; }
    // Null when no platform has this kind of trigger, or of credential.
    Platform* OfTrigger(std::string_view kind) const;
    Platform* OfCredential(std::string_view kind) const;

    // The bot that a credential describes; for an id below 1 that of the project's default one.
    std::optional<Bot> Find(const Platform& platform, const std::string& project, std::int64_t credential);
    // The same for the setting "cred" of a node, called `app`, that can't do without it.
    Bot Need(const Platform& platform, const std::string& project, std::int64_t credential, std::string_view app);
    // Those of all projects. Several projects may have a credential for the same bot.
    std::vector<Bot> All(const Platform& platform);
    std::vector<Bot> OfProject(const Platform& platform, const std::string& project);
    // Those for this account at the platform, in whatever project, the oldest first.
    std::vector<Bot> OfAccount(const Platform& platform, const std::string& account);
    // Nothing for a credential that can't be read.
    std::optional<Bot> Read(const Platform& platform, const accounts::Credential& credential) const;

private:
    std::vector<Bot> ReadAll(const Platform& platform, const std::vector<accounts::Credential>& credentials) const;

    accounts::Credentials& credentials_;
    const bool is_hosted_;
    std::vector<std::unique_ptr<Platform>> platforms_;
};

}  // namespace chat
