#pragma once

#include "accounts/data_owners.h"

namespace server {

// The rows that projects have in any table: they go by themselves once the project is deleted. It comes last on the
// list of owners, so those of data that need more than that have done their part.
class ProjectRows final : public accounts::DataOwner {
public:
    explicit ProjectRows(storage::Databases& databases) : databases_(databases) {}

    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;

private:
    storage::Databases& databases_;
};

}  // namespace server
