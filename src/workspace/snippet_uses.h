/*
 * Declares the index from snippets to the workflows that run them, filled on each workflow change
 * and asked before a snippet is renamed or deleted.
 */
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "workflows/binding.h"

namespace workspace {

// Knows which workflows run which snippets. Follows every save.
class SnippetUses final : public workflows::Binding {
public:
    explicit SnippetUses(storage::Databases& databases) : databases_(databases) {}

    std::vector<std::int64_t> GetWorkflowIdsWithReferenceOperationBySnippet(std::string_view project,
                                                                            std::string_view filepath);

    void Write(storage::Connection& connection, const workflows::Change& change) override;

private:
    // Not owned; it must outlive this object.
    storage::Databases& databases_;
};

}  // namespace workspace
