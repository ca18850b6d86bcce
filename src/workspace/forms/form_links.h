#pragma once

#include "workflows/binding.h"
#include "workspace/forms/forms.h"

namespace workspace {

// Knows which nodes show which forms. Follows every save.
class FormLinks final : public workflows::Binding {
public:
    explicit FormLinks(Forms& forms) : forms_(forms) {}

    void Check(workflows::Change& change) override;
    void Write(storage::Connection& connection, const workflows::Change& change) override;

private:
    Forms& forms_;
};

}  // namespace workspace
