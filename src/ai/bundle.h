/*
 * Groups the AI services in one object, as references to what a private owner has made, so that
 * other code can take a single Bundle.
 */
#pragma once

#include "base/owner.h"

namespace accounts {
struct Accounts;
}
namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}
namespace scripts {
struct Bundle;
}
namespace state {
struct Bundle;
}
namespace storage {
class Databases;
}
namespace workflows {
struct Bundle;
}
namespace workspace {
struct Bundle;
}

namespace ai {

// Incomplete types suffice for references; who calls a service includes its header.
class ChatHistory;
class Completions;
class DocumentReader;
class KnowledgeBases;
class LLMSettings;
class ModelLists;
class WebSearch;

// Language models, and what they know and remember.
struct Bundle {
private:
    // Must stay the first member: members are initialised in this order, and each reference below
    // is bound by a Make on it.
    base::Owner services_;

public:
    Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts, scripts::Bundle& scripts,
           workflows::Bundle& workflows, workspace::Bundle& workspace, http::Client& client,
           const config::CmdFlag& settings);

    ChatHistory& chatHistory;
    LLMSettings& llmSettings;
    Completions& completions;
    ModelLists& modelLists;
    DocumentReader& documents;
    KnowledgeBases& knowledgeBases;
    WebSearch& webSearch;
};

}  // namespace ai
