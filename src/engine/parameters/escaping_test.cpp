/*
 * Runs FillText over the shared cases of each kind of text and checks that a very long XML tag is
 * filled quickly. A kind with a slash is a Content-Type and goes through EscapingFor first; the
 * others name an escaping directly, except that "json" stands for the empty one.
 */
#include "engine/parameters/escaping.h"

#include <gtest/gtest.h>

#include <ctime>

#include "base/error.h"
#include "engine/parameters/escaping_cases.h"

namespace engine {
namespace {

TEST(Escaping, AValueKeepsTheShapeOfATextAndArrivesAsItIs) {
    for (const std::string_view kind :
         {"json", "none", "url", "application/x-www-form-urlencoded", "application/soap+xml", "Text/XML; charset=utf-8",
          "text/plain; charset=utf-8"}) {
        const bool is_content_type = kind.find('/') != kind.npos;
        const std::string_view escaping = is_content_type ? EscapingFor(kind) : kind == "json" ? "" : kind;
        for (const auto& [text, value, result, is_refused] : EscapingCases(kind)) {
            const auto fill = [&, value = value] {
                // FillText takes one value per expression from the front, so three copies serve
                // texts with up to three expressions.
                return FillText(workflows::ParseTemplate(text), std::vector<std::string>(3, value), escaping);
            };
            if (is_refused) EXPECT_THROW(fill(), base::Error) << text << " " << value;
            else EXPECT_EQ(fill(), result) << text << " " << value;
        }
    }
}

TEST(Escaping, ManyAttributesTakeNoLonger) {
    std::string value = "<a";
    for (int attribute = 0; attribute < 100'000; ++attribute) value += " a" + std::to_string(attribute) + "=''";
    value += "/>";
    // std::clock measures processor time, so waiting for other processes doesn't count. Comparing
    // each attribute with all earlier ones would take about five billion steps and miss the limit.
    const std::clock_t begin = std::clock();
    EXPECT_EQ(FillText(workflows::ParseTemplate("<x>{{v}}</x>"), {value}, "xml"), "<x>" + value + "</x>");
    EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC);
}

}  // namespace
}  // namespace engine
