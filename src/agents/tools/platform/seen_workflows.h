#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace agents {

// Which version of each workflow a conversation has last read, made or changed. A document that its model sends comes
// from that one, and not from what others have made of the workflow since.
class SeenWorkflows {
public:
    // What tools have answered long ago, the oldest first. It is only asked for when nothing else tells.
    using Earlier = std::function<std::vector<std::string>()>;
    explicit SeenWorkflows(Earlier earlier = {}) : earlier_(std::move(earlier)) {}

    // Takes what a tool has answered. It begins with the workflow's id and ends with the version, so that these outlast
    // a cut in the middle of a long document. Any other text has no effect.
    void Note(std::string_view answer);
    std::optional<std::int64_t> Find(std::int64_t workflow);

private:
    std::mutex mutex_;
    Earlier earlier_;
    std::map<std::int64_t, std::int64_t> versions_;
};

}  // namespace agents
