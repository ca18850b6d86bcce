#pragma once

#include <chrono>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace http {
class Client;
}

// Reads feeds for the server. They come from anywhere, so a worker process parses them, with a limit on its memory.
namespace triggers {

// What a workflow gets of an entry.
struct FeedEntry {
    std::string feedTitle;
    std::string feedLink;
    std::string feedDescription;
    std::string feedAuthor;
    std::string title;
    std::string description;
    std::string link;
    std::string imgUrl;
    std::string imgTitle;
    std::string updated;  // "2026-03-02 09:05:07" in the feed's time zone, or ""
    std::string published;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(FeedEntry, (),
                      (feedTitle, feedLink, feedDescription, feedAuthor, title, description, link, imgUrl, imgTitle,
                       updated, published))

// An entry is new unless its `key` has been seen: its link, else its id, else its title and date. Some feeds give
// several entries the address of one page; such an entry has a longer key. Since the others come and go, whoever has
// seen an entry also notes the key that it has without them, or with them.
struct KnownEntry {
    std::string key;
    std::string otherKey;
    FeedEntry entry;
};
BOOST_DESCRIBE_STRUCT(KnownEntry, (), (key, otherKey, entry))

// A source is the address of a feed, beginning with "http", or the feed itself. A call takes a minute at most; it
// throws Error, with a Reason where one is known, when the feed can't be read.
class FeedReader {
public:
    FeedReader(http::Client& client, std::stop_token stop) : client_(client), stop_(std::move(stop)) {}

    // A `Feed` (feed.h) as JSON.
    json::Value Read(const std::string& source) const;
    std::vector<KnownEntry> Entries(const std::string& source) const;
    // The addresses of the feeds in an OPML document.
    std::vector<std::string> FeedsOf(const std::string& opml) const;

private:
    json::Value Ask(std::string_view question, const std::string& source) const;

    http::Client& client_;
    const std::stop_token stop_;
};

// The sources in a text that people have typed: separated by white space, else by ";", else by ",". An address may hold
// the last two itself.
std::vector<std::string> SplitSources(std::string_view text);

// Never returns when the arguments start this process as the worker. Call it first in main.
void ServeAsFeedParser(std::span<const char* const> arguments);

}  // namespace triggers
