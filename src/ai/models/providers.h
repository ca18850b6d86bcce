#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace ai {

// A company or program that offers language models, as providers.json beside this file describes it; the editor reads
// the same file.
struct Provider {
    std::string key;
    std::string name;                 // as people know it
    std::string protocol = "openai";  // also "anthropic", "gemini" and "ollama"
    std::string setting;              // the name of the setting that replaces its address
    std::string url;
    bool needsKey = true;

    std::string defaultModel;
    std::string fastModel;              // empty: the default one
    std::string visionModel;            // the same
    std::vector<std::string> textOnly;  // the models that are known to take no images
    std::string embeddingModel;         // for knowledge bases, asked as OpenAI's whatever the protocol; empty: none
    int embeddingBatch = 64;            // how many texts that takes at once

    // What its requests hold beyond the protocol's own members.
    json::Object always;
    json::Object thinkingOn;
    json::Object thinkingOff;
    std::vector<std::string> alwaysThinking;  // models that refuse to be switched off
    bool thinksWithTools = true;
    bool demandsReasoning = false;  // wants the member beside tool calls even when the reasoning is lost
    bool takesTemperature = true;
    std::string maxTokensKey = "max_tokens";
};
BOOST_DESCRIBE_STRUCT(Provider, (),
                      (key, name, protocol, setting, url, needsKey, defaultModel, fastModel, visionModel, textOnly,
                       embeddingModel, embeddingBatch, always, thinkingOn, thinkingOff, alwaysThinking, thinksWithTools,
                       demandsReasoning, takesTemperature, maxTokensKey))

const std::vector<Provider>& Providers();
// nullptr for an unknown one.
const Provider* FindProvider(std::string_view key);

// The keys of those with a model for knowledge bases.
std::vector<std::string> EmbeddingProviders();

// Whether a model takes images. Unknown ones count as able.
bool TakesImages(std::string_view provider, std::string_view model);

}  // namespace ai
