#include "runs/live/start_request.h"

#include <gtest/gtest.h>

#include "runs/records/execution.h"

namespace runs {
namespace {

// A caller without a name must not act as the owner.
TEST(StartRequest, ARunWorksForTheOwnerUnlessSomebodyIsNamed) {
    const auto executor = [](std::optional<std::string> named) {
        const Execution record = RecordOf({.workflow = {.owner = "ann"}, .executor = std::move(named)});
        EXPECT_EQ(record.user, "ann");
        return record.executor;
    };
    EXPECT_EQ(executor(std::nullopt), "ann");
    EXPECT_EQ(executor("bob"), "bob");
    EXPECT_EQ(executor(""), "");
}

}  // namespace
}  // namespace runs
