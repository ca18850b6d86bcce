#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// A feed as a workflow gets it, whatever format it was written in.
namespace triggers {

struct FeedPerson {
    std::string name;
    std::string email;

    bool empty() const { return name.empty() && email.empty(); }
    static constexpr std::string_view kJsonOptional[] = {"name", "email"};
};
BOOST_DESCRIBE_STRUCT(FeedPerson, (), (name, email))

struct FeedImage {
    std::string url;
    std::string title;

    bool empty() const { return url.empty() && title.empty(); }
    static constexpr std::string_view kJsonOptional[] = {"url", "title"};
};
BOOST_DESCRIBE_STRUCT(FeedImage, (), (url, title))

// A file that belongs to an item, such as a podcast's recording.
struct Enclosure {
    std::string url;
    std::string length;
    std::string type;
};
BOOST_DESCRIBE_STRUCT(Enclosure, (), (url, length, type))

// What a feed and its items have in common.
struct FeedPart {
    std::string title;
    std::string description;
    std::string link;
    std::string updated;        // as written in the document
    std::string updatedParsed;  // RFC 3339 in the feed's own time zone; "" when it can't be read
    std::string published;
    std::string publishedParsed;
    FeedPerson author;
    FeedImage image;
    std::vector<std::string> categories;
    std::map<std::string, std::vector<std::string>> dcExt;  // Dublin Core
    json::Object itunesExt;                                 // podcasts
    json::Object extensions;                                // other elements: by the namespace's prefix, then by name
    std::map<std::string, std::string> custom;

    static constexpr std::string_view kJsonOptional[] = {
        "title",           "description", "link",      "updated",    "updatedParsed", "published",
        "publishedParsed", "author",      "image",     "categories", "dcExt",         "itunesExt",
        "extensions",      "custom",      "content",   "guid",       "enclosures",  // of an item
        "feedLink",        "language",    "copyright", "generator"};
};
BOOST_DESCRIBE_STRUCT(FeedPart, (),
                      (title, description, link, updated, updatedParsed, published, publishedParsed, author, image,
                       categories, dcExt, itunesExt, extensions, custom))

struct FeedItem : FeedPart {
    std::string content;
    std::string guid;
    std::vector<Enclosure> enclosures;
};
BOOST_DESCRIBE_STRUCT(FeedItem, (FeedPart), (content, guid, enclosures))

struct Feed : FeedPart {
    std::string feedLink;
    std::string language;
    std::string copyright;
    std::string generator;
    std::vector<FeedItem> items;
    std::string feedType;  // "rss", "atom" or "json"
    std::string feedVersion;
};
BOOST_DESCRIBE_STRUCT(Feed, (FeedPart), (feedLink, language, copyright, generator, items, feedType, feedVersion))

// Something that was read from another system, and what the server told about it.
struct FeedDocument {
    std::string text;
    std::string address;   // that relative links start from
    std::string encoding;  // unless the document names its own
    // One that is cut off lacks the entry in which it ends.
    bool mayBeCutOff = false;
};

// Reads RSS, Atom and JSON Feed; throws Error for anything else. Documents come from anywhere, and some take the
// parsers much time or memory, so the server comes here only through feed_reader.h.
Feed ParseFeed(const FeedDocument& document);

}  // namespace triggers
