#pragma once

#include <stop_token>
#include <string>
#include <vector>

#include "ai/knowledge/vectors.h"

namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}

namespace ai {

// A model that turns texts into vectors, and how to reach it.
struct EmbeddingModel {
    std::string provider;
    std::string name;
    std::string url;
    std::string apiKey = {};
    std::size_t batch = 64;  // how many texts it takes at once
};

class Embeddings {
public:
    Embeddings(http::Client& client, const config::CmdFlag& flag) : client_(client), flag_(flag) {}

    // The provider's model for this. Throws Error when it has none.
    EmbeddingModel ModelOf(const std::string& provider, const std::string& api_key) const;
    static EmbeddingModel OllamaModel(std::string server_url);

    // One vector for each text. Waits for several requests at once, and repeats those that fail for a moment. Throws
    // Error when one of them fails for good.
    Vectors Embed(const EmbeddingModel& model, const std::vector<std::string>& texts, const std::stop_token& stop);

private:
    http::Client& client_;
    const config::CmdFlag& flag_;
};

}  // namespace ai
