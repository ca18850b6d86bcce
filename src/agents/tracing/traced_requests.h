#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "agents/loop/agent.h"

namespace agents {

// What one conversation has asked its model. Each request repeats the ones before it, so a message is kept and written
// down only once, and the trace of a long run takes little memory and time.
class TracedRequests {
public:
    struct Part;
    struct Request {
        std::string product;
        std::string model;
        std::vector<std::shared_ptr<Part>> messages;
        std::shared_ptr<Part> tools;
        std::size_t size = 0;      // of all messages, in bytes
        std::size_t newBytes = 0;  // of those that no earlier request had

        // As the model has read it, but for the secrets that its calls held. Only for the writer's thread.
        std::string Text() const;
    };
    Request Add(std::string_view product, std::string_view model, const Messages& messages,
                const std::vector<ai::ToolSchema>& tools);

private:
    std::vector<std::shared_ptr<Part>> messages_;
    std::shared_ptr<Part> tools_;
};

}  // namespace agents
