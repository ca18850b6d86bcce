/*
 * Runs feed texts through the parsers and compares the results: fields, links, dates, mended
 * markup and the wording of failures. Parse calls ParseFeed with the flag for input that may be
 * cut off, Rss wraps a fragment in a channel titled News, and ItemOf joins the two for tests about
 * a single entry. Expected values are mostly exact texts, so a change in the quoting, spacing or
 * key order of the output fails here. Each test builds its own input and shares no state with the
 * others.
 */
#include "triggers/feeds/feed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ctime>

#include "accounts/test_accounts.h"
#include "triggers/feeds/feed_date.h"
#include "triggers/feeds/feed_reader.h"
#include "triggers/feeds/opml.h"

namespace triggers {
namespace {

using accounts::FailureOf;
using testing::HasSubstr;

// With mayBeCutOff set, a feed that ends inside an entry yields the entries before it instead of
// an error. A test that wants the error has to call ParseFeed itself.
Feed Parse(std::string text, std::string address = {}, std::string encoding = {}) {
    return ParseFeed(
        {.text = std::move(text), .address = std::move(address), .encoding = std::move(encoding), .mayBeCutOff = true});
}

// The root declares the prefixes, so a fragment can use them as they are. The iTunes namespace is
// bound to "p", which makes the tests depend on the namespace's address being recognised and not
// its usual prefix.
std::string Rss(const std::string& channel) {
    return R"(<rss version="2.0" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:media="http://search.yahoo.com/mrss/"
             xmlns:p="http://www.itunes.com/dtds/podcast-1.0.dtd" xmlns:content="http://purl.org/rss/1.0/modules/content/">
             <channel><title>News</title>)" +
           channel + "</channel></rss>";
}
// at(0) throws when no entry was found, so the test fails there instead of reading past the end.
FeedItem ItemOf(const std::string& item) { return Parse(Rss("<item>" + item + "</item>")).items.at(0); }

TEST(FeedTest, DatesAreReadAsFeedsWriteThem) {
    // Each pair holds the text in a feed and the date expected of it. An offset is kept, not
    // converted: EST becomes -05:00. Without a zone the time counts as UTC, without a time it is
    // midnight, and fractions of a second are dropped. Two-digit years fall in either century: 26
    // is 2026, 98 is 1998. A date that can't exist, such as 30 February or hour 25, gives "" and
    // doesn't roll over to the next day.
    const std::pair<const char*, const char*> cases[] = {
        {"Mon, 02 Mar 2026 09:05:07 +0100", "2026-03-02T09:05:07+01:00"},
        {"2 Mar 26 09:05 EST", "2026-03-02T09:05:00-05:00"},
        {"Monday, 02-Mar-98 09:05:07 GMT", "1998-03-02T09:05:07Z"},
        {"2026-03-02T09:05:07.123Z", "2026-03-02T09:05:07Z"},
        {"2026-03-02T09:05:07-0330", "2026-03-02T09:05:07-03:30"},
        {" 2026-03-02 09:05:07 ", "2026-03-02T09:05:07Z"},
        {"2026-03-02", "2026-03-02T00:00:00Z"},
        {"Sun, 30 Feb 2026 09:05:07 GMT", ""},
        {"2026-03-02T25:00:00Z", ""},
        {"yesterday", ""},
        {"", ""},
    };
    for (const auto& [text, date] : cases) EXPECT_EQ(FeedDate(text), date) << text;
}

TEST(FeedTest, RssItemsGiveWhatTheirElementsSay) {
    const FeedItem item = ItemOf(R"(
        <title>Caf&#233; &amp; more</title><link>https://a.example/1?x=1&amp;y=2</link><guid isPermaLink="false">7</guid>
        <description><![CDATA[<b>bold</b> & plain]]></description><content:encoded>&lt;p&gt;all&lt;/p&gt;</content:encoded>
        <dc:creator>Ada</dc:creator><dc:date>2026-03-02T09:05:07Z</dc:date><category>one</category><category>two</category>
        <enclosure url="https://a.example/1.png" length="5" type="image/png"/>
        <p:duration>3:05</p:duration><media:credit role="author">Bob</media:credit><comments>https://a.example/c</comments>)");
    // References are decoded once, both the numeric &#233; and the named &amp;.
    EXPECT_EQ(item.title, "Café & more");
    EXPECT_EQ(item.link, "https://a.example/1?x=1&y=2");
    EXPECT_EQ(item.description, "<b>bold</b> & plain");
    EXPECT_EQ(item.content, "<p>all</p>");
    EXPECT_EQ(item.guid, "7");
    EXPECT_EQ(item.author.name, "Ada");
    // There is no pubDate, so the date comes from dc:date, just as the author's name comes from
    // dc:creator.
    EXPECT_EQ(item.publishedParsed, "2026-03-02T09:05:07Z");
    EXPECT_EQ(item.categories, (std::vector<std::string>{"one", "two"}));
    // The entry has no image element; the enclosure supplies the address because its type begins
    // with "image/".
    EXPECT_EQ(item.image.url, "https://a.example/1.png");
    EXPECT_EQ(json::Text(item.itunesExt), R"({"duration":"3:05"})");
    // Extensions are kept by prefix, then by element name, each name with a list because an
    // element may be repeated. The dc, content and iTunes elements must not show up here a second
    // time.
    EXPECT_EQ(json::Text(item.extensions),
              R"({"media":{"credit":[{"name":"credit","value":"Bob","attrs":{"role":"author"},"children":{}}]}})");
    // An element without a prefix and without a field of its own is kept under its name.
    EXPECT_EQ(item.custom.at("comments"), "https://a.example/c");
}

TEST(FeedTest, EachFormatIsRecognised) {
    const std::pair<std::string, std::string> cases[] = {
        {Rss("<item><link>/1</link></item>"), "rss 2.0 https://a.example/1"},
        {"\n\n <?xml version='1.0'?>" + Rss("<item><guid>https://a.example/1</guid></item>"),
         "rss 2.0 https://a.example/1"},
        {R"(<rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#" xmlns="http://purl.org/rss/1.0/">
            <channel><title>News</title></channel><item><title>x</title><link>https://a.example/1</link></item></rdf:RDF>)",
         "rss 1.0 https://a.example/1"},
        {R"(<feed xmlns="http://www.w3.org/2005/Atom" xml:base="https://b.example/"><title>News</title>
            <entry><link rel="edit" href="/edit"/><link href="1"/></entry></feed>)",
         "atom 1.0 https://b.example/1"},
        {R"(<a:feed xmlns:a="http://www.w3.org/2005/Atom"><a:title>News</a:title>
            <a:entry><a:link href="1"/></a:entry></a:feed>)",
         "atom 1.0 https://a.example/1"},
        {R"({"version":"https://jsonfeed.org/version/1.1","title":"News","items":[{"id":1,"url":"https://a.example/1"}]})",
         "json 1.1 https://a.example/1"},
    };
    for (const auto& [text, expected] : cases) {
        const Feed feed = Parse(text, "https://a.example/feed.xml");
        EXPECT_EQ(feed.title, "News") << text;
        ASSERT_EQ(feed.items.size(), 1u) << text;
        EXPECT_EQ(feed.feedType + " " + feed.feedVersion + " " + feed.items[0].link, expected) << text;
    }
    // An address, a web page, other JSON and an empty text all have to end in the same message.
    for (const char* text :
         {"HTTP://a.example", "<html><body>Moved</body></html>", "<!DOCTYPE html><meta><p>", "{\"a\": 1}", ""})
        EXPECT_EQ(FailureOf([&] { Parse(text); }), "requestError.invalidParams: Failed to detect feed type") << text;
}

TEST(FeedTest, BrokenFeedsAreMended) {
    const FeedItem item = ItemOf(
        "<title>Caf&eacute; &nonsense; A&B</title><link>https://a.example/?a=1&b=2</link>"
        "<description><![CDATA[a & b &eacute;]]></description>");
    // XML itself doesn't define &eacute;, an HTML entity, yet it is decoded. An unknown name and a
    // bare "&" stay as they were written.
    EXPECT_EQ(item.title, "Café &nonsense; A&B");
    EXPECT_EQ(item.link, "https://a.example/?a=1&b=2");
    // Nothing is a reference inside CDATA, so the mending must leave that text alone.
    EXPECT_EQ(item.description, "a & b &eacute;");
    // XML 1.0 doesn't allow the character \x01; it is dropped and the space after it stays.
    const FeedItem damaged = ItemOf("<title>a\x01 b</title><link>https://a.example/?a=1&amp;b=2</link>");
    EXPECT_EQ(damaged.title, "a b");
    EXPECT_EQ(damaged.link, "https://a.example/?a=1&b=2");
    EXPECT_EQ(ItemOf("<description>so <b>bold</b></description>").description, "so <b>bold</b>");
    // The document names no encoding, so the one passed in decides: \xE9 is "é" in ISO-8859-1. In
    // the next case the XML declaration names it.
    EXPECT_EQ(Parse("<rss><channel><title>Caf\xE9</title></channel></rss>", "", "iso-8859-1").title, "Café");
    EXPECT_EQ(
        Parse("<?xml version='1.0' encoding='windows-1251'?><rss><channel><title>\xCC\xE8\xF0</title></channel></rss>")
            .title,
        "Мир");
    // 44 is the length of the expected text, so whatever detail follows it isn't compared.
    EXPECT_EQ(FailureOf([] { Parse("<"); }).substr(0, 44), "requestError.invalidParams: XML syntax error");
}

TEST(FeedTest, BlanksInATagTakeNoLonger) {
    // std::clock counts processor time, so waiting for other processes isn't measured. A scan that
    // started anew at each of the 500,000 blanks would need some 10^11 steps and miss the limit of
    // one second.
    const std::clock_t begin = std::clock();
    EXPECT_EQ(ItemOf("<title" + std::string(500'000, ' ') + ", x>late</title>").title, "late");
    EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC);
}

TEST(FeedTest, AFeedThatIsCutOffLacksOnlyTheEntryInWhichItEnds) {
    const std::string item = "<item><title>whole</title><link>https://a.example/1</link></item>\n";
    // The CDATA of the second entry holds "</rss>" and "<b>", which a plain search for tags would
    // take for real ones.
    const std::string whole =
        Rss(item + "<item><title>half</title><description><![CDATA[</rss> <b>]]></description><x/></item>");
    const std::size_t second = whole.rfind("<item>");
    // The shortest length at which the second entry is whole; one character less and only the
    // first may be returned.
    const std::size_t end = whole.rfind("</item>") + std::string_view("</item>").size();
    for (std::size_t length = second; length <= whole.size(); ++length) {
        const std::vector<FeedItem> items = Parse(whole.substr(0, length)).items;
        ASSERT_EQ(items.size(), length < end ? 1u : 2u) << whole.substr(0, length);
        EXPECT_EQ(items[0].title, "whole");
    }
    const std::string atom = "<feed><entry><id>1</id></entry><entry><id>22</id></entry></feed>";
    // The cut falls between the two digits of the id 22. Keeping the entry would report it with
    // the id "2", so it has to be dropped.
    EXPECT_EQ(Parse(atom.substr(0, atom.find("2</id>"))).items.size(), 1u);
    // Where nobody reads it again, that is a failure.
    EXPECT_THAT(FailureOf([&] { ParseFeed({.text = "<feed>\n<entry>\n<id>1</id>"}); }), HasSubstr("on line 3"));
}

TEST(FeedTest, AWrongTagHidesNoOtherEntries) {
    const std::string others = "<item><title>last</title><link>https://a.example/9</link></item>";
    // Each pair holds a description as written and as expected. Elements left open are closed, a
    // closing tag that matches nothing is dropped, a "<" that begins no whole tag stays text, and
    // attributes get quotes, with "" for a missing value. An "</item>" inside a comment or a
    // processing instruction doesn't end the entry.
    const std::pair<std::string, std::string> cases[] = {
        {"one<br>two", "one<br/>two"},
        {"<p>one<p>two", "<p>one<p>two</p></p>"},
        {"<b><i>one</b></i> two</u>", "<b><i>one</i></b> two"},
        {"a <b and 1 < 2 <3", "a <b and 1 < 2 <3"},
        {"<a href=https://b.example/?x=1&y=2 download\n title='a > b'>one</a>",
         "<a href=\"https://b.example/?x=1&amp;y=2\" download=\"\" title=\"a &gt; b\">one</a>"},
        {"<!-- </item> --><?x </item>?>one<br clear=all>", "<!-- </item> --><?x </item>?>one<br clear=\"all\"/>"},
    };
    for (const auto& [broken, mended] : cases) {
        const Feed feed = Parse(Rss("<item><description>" + broken + "</description></item>" + others + others));
        ASSERT_EQ(feed.items.size(), 3u) << broken;
        EXPECT_EQ(feed.items[0].description, mended);
        EXPECT_EQ(feed.items[2].title, "last") << broken;
    }
    // Four <item> tags, the first and third never closed.
    const Feed feed = Parse(Rss("<item><title>first" + others + "<item><title>a</title>" + others));
    EXPECT_EQ(feed.items.size(), 4u) << "each begins a new entry";
    EXPECT_EQ(Parse("<feed><entry><id>1</id><entry><id>2</id></entry></feed>").items.size(), 2u);
}

TEST(FeedTest, EntitiesReachNoFilesAndDontGrow) {
    // The declarations name a file, nest entities so that x would grow to 8 * 8 * 10 = 640
    // characters, and name a file through a parameter entity.
    const std::string attacks[] = {
        R"(<!ENTITY x SYSTEM "file:///etc/passwd">)",
        R"(<!ENTITY a "aaaaaaaaaa"><!ENTITY b "&a;&a;&a;&a;&a;&a;&a;&a;"><!ENTITY x "&b;&b;&b;&b;&b;&b;&b;&b;">)",
        R"(<!ENTITY % p SYSTEM "file:///etc/passwd"> %p;)",
    };
    for (const std::string& entities : attacks) {
        const Feed feed = Parse("<!DOCTYPE rss [" + entities + "]>" + Rss("<description>&x;</description>"));
        EXPECT_EQ(feed.title, "News");
        // The reference stays in the text as it was written, and the title shows that the rest of
        // the feed is still read.
        EXPECT_EQ(feed.description, "&x;") << entities;
    }
}

TEST(FeedTest, ListsOfFeedsAreReadAndWritten) {
    const OPML list(R"(<opml version="2.0"><head><ownerName>Ada</ownerName></head><body>
        <outline text="Direct" xmlUrl="https://a.example/1" category=""/>
        <outline text="Group"><outline xmlUrl="https://a.example/2"/><outline><outline xmlUrl="https://a.example/3"/></outline>
        </outline></body></opml>)");
    // The third address stands in a group within a group, one level deeper than Feeds looks.
    EXPECT_EQ(list.Feeds(), (std::vector<std::string>{"https://a.example/1", "https://a.example/2"}));
    // The empty category is gone, while the head's title and the texts of outlines are written
    // though the input lacks them.
    EXPECT_EQ(list.XML(), R"(<?xml version="1.0" encoding="UTF-8"?>
<opml version="2.0">
	<head>
		<title></title>
		<ownerName>Ada</ownerName>
	</head>
	<body>
		<outline text="Direct" xmlUrl="https://a.example/1"/>
		<outline text="Group">
			<outline text="" xmlUrl="https://a.example/2"/>
			<outline text="">
				<outline text="" xmlUrl="https://a.example/3"/>
			</outline>
		</outline>
	</body>
</opml>
)");
    // Reading the output and writing it again must change nothing.
    EXPECT_EQ(OPML(list.XML()).XML(), list.XML());
    EXPECT_EQ(FailureOf([] { OPML("<rss/>"); }), "requestError.invalidParams: expected element type <opml>");
}

TEST(FeedTest, SourcesAreSplitAsPeopleWriteThem) {
    using Sources = std::vector<std::string>;
    // A comma stays in a source when ";" has done the splitting, and a separator at the end gives
    // no empty source. An address whose query holds both signs stays whole, and so does a feed
    // given as text, in spite of its blanks.
    const std::pair<const char*, Sources> cases[] = {
        {"https://a", {"https://a"}},
        {"https://a, https://b", {"https://a", "https://b"}},
        {"https://a;https://b,c;", {"https://a", "https://b,c"}},
        {"https://a,https://b", {"https://a", "https://b"}},
        {"https://a/?tags=x,y;z", {"https://a/?tags=x,y;z"}},
        {" https://a \nhttps://b\r\n\nhttps://c?x=1;y", {"https://a", "https://b", "https://c?x=1;y"}},
        {"<rss version='2.0'> </rss>", {"<rss version='2.0'> </rss>"}},
        {" ,", {}},
    };
    for (const auto& [text, sources] : cases) EXPECT_EQ(SplitSources(text), sources) << text;
}

}  // namespace
}  // namespace triggers
