/*
 * Finds the platform for a kind of trigger or credential, and turns stored credentials into bots.
 * Each lookup ends in Read(), which checks the parameters and yields nothing for a credential that
 * describes no bot. Single lookups pass this on or, in Need(), throw; those for lists leave such
 * credentials out.
 */
#include "chat/bots/bots.h"

#include <fmt/format.h>

#include <algorithm>

#include "accounts/credentials/credential_kinds.h"
#include "accounts/credentials/credentials.h"
#include "base/log/log.h"
#include "base/reason.h"

namespace chat {
namespace {

// The pointer to member says which field to compare, so triggers and credentials share one search.
Platform* FindBy(const std::vector<std::unique_ptr<Platform>>& platforms, std::string_view Platform::*member,
                 std::string_view wanted) {
    const auto found = std::ranges::find_if(platforms, [&](const auto& each) { return (*each).*member == wanted; });
    return found == platforms.end() ? nullptr : found->get();
}

}  // namespace

Platform* Bots::OfTrigger(std::string_view kind) const { return FindBy(platforms_, &Platform::trigger, kind); }
Platform* Bots::OfCredential(std::string_view kind) const { return FindBy(platforms_, &Platform::credential, kind); }

std::optional<Bot> Bots::Find(const Platform& platform, const std::string& project, std::int64_t credential) {
    const auto found = credentials_.GetCreditByIdOrDefaultCred(project, std::string(platform.credential), credential);
    // An id can name a credential of another kind, whose parameters must not be read as this
    // platform's.
    return found && found->template_ == platform.credential ? Read(platform, *found) : std::nullopt;
}

Bot Bots::Need(const Platform& platform, const std::string& project, std::int64_t credential, std::string_view app) {
    if (auto bot = Find(platform, project, credential)) return *std::move(bot);
    // Ids above 0 were chosen in the node, so the message names the id. For 0 or less the
    // project's default bot was wanted, and the message asks for one.
    base::ThrowInvalid(
        credential > 0
            ? fmt::format("invalid credential id:{} in app name:{} ", credential, app)
            : fmt::format("no default {} credential found! Without a \"cred\" the project needs a default bot.",
                          platform.key),
        base::Because("no_credential").At("cred").OnPages("mend.incomplete"));
}

std::vector<Bot> Bots::All(const Platform& platform) {
    return ReadAll(platform, credentials_.GetCreditsOfAllProjects(std::string(platform.credential)));
}

std::vector<Bot> Bots::OfProject(const Platform& platform, const std::string& project) {
    return ReadAll(platform, credentials_.GetCreditsByTemplate(project, std::string(platform.credential)));
}

std::vector<Bot> Bots::OfAccount(const Platform& platform, const std::string& account) {
    return ReadAll(platform, credentials_.GetCreditsByOthers(account, std::string(platform.credential)));
}

std::vector<Bot> Bots::ReadAll(const Platform& platform, const std::vector<accounts::Credential>& credentials) const {
    std::vector<Bot> bots;
    for (const accounts::Credential& credential : credentials)
        if (auto bot = Read(platform, credential)) bots.push_back(*std::move(bot));
    return bots;
}

// Parameters are parsed and checked anew on each call, so a bot reflects its credential as it was
// when read.
std::optional<Bot> Bots::Read(const Platform& platform, const accounts::Credential& credential) const {
    if (credential.parameters.empty()) return std::nullopt;
    try {
        Bot bot{.credentialId = credential.id,
                .project = credential.project,
                .credential =
                    accounts::CheckedParameters(platform.credential, json::Parse(credential.parameters), is_hosted_),
                .parameters = credential.parameters};
        // BotId() is given the bot itself, so the checked parameters have to be in place before.
        bot.id = platform.BotId(bot);
        return bot;
    } catch (const base::Error& error) {
        // One bad credential costs only its own bot, and the rest of a list is still read.
        // Exceptions other than base::Error reach the caller.
        base::log::Warning("the credential {} describes no bot: {}", credential.id, error.what());
        return std::nullopt;
    }
}

}  // namespace chat
