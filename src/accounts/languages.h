#pragma once

#include <string>
#include <string_view>

#include "state/cache.h"
#include "storage/database.h"

namespace accounts {

// The language that each user chose, for texts that are written while no request of theirs runs.
class Languages {
public:
    Languages(storage::Databases& databases, state::Cache& cache) : databases_(databases), cache_(cache) {}

    // "en" when none is stored or can't be read.
    std::string GetLanguage(const std::string& user);
    void SetLanguage(const std::string& user, const std::string& language);

private:
    storage::Databases& databases_;
    state::Cache& cache_;
};

}  // namespace accounts
