#include "ai/bundle.h"

#include "accounts/accounts.h"
#include "ai/history/chat_history.h"
#include "ai/models/completions.h"
#include "ai/models/llm_settings.h"
#include "ai/models/model_lists.h"

namespace ai {

Bundle::Bundle(storage::Databases& databases, state::Bundle&, accounts::Accounts& accounts, http::Client& client,
               const config::CmdFlag& settings)
    : chatHistory(services_.Make<ChatHistory>(databases)),
      llmSettings(services_.Make<LLMSettings>(databases, accounts.credentials)),
      completions(services_.Make<Completions>(client, llmSettings, settings)),
      modelLists(services_.Make<ModelLists>(client, settings)) {}

}  // namespace ai
