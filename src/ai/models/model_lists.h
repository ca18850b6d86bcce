#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}

namespace ai {

struct OpenRouterModel {
    std::string id;
    std::string name;
    std::int64_t created = 0;  // Unix seconds
    std::string description;
};
BOOST_DESCRIBE_STRUCT(OpenRouterModel, (), (id, name, created, description))

// Asks providers which models they offer. All of these throw Error when a provider refuses or doesn't answer.
class ModelLists {
public:
    ModelLists(http::Client& client, const config::CmdFlag& flag) : client_(client), flag_(flag) {}

    // Those that this key may use.
    std::vector<std::string> ListKimiModels(const std::string& api_key);
    std::vector<OpenRouterModel> GetOpenRouterModels(const std::string& api_key);
    // Those of an Ollama server that talk; "" is the one in the settings.
    std::vector<std::string> ListLocalModels(std::string server_url);

private:
    json::Object Get(const std::string& url, const std::string& api_key);

    http::Client& client_;
    const config::CmdFlag& flag_;
};

}  // namespace ai
