#include "ai/knowledge/keyword_index.h"

#include <gtest/gtest.h>

#include "ai/knowledge/terms.h"
#include "storage/test_database.h"

namespace ai {
namespace {

using Ids = std::vector<std::int64_t>;

TEST(Terms, AreWordsAndPairsOfCharacters) {
    using Texts = std::vector<std::string>;
    EXPECT_EQ(TermsOf("How do I restart nginx?"), (Texts{"How", "I", "do", "nginx", "restart"}));
    EXPECT_EQ(TermsOf("重启nginx服务"), (Texts{"nginx", "服务", "重启"}));
    EXPECT_EQ(TermsOf("数据库。"), (Texts{"据库", "数据"}));
    EXPECT_EQ(TermsOf(" \"*- 。"), Texts());
    EXPECT_TRUE(HoldsAllTerms("To restart Nginx, ask.", "RESTART nginx"));
    EXPECT_FALSE(HoldsAllTerms("To restart it", "restart nginx"));
    EXPECT_FALSE(HoldsAllTerms("anything", "?!"));
}

TEST(KeywordIndex, FindsTheWordsOfOneBase) {
    const storage::TestDatabase home;
    const auto file = home.Folder() / "fts" / "fts.db";
    KeywordIndex index(file);
    EXPECT_FALSE(index.Has("p/1"));
    const std::vector<Chunk> chunks = {{0, "The server restarts by itself."},
                                       {1, "数据库在夜间备份"},
                                       {2, "Backups of the server's \"database\" run at night"}};
    index.Index("p/1", {{7, "the server of an older version"}});
    index.Index("p/1", chunks);
    index.Index("q/1", chunks);
    EXPECT_EQ(index.Find("p/1", "server night", 5), (Ids{2, 0}));
    EXPECT_EQ(index.Find("p/1", "server night", 1), Ids{2});
    EXPECT_EQ(index.Find("p/1", "备份", 5), Ids{1});
    EXPECT_EQ(index.Find("p/1", "份备", 5), Ids());
    for (const char* hostile : {"", "\"", "content:x OR *", "NEAR(a b)", "base"})
        EXPECT_EQ(index.Find("p/1", hostile, 5), Ids()) << hostile;

    index.Remove("p/1");
    EXPECT_FALSE(index.Has("p/1"));
    EXPECT_EQ(KeywordIndex(file).Find("q/1", "night", 5), Ids{2});
}

}  // namespace
}  // namespace ai
