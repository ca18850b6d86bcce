#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace state {

// A setting that all members must have alike.
struct SharedSetting {
    std::string name;
    std::string value;
    bool isSecret = false;
};

// Compares this process's shared settings with those in other members' rows. A row holds a secret only as a salted,
// slow digest.
class Agreement {
public:
    explicit Agreement(std::vector<SharedSetting> settings) : settings_(std::move(settings)) {}

    // The settings as stored in this member's row. It reuses the salts seen in comparisons, so that members compute
    // fewer digests.
    std::string Text();
    // The first setting that differs from the row's, in words without a secret.
    std::optional<std::string> FindDifference(const std::string& text);

private:
    const std::string& Digest(const SharedSetting& setting, const std::string& salt);

    const std::vector<SharedSetting> settings_;
    std::map<std::string, std::map<std::string, std::string>> digests_;  // by name and salt
};

}  // namespace state
