#include "engine/parameters/escaping.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "engine/parameters/escaping_cases.h"

namespace engine {
namespace {

TEST(Escaping, AValueKeepsTheShapeOfATextAndArrivesAsItIs) {
    for (const std::string_view kind : {"json", "none", "url"}) {
        for (const auto& [text, value, result, is_refused] : EscapingCases(kind)) {
            const auto fill = [&, value = value] {
                return FillText(workflows::ParseTemplate(text), std::vector<std::string>(3, value),
                                kind == "json" ? "" : kind);
            };
            if (is_refused) EXPECT_THROW(fill(), base::Error) << text << " " << value;
            else EXPECT_EQ(fill(), result) << text << " " << value;
        }
    }
}

}  // namespace
}  // namespace engine
