#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "accounts/data_owners.h"
#include "accounts/page.h"
#include "workflows/custom_apps/custom_app.h"

namespace workflows {

// The kinds of nodes that people wrote themselves.
class CustomApps final : public accounts::DataOwner {
public:
    explicit CustomApps(storage::Databases& databases) : databases_(databases) {}

    // Returns the new id. Throws storage::DuplicateKey when the project has a node with this uid. So does sharing one
    // with all projects when another project shares a node with its uid, or has done so.
    std::int64_t AddCustomApp(CustomApp app);
    // Writes all that its author can change, except for the status.
    void UpdateCustomApp(const CustomApp& app);
    void SetStatus(std::int64_t id, int status);
    void DeleteCustomApp(std::int64_t id);
    // Whether there are workflows with it, in any project that can have them.
    bool IsUsed(const CustomApp& app);
    // Those whose author has left become their project's owner's; public ones of deleted projects become the built-in
    // administrator's. Nobody else could change them.
    void PassOn(storage::Connection& connection) override;

    std::optional<CustomApp> GetCustomAppById(std::int64_t id);
    // The one that the project's documents mean.
    std::optional<CustomApp> GetCustomAppByUid(const std::string& project, const std::string& uid);
    // The same, or what the project's documents once meant: a kind that was deleted or isn't shared any more is
    // switched off, and has only its name.
    std::optional<CustomApp> GetKnownCustomApp(const std::string& project, const std::string& uid);

    struct Query {
        std::string category;  // "": any
        int status = -1;       // negative: any
        std::string keyword;
    };
    // What the project can choose, newest first. What a disabled account shares isn't offered, and goes on working.
    accounts::Page<CustomApp> GetCustomAppList(const std::string& project, const Query& query, std::int64_t limit,
                                               std::int64_t offset);
    // The enabled ones of these, by category and name.
    std::vector<CustomApp> GetCustomAppTemplates(const std::string& project);

private:
    storage::Databases& databases_;
};

}  // namespace workflows
