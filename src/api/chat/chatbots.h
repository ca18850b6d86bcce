#pragma once

namespace chat {
class BotFigures;
class CommandLists;
}  // namespace chat
namespace workflows {
class WorkflowSaver;
}

namespace api {

class Routes;

// The commands that a project's bots know, and how much the bots are used.
class ChatbotApi {
public:
    ChatbotApi(chat::CommandLists& commands, chat::BotFigures& figures, workflows::WorkflowSaver& saver)
        : commands_(commands), figures_(figures), saver_(saver) {}

    void Register(Routes& routes);

private:
    void RegisterChanges(Routes& routes);
    void RegisterFigures(Routes& routes);

    chat::CommandLists& commands_;
    chat::BotFigures& figures_;
    workflows::WorkflowSaver& saver_;
};

}  // namespace api
