#pragma once

#include <cstdint>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "ai/knowledge/vectors.h"

namespace http {
class Client;
}

namespace ai {

// A collection of vectors on a Qdrant server. The ids of its points are those of the chunks. All operations throw Error
// when the server refuses or can't be reached.
class QdrantCollection {
public:
    QdrantCollection(http::Client& client, std::string server_url, const std::string& name, std::stop_token stop);

    // In place of what it held.
    void Write(const Vectors& vectors);
    void Delete();
    // The nearest points; of `only` these, if it names some.
    std::vector<Nearest> Find(std::span<const float> wanted, std::size_t count,
                              const std::vector<std::int64_t>& only = {});

private:
    std::string Send(const char* method, const std::string& path, const std::string& body, bool may_be_missing = false);

    http::Client& client_;
    const std::string url_;
    const std::stop_token stop_;
};

}  // namespace ai
