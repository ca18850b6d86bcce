#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/page.h"
#include "config/catalogues.h"
#include "workflows/binding.h"
#include "workflows/bindings/published_api.h"

namespace workflows {

// Which published workflows a list shows; an empty member doesn't narrow it.
struct ApiFilter {
    std::string project;  // required
    std::string name;     // contained in the name, as `function` in the function
    std::string module;
    std::string function;
    std::optional<bool> enabled;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};

// The published addresses. Each belongs to a workflow that an API node starts, and follows that node's settings.
class PublishedApis final : public Binding {
public:
    PublishedApis(storage::Databases& databases, const config::Catalogues& texts)
        : databases_(databases), texts_(texts) {}

    std::vector<std::string> GetAPIModuleList(std::string_view project);
    // Newest first.
    accounts::Page<API> GetAPIListV2(const ApiFilter& filter);

    void Check(Change& change) override;
    void Write(storage::Connection& connection, const Change& change) override;
    void PassOn(storage::Connection& connection) override { NameAuthors(connection, "api"); }

private:
    storage::Databases& databases_;
    const config::Catalogues& texts_;
};

}  // namespace workflows
