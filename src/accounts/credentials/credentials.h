#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "accounts/credentials/credential.h"
#include "accounts/credentials/parameters.h"
#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "config/settings.h"
#include "state/locks.h"
#include "storage/database.h"

namespace accounts {

// What depends on credentials outside their table: the bots of the chat platforms, with their webhooks and menus, and
// listeners. Both states come with readable parameters; `before` is null for a new credential, `after` for a deleted
// one.
class CredentialBinding {
public:
    virtual ~CredentialBinding() = default;

    // The names of the bots that still need a credential which somebody wants to delete.
    virtual std::vector<std::string> BotsOf(storage::Connection& /*connection*/, const Credential& /*credential*/) {
        return {};
    }
    // Called inside the transaction of the change.
    virtual void Write(storage::Connection& /*connection*/, const Credential* /*before*/, const Credential* /*after*/) {
    }
    // Called after the commit. An exception reaches the user, but the change stays committed.
    virtual void Follow(const Credential* before, const Credential* after) = 0;
};

// The credentials of the projects. Their parameters are stored encrypted in the table and never go into the log or an
// error.
class Credentials final : public DataOwner {
public:
    Credentials(storage::Databases& databases, state::Locks& locks, const config::CmdFlag& flag)
        : databases_(databases), locks_(locks), flag_(flag) {}

    // Call before the first request.
    void Bind(CredentialBinding& binding) { bindings_.push_back(&binding); }

    // All of these give the parameters as JSON text, or "" when they can't be decrypted; `others` is "" where it would
    // be a secret.
    std::optional<Credential> GetCreditByIdAndUser(const std::string& project, std::int64_t id);
    // Those for this outside account (a bot by its token, for example), in whatever project that still exists, the
    // oldest first.
    std::vector<Credential> GetCreditsByOthers(const std::string& account, const std::string& kind);
    // The credential with this id, of whatever kind; for an id below 1 the project's default of this kind.
    std::optional<Credential> GetCreditByIdOrDefaultCred(const std::string& project, const std::string& kind,
                                                         std::int64_t id);
    // The parameters of the same credential as they lie in the table, which tells whether they have changed. "" when
    // there is none.
    std::string StoredParameters(const std::string& project, const std::string& kind, std::int64_t id);
    // Newest first. A keyword searches names and descriptions, and then the kinds don't matter.
    Page<Credential> GetCreditList(const std::string& project, std::int64_t limit, std::int64_t offset,
                                   const std::string& keyword, const std::vector<std::string>& kinds);
    // All of this kind, the one that was changed last first.
    std::vector<Credential> GetCreditsByTemplate(const std::string& project, const std::string& kind);
    // All of this kind, in whatever project that still exists, the oldest first.
    std::vector<Credential> GetCreditsOfAllProjects(const std::string& kind);
    // The keys for these providers, which offer embeddings. The newest first.
    std::vector<Credential> GetEmbeddingCreditList(const std::string& project,
                                                   const std::vector<std::string>& providers);

    // The parameters of the same credential, for the node `app`. Throws Error when there is none, or when it is of
    // another kind.
    json::Object Need(const std::string& project, const std::string& kind, std::int64_t id, std::string_view app);
    template <json::Record T>
    T Need(const std::string& project, const std::string& kind, std::int64_t id, std::string_view app) {
        return ReadParameters<T>(Need(project, kind, id, app));
    }

    // These take the parameters as JSON text and throw Error, for people to read, when they don't fit the kind or when
    // the project has a credential for the same outside account.
    std::int64_t AddCred(Credential credential);
    // Updates the credential with this id in this project. False when there is none. `check` sees the stored one while
    // nobody else can change it, and may throw.
    bool UpdateCreditTrans(Credential credential, const std::function<void(const Credential&)>& check = {});

    // False when there is none. Throws Error while bots use it.
    bool DelCredit(const std::string& project, std::int64_t id);
    // Makes it the default of its kind or not, without a wanted state the opposite of what it is. False when there is
    // none.
    bool ModifyDefaultCred(const std::string& project, std::int64_t id, std::optional<bool> wanted = {});
    // Once the project's workflows are gone, which use them.
    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;

private:
    using Change =
        std::function<void(storage::Connection&, std::optional<Credential>& before, std::optional<Credential>& after)>;
    bool Apply(const std::string& project, const Change& change);
    void Prepare(Credential& credential) const;
    void Open(Credential& credential) const;
    std::optional<Credential> Find(storage::Connection& connection, const std::string& project, std::int64_t id) const;
    std::optional<Credential> FindByIdOrDefault(const std::string& project, const std::string& kind, std::int64_t id);
    void RefuseDuplicate(storage::Connection& connection, const Credential& credential) const;

    storage::Databases& databases_;
    state::Locks& locks_;
    const config::CmdFlag& flag_;
    std::vector<CredentialBinding*> bindings_;
};

}  // namespace accounts
