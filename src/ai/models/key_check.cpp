#include "ai/models/key_check.h"

#include "ai/models/completions.h"
#include "ai/models/model_error.h"
#include "base/log/log.h"

namespace ai {
namespace {

constexpr std::chrono::seconds kMaxCheck{20};

}  // namespace

void CheckKey(Completions& completions, const std::string& project, const std::string& provider,
              const std::string& api_key, const std::string& model) {
    try {
        completions.Complete({.project = project,
                              .provider = provider,
                              .model = model,
                              .apiKey = api_key,
                              .messages = {{"user", "Say yes."}},
                              .deadline = std::chrono::steady_clock::now() + kMaxCheck});
    } catch (const ModelError& error) {
        if (error.Why().code == "model_key" || error.Why().code == "model_name") throw;
        base::log::Info("the key for {} can't be checked now: {}", provider, error.what());
    }
}

}  // namespace ai
