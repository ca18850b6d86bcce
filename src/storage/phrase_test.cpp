/*
 * Holds Phrase against SQLite's own full-text index, so that the two can't drift apart. Each case
 * asks IsIn and then the index about the same text, and both must give the expected answer. A
 * second test pins the terms that Listed builds for long and short last words.
 */
#include "storage/phrase.h"

#include <gtest/gtest.h>

#include "storage/test_database.h"

namespace storage {
namespace {

TEST(Phrase, IsFoundWhereTheIndexFindsIt) {
    const struct {
        std::string text;
        std::string words;
        bool found;
    } cases[] = {
        {"Order intake done", "ORD", true},
        {"Order intake done", "take", false},
        {"Order intake done", "order in", true},
        {"Order intake done", "ord intake", false},
        {"Order intake done", "order done", false},
        {"no no no bread", "no no br", true},
        {"ada@example.org, 12.5", "example org-12", true},
        {"Grüße aus Köln", "aus koln", true},
        {"ПРИВЕТ—мир", "привет ми", true},
        {"订单，完成", "完", true},
        {"订单，完成", "单", false},
        {"Order", "!?", false},
        {"", "a", false},
    };
    const TestDatabase home;
    home.Open()->Write([&](Connection& connection) {
        connection.Execute("create virtual table words using fts5(text)");
        for (const auto& one : cases) {
            SCOPED_TRACE(one.words + " in " + one.text);
            EXPECT_EQ(Phrase(one.words).IsIn(one.text), one.found);
            // The row number stays the same, so the table holds just this case's text and the
            // count is 0 or 1.
            connection.Execute("replace into words(rowid, text) values(1, ?)", one.text);
            EXPECT_EQ(connection.Value<bool>("select count(*) from words(?)", '"' + one.words + "\"*"), one.found);
        }
    });
}

TEST(Phrase, IsCutToTheIndexedPrefix) {
    EXPECT_EQ(Phrase("Order, intake").Listed(), R"("order int"*)");
    EXPECT_EQ(Phrase("мой ПРИВЕТ").Listed(), R"("мой при"*)");
    // Two characters are one fewer than the indexed prefix, so "in" is left out and the term ends
    // without a star.
    EXPECT_EQ(Phrase("Order in").Listed(), R"("order")");
    EXPECT_EQ(Phrase("in").Listed(), "");
}

}  // namespace
}  // namespace storage
