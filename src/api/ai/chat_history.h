#pragma once

namespace ai {
class ChatHistory;
}

namespace api {

class Routes;

// What people have said to the nodes that talk with language models, and what they were answered.
class ChatHistoryApi {
public:
    explicit ChatHistoryApi(ai::ChatHistory& history) : history_(history) {}

    void Register(Routes& routes);

private:
    ai::ChatHistory& history_;
};

}  // namespace api
