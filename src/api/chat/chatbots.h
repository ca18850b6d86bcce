/*
 * Declares the object behind the chatbot routes, which holds no data of its own and passes each
 * request to the services it refers to.
 */
#pragma once

namespace chat {
class BotFigures;
class BotProblems;
class Bots;
class CommandLists;
class KefuAccounts;
}  // namespace chat
namespace workflows {
class WorkflowSaver;
}

namespace api {

class Routes;

// The commands that a project's bots know, and how much the bots are used.
class ChatbotApi {
public:
    // Only references are kept, and the registered handlers capture `this`. The services and this
    // object must therefore outlive the routes.
    ChatbotApi(const chat::Bots& bots, chat::CommandLists& commands, chat::BotFigures& figures,
               chat::BotProblems& problems, chat::KefuAccounts& accounts, workflows::WorkflowSaver& saver)
        : bots_(bots),
          commands_(commands),
          figures_(figures),
          problems_(problems),
          accounts_(accounts),
          saver_(saver) {}

    void Register(Routes& routes);

private:
    // Called by Register, like RegisterFigures; neither is meant to be called separately.
    void RegisterChanges(Routes& routes);
    void RegisterFigures(Routes& routes);

    const chat::Bots& bots_;
    chat::CommandLists& commands_;
    chat::BotFigures& figures_;
    chat::BotProblems& problems_;
    chat::KefuAccounts& accounts_;
    workflows::WorkflowSaver& saver_;
};

}  // namespace api
