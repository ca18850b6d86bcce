/*
 * Reads the list of providers from the JSON that is embedded in the program and answers lookups
 * from it.
 */
#include "ai/models/providers.h"

#include <algorithm>
#include <span>

#include "base/embedded.h"

std::span<const base::EmbeddedFile> ModelProviderFile();

namespace ai {

const std::vector<Provider>& Providers() {
    // Parsed on the first call only, which C++ guards against concurrent threads. The list then
    // stays unchanged, so pointers from FindProvider() remain valid while the program runs.
    static const auto providers = json::To<std::vector<Provider>>(json::Parse(ModelProviderFile().front().bytes));
    return providers;
}

const Provider* FindProvider(std::string_view key) {
    const auto found = std::ranges::find(Providers(), key, &Provider::key);
    return found == Providers().end() ? nullptr : &*found;
}

std::vector<std::string> EmbeddingProviders() {
    std::vector<std::string> keys;
    for (const Provider& provider : Providers())
        if (!provider.embeddingModel.empty()) keys.push_back(provider.key);
    return keys;
}

bool TakesImages(std::string_view provider, std::string_view model) {
    const Provider* const known = FindProvider(provider);
    return !known || std::ranges::find(known->textOnly, model) == known->textOnly.end();
}

}  // namespace ai
