#pragma once

#include <string>

#include "workflows/binding.h"

namespace chat {

class Bots;
class KefuAccounts;
class WecomKefu;
struct Bot;
struct ChatBot;

// Binds a workflow to the account of the customer service whose messages start it. The account may be made with the
// workflow. Its row is one of the commands (chat/commands/), which must be bound before this: they remove rows of other
// platforms. It was created when the workflow was bound to the account, and later saves keep that time.
class KefuBinding final : public workflows::Binding {
public:
    KefuBinding(storage::Databases& databases, Bots& bots, WecomKefu& platform, KefuAccounts& accounts)
        : databases_(databases), bots_(bots), platform_(platform), accounts_(accounts) {}

    void Prepare(workflows::Change& change) override;
    void Check(workflows::Change& change) override;
    void Write(storage::Connection& connection, const workflows::Change& change) override;
    void Follow(const workflows::Change& change) override;

private:
    bool Concerns(const workflows::Change& change) const;
    Bot BotOf(const workflows::Change& change) const;
    std::string PrepareAccount(const Bot& bot, const workflows::Change& change) const;
    void RefuseUsed(const std::string& open_kfid, std::int64_t workflow_id) const;

    storage::Databases& databases_;
    Bots& bots_;
    WecomKefu& platform_;
    KefuAccounts& accounts_;
};

}  // namespace chat
