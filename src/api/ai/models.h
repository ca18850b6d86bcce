#pragma once

namespace accounts {
class Credentials;
}
namespace ai {
class Completions;
class LLMSettings;
class ModelLists;
}  // namespace ai

namespace api {

class Routes;

// Which language models a project uses, and which ones its providers offer.
class ModelApi {
public:
    ModelApi(accounts::Credentials& credentials, ai::LLMSettings& settings, ai::ModelLists& lists,
             ai::Completions& completions)
        : credentials_(credentials), settings_(settings), lists_(lists), completions_(completions) {}

    void Register(Routes& routes);

private:
    accounts::Credentials& credentials_;
    ai::LLMSettings& settings_;
    ai::ModelLists& lists_;
    ai::Completions& completions_;
};

}  // namespace api
