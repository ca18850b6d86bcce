/*
 * Builds the AI services inside one owner, services_, and exposes all but one as references. Some
 * are made from others: completions works with llmSettings, knowledgeBases with documents. Once
 * they exist, the constructor registers two of them with the accounts' dataOwners.
 */
#include "ai/bundle.h"

#include "accounts/accounts.h"
#include "accounts/data_owners.h"
#include "ai/history/chat_history.h"
#include "ai/history/old_history.h"
#include "ai/knowledge/document_text.h"
#include "ai/knowledge/knowledge_bases.h"
#include "ai/models/completions.h"
#include "ai/models/llm_settings.h"
#include "ai/models/model_lists.h"
#include "ai/search/web_search.h"
#include "scripts/bundle.h"
#include "state/bundle.h"
#include "workflows/bundle.h"
#include "workspace/bundle.h"

namespace ai {

// Initialisation follows the order of declaration in the class, not this list, so a service must
// be declared there after those that it is given.
Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts,
               scripts::Bundle& scripts, workflows::Bundle& workflows, workspace::Bundle& workspace,
               http::Client& client, const config::CmdFlag& settings)
    : chatHistory(services_.Make<ChatHistory>(databases)),
      llmSettings(services_.Make<LLMSettings>(databases, accounts.credentials)),
      completions(services_.Make<Completions>(client, llmSettings, settings)),
      modelLists(services_.Make<ModelLists>(client, settings)),
      documents(services_.Make<DocumentReader>()),
      knowledgeBases(services_.Make<KnowledgeBases>(databases, *state.locks, accounts.credentials, workspace.files,
                                                    workspace.uploads, documents, client, settings)),
      webSearch(services_.Make<WebSearch>(databases, scripts.runner, client, settings)) {
    accounts.dataOwners.Add(knowledgeBases);
    // No member refers to OldHistory: it is made here just to be registered.
    accounts.dataOwners.Add(services_.Make<OldHistory>(databases, workflows.store, workflows.definitions));
}

}  // namespace ai
