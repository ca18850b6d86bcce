#include "ai/bundle.h"

#include "ai/history/chat_history.h"

namespace ai {

Bundle::Bundle(storage::Databases& databases, state::Bundle&, accounts::Accounts&, http::Client&,
               const config::CmdFlag&)
    : chatHistory(services_.Make<ChatHistory>(databases)) {}

}  // namespace ai
