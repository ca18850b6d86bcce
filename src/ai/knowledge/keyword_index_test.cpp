/*
 * Checks how a question is split into terms and numbers, and what KeywordIndex finds by them, in
 * which order, after deletions and after damage. The tests of the index work on real files in the
 * folder of a TestDatabase. Most search by way of the helper Find, which passes on the ids alone.
 * With None as the source of chunks, a hit proves that the index itself held the base; All stands
 * for a base that can still supply them.
 */
#include "ai/knowledge/keyword_index.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include "ai/knowledge/terms.h"
#include "storage/sqlite/sqlite_connection.h"
#include "storage/test_database.h"

namespace ai {
namespace {

using Ids = std::vector<std::int64_t>;

TEST(Terms, AreWordsAndPairsOfCharacters) {
    using Texts = std::vector<std::string>;
    // Common words are dropped, and a repeated one counts once.
    EXPECT_EQ(TermsOf("How do I restart Nginx? Restart!"), (Texts{"nginx", "restart"}));
    EXPECT_EQ(TermsOf("Как это работает?"), Texts{"работает"});
    EXPECT_EQ(TermsOf("How are you?"), Texts());
    // A change of script parts words without a blank. The terms come sorted by their bytes, not in
    // the order of the question.
    EXPECT_EQ(TermsOf("重启nginx服务"), (Texts{"nginx", "服务", "重启"}));
    // Three characters give two overlapping pairs.
    EXPECT_EQ(TermsOf("数据库。"), (Texts{"据库", "数据"}));
    EXPECT_EQ(TermsOf(" \"*- 。"), Texts());
}

TEST(Terms, NumbersAreReadInTheWaysInWhichPeopleWriteThem) {
    using Numbers = std::vector<std::vector<std::string>>;
    // One number, three ways: as written, with blanks for the signs, and joined.
    EXPECT_EQ(NumbersIn("Price of BK-65440?"), (Numbers{{"bk-65440", "bk 65440", "bk65440"}}));
    // Letters and digits are parted even where no sign stands between them. Neither A7 nor 15 is
    // taken for a number.
    EXPECT_EQ(NumbersIn("XR500 / 12.40.7, (A7) for 15 people"),
              (Numbers{{"12.40.7", "12 40 7", "12407"}, {"xr500", "xr 500", "xr500"}}));
    // A non-breaking hyphen joins a number like a plain one, and the Chinese characters around it
    // don't belong to it.
    EXPECT_EQ(NumbersIn("型号BK\u201165440多少钱"), (Numbers{{"bk\u201165440", "bk 65440", "bk65440"}}));
    EXPECT_EQ(NumbersIn("How do I restart it? -./"), Numbers());
}

const std::vector<Chunk> kChunks = {{0, "The server restarts by itself."},
                                    {1, "数据库在夜间备份"},
                                    {2, "Backups of the server's \"database\" run at night"}};

std::vector<Chunk> None() { return {}; }
std::vector<Chunk> All() { return kChunks; }

Ids Find(KeywordIndex& index, const std::string& base, std::string_view query, std::size_t count,
         const std::function<std::vector<Chunk>()>& chunks) {
    Ids ids;
    for (const WordMatch& one : index.Find(base, query, count, chunks)) ids.push_back(one.chunk);
    return ids;
}

TEST(KeywordIndex, FindsTheWordsOfOneBase) {
    const storage::TestDatabase home;
    // The inner folder is not there yet, so the index has to make it.
    const auto file = home.Folder() / "fts" / "fts.db";
    KeywordIndex index(file);
    EXPECT_EQ(Find(index, "p/1", "server", 5, None), Ids());
    // Chunk 7 holds "server" too and would turn up below if the second call added to the first
    // instead of replacing it.
    index.Index("p/1", {{7, "the server of an older version"}});
    index.Index("p/1", kChunks);
    // Chunk 2 holds both words and chunk 0 only one.
    EXPECT_EQ(Find(index, "p/1", "server night", 5, None), (Ids{2, 0}));
    EXPECT_EQ(Find(index, "p/1", "server night", 1, None), Ids{2});
    EXPECT_EQ(Find(index, "p/1", "备份", 5, None), Ids{1});
    // The same two characters in the other order are no match.
    EXPECT_EQ(Find(index, "p/1", "份备", 5, None), Ids());
    // Signs and operators of the query language, and the name of a column, must neither fail nor
    // match.
    for (const char* hostile : {"", "\"", "content:x OR *", "NEAR(a b)", "base"})
        EXPECT_EQ(Find(index, "p/1", hostile, 5, None), Ids()) << hostile;

    // The first search of a missing base indexes it. Below, a second index on the same file finds
    // it without being given any chunks.
    EXPECT_EQ(Find(index, "q/1", "night", 5, All), Ids{2});
    index.Remove("p/1");
    EXPECT_EQ(Find(index, "p/1", "night", 5, None), Ids());
    KeywordIndex opened(file);
    EXPECT_EQ(Find(opened, "q/1", "night", 5, None), Ids{2});
}

TEST(KeywordIndex, KeepsNoWordOfADeletedBase) {
    const storage::TestDatabase home;
    const auto file = home.Folder() / "fts.db";
    KeywordIndex index(file);
    index.Index("p/1", kChunks);
    index.Index("p/2", {{0, "planted words"}});
    index.Index("p/3", {{0, "planted, too"}});
    index.Remove("p/2");
    index.KeepOnly({"p/1"});
    EXPECT_EQ(Find(index, "p/3", "planted", 5, None), Ids());
    EXPECT_EQ(Find(index, "p/1", "night", 5, None), Ids{2});
    storage::SqliteConnection connection(file, storage::SqliteConnection::Use::Read);
    // FTS5 keeps its index in this table, where the words of deleted rows stay until they are
    // merged away.
    EXPECT_EQ(connection.Value<std::int64_t>("select count(*) from chunk_data where instr(block, 'planted')"), 0);
}

TEST(KeywordIndex, TellsWhetherAPassageIsAboutTheQuestion) {
    const storage::TestDatabase home;
    KeywordIndex index(home.Folder() / "fts.db");
    index.Index("p/1", {{0, "The server sends emails, and the costs are shown."},
                        {1, "Type the password of the server."},
                        {2, "The server's certificate lasts for a year."}});
    index.Index("p/2", {{0, "A certificate of another base, with a password"}});
    // Of three passages, a word is rare if one holds it. "server" is the whole question and so
    // tells although all three hold it; with "address" it is one of two and common. Equal matches
    // come in order of length, the shortest passage first.
    for (const auto& [question, matches] : std::initializer_list<std::pair<const char*, std::vector<WordMatch>>>{
             {"When must I renew the certificate?", {{2, true}}},
             {"server", {{1, true}, {2, true}, {0, true}}},                     // holds all of it
             {"server address", {{1, false}, {2, false}, {0, false}}},          // which every passage speaks of
             {"What are the costs of milk, bread and butter?", {{0, false}}}})  // one word among four
        EXPECT_EQ(index.Find("p/1", question, 5, None), matches) << question;
}

TEST(KeywordIndex, WhatHardlyAnyOtherPassageHoldsComesFirst) {
    const storage::TestDatabase home;
    KeywordIndex index(home.Folder() / "fts.db");
    std::vector<Chunk> chunks;
    for (int at = 0; at < 40; ++at)
        chunks.push_back(
            {at, fmt::format("Article Price\nBK-{} Thermometer Terra {}\nXR{} Lamp", 7000 + at, at, 500 + at)});
    index.Index("p/1", chunks);
    // Every chunk holds these words, so only the number can single out chunk 31, which has both
    // BK-7031 and XR531.
    const std::string talk = "my brother wants a thermometer like the Terra, or a lamp, and asks for the price of ";
    for (const std::string number : {"BK-7031", "bk 7031", "BK7031", "XR-531", "xr531"})
        for (const std::string& question : {number, talk + number}) {
            const auto found = index.Find("p/1", question, 5, None);
            ASSERT_FALSE(found.empty()) << question;
            EXPECT_EQ(found[0], (WordMatch{31, true, 1})) << question;
            EXPECT_EQ(found.size() > 1 ? found[1].numbers : 0, 0) << question;
        }
}

// Its first page says what the file is and which tables it has, and the rest holds the words.
TEST(KeywordIndex, ADamagedFileIsMadeAnew) {
    // How many bytes at the beginning stay as they are: none, or the first 4096.
    for (const std::size_t sound : {0, 4096})
        for (const bool is_open : {false, true}) {
            const storage::TestDatabase home;
            const auto file = home.Folder() / "fts.db";
            auto index = std::make_unique<KeywordIndex>(file);
            index->Index("p/1", kChunks);
            if (!is_open) index.reset();
            else storage::SqliteConnection(file, storage::SqliteConnection::Use::Write).EmptyLog();
            const std::size_t size = std::filesystem::file_size(file);
            // Opened for reading and writing, the file is not cut off, so it keeps its size and an
            // open index keeps looking at the same file.
            std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp(sound)
                << std::string(size - sound, 'x');
            if (!index) index = std::make_unique<KeywordIndex>(file);
            // The new file is empty, so the chunks have to come from All.
            EXPECT_EQ(Find(*index, "p/1", "night", 5, All), Ids{2}) << sound << is_open;
        }
}

}  // namespace
}  // namespace ai
