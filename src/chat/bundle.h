/*
 * Gathers the chat services of this server in one object, so that a caller who holds a Bundle
 * reaches bots, commands, the message log and the platform accounts through its public references.
 * The constructor takes the other parts of the program that chat works with, and all of them come
 * by reference. Services and jobs have an owner each, and as members are destroyed in the reverse
 * order of their declaration, the jobs go before the services.
 */
#pragma once

#include <filesystem>
#include <vector>

#include "base/owner.h"

namespace accounts {
struct Accounts;
}
namespace agents {
struct Bundle;
}
namespace ai {
struct Bundle;
}
namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace http {
class Client;
}
namespace runs {
struct Bundle;
class OwnedRuns;
}  // namespace runs
namespace scripts {
struct Bundle;
}
namespace state {
struct Bundle;
class Duty;
}  // namespace state
namespace storage {
class Databases;
}
namespace workflows {
struct Bundle;
}
namespace workspace {
struct Bundle;
}

namespace chat {

class AgentTurns;
class AiBotConnections;
class AlertDelivery;
class AlertSenders;
class AlertSettings;
class AnswerQueue;
class ApprovalButtons;
class AskedAgents;
class AwaitedReplies;
class BotCommands;
class BotFigures;
class BotProblems;
class Bots;
class ChatFiles;
class ChatTexts;
class CommandLists;
class InlineButtons;
class KefuAccounts;
class KefuMessages;
class LateNotices;
class MessageFlow;
class MessageLog;
class MissingAnswers;
class OfficialAccounts;
class RunChats;
class TelegramBots;
class WecomKefu;

// What people and this server tell each other on chat platforms.
struct Bundle {
private:
    // Must stay the first member: it is then constructed before the references below are bound and
    // destroyed after everything else here.
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts, scripts::Bundle& scripts,
           workflows::Bundle& workflows, runs::Bundle& runs, workspace::Bundle& workspace, ai::Bundle& ai,
           agents::Bundle& agents, http::Client& client, const config::Catalogues& catalogues,
           const config::CmdFlag& settings, const std::filesystem::path& folder);

    void Start();
    // Waits for running jobs.
    void Stop();

    AlertSettings& alertSettings;
    AlertSenders& alertSenders;
    const ChatTexts& texts;
    const ChatFiles& files;
    Bots& bots;
    AnswerQueue& answers;
    BotCommands& commands;
    CommandLists& commandLists;
    BotFigures& figures;
    BotProblems& problems;
    MessageLog& log;
    AwaitedReplies& replies;
    AskedAgents& askedAgents;
    AgentTurns& agentTurns;
    MessageFlow& flow;
    RunChats& runChats;
    InlineButtons& inlineButtons;
    ApprovalButtons& approvalButtons;
    TelegramBots& telegram;
    WecomKefu& wecomKefu;
    KefuAccounts& kefuAccounts;
    KefuMessages& kefuMessages;
    OfficialAccounts& officialAccounts;

private:
    AiBotConnections& aibot_connections_;
    AlertDelivery& alert_delivery_;
    LateNotices& late_notices_;
    MissingAnswers& missing_answers_;
    const runs::OwnedRuns& owned_runs_;
    // Like every reference member, this keeps nothing alive; what it is bound to has to outlive
    // the bundle.
    state::Bundle& state_;
    const config::CmdFlag& settings_;
    base::Owner jobs_;
    // Plain pointers that own nothing. Declared behind jobs_, so the list is gone before the jobs
    // it names are destroyed.
    std::vector<state::Duty*> deliveries_;  // among the jobs
};

}  // namespace chat
