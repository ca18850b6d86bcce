#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace agents {

// Which version a conversation has last read, made or changed of each thing that people change, too. What its model
// sends comes from that one, and not from what others have made of it since.
class SeenVersions {
public:
    // What tools have answered long ago, the oldest first. It is only asked for when nothing else tells.
    using Earlier = std::function<std::vector<std::string>()>;
    explicit SeenVersions(Earlier earlier = {}) : earlier_(std::move(earlier)) {}
    // For a helper, whose task may hold what its leader has seen. The leader learns nothing of what the helper sees.
    explicit SeenVersions(std::shared_ptr<SeenVersions> leader) : leader_(std::move(leader)) {}

    // Takes what the model has been told. An answer about one thing begins with its id and ends with the version, so
    // that these outlast a cut in the middle of a long document. Any other text has no effect.
    void Note(std::string_view answer);

    // For a request that replaces it, which is refused unless this is still the current version. When the conversation
    // has never seen it, that is none: it has to be read first.

    // Workflows count their versions.
    std::int64_t OfWorkflow(std::int64_t id);
    // Forms, agents, skills and snippets have a digest.
    std::string DigestOf(const std::string& id);

private:
    struct Thing {
        bool hasDigest = false;  // or else it is a workflow
        std::string id;
        auto operator<=>(const Thing&) const = default;
    };
    using Versions = std::map<Thing, std::string>;

    static void Take(std::string_view answer, Versions& versions);
    std::optional<std::string> Find(const Thing& thing);

    std::mutex mutex_;
    Earlier earlier_;
    const std::shared_ptr<SeenVersions> leader_;
    Versions versions_;
};

}  // namespace agents
