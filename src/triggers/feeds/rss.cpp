/*
 * Turns an RSS tree, in its plain or its RDF form, into a Feed. ReadRss walks the root and the
 * channel and hands each item to Item. An element without a prefix is first looked up in a table
 * of plain texts, and what the table doesn't take goes to ReadCommon, which feed and items share;
 * most prefixed ones go to ReadExtension. FillFromExtensions comes last, once all the elements
 * have been gathered.
 */
#include "triggers/feeds/rss.h"

#include <re2/re2.h>

#include "base/text/values.h"
#include "triggers/feeds/feed_elements.h"

namespace triggers {
namespace {

// An element listed here never reaches ReadCommon, so a new row also keeps that element out of
// `custom`.
constexpr TextElement<Feed> kFeedTexts[] = {
    {"title", &Feed::title},         {"description", &Feed::description}, {"link", &Feed::link},
    {"pubDate", &Feed::published},   {"lastBuildDate", &Feed::updated},   {"language", &Feed::language},
    {"copyright", &Feed::copyright}, {"generator", &Feed::generator}};
constexpr TextElement<FeedItem> kItemTexts[] = {{"title", &FeedItem::title},
                                                {"description", &FeedItem::description},
                                                {"link", &FeedItem::link},
                                                {"pubDate", &FeedItem::published},
                                                {"guid", &FeedItem::guid}};

// "ada@example.com (Ada Lovelace)", "Ada Lovelace <ada@example.com>" or only one of the two.
FeedPerson Person(const std::string& text) {
    static const RE2 kBoth(R"(([^\s()<>]+@[^\s()<>]+)\s*\((.*)\))");
    static const RE2 kNameFirst(R"((.*?)\s*[<(]\s*([^\s()<>]+@[^\s()<>]+)\s*[>)])");
    static const RE2 kMail(R"([^\s@]+@[^\s@]+)");
    FeedPerson person;
    // The order matters when both parts look like mail addresses: "a@x (b@y)" fits both patterns,
    // and this one makes a@x the address and b@y the name.
    if (RE2::FullMatch(text, kBoth, &person.email, &person.name)) return person;
    if (RE2::FullMatch(text, kNameFirst, &person.name, &person.email)) return person;
    (RE2::FullMatch(text, kMail) ? person.email : person.name) = text;
    return person;
}

FeedImage Image(const xmlNode* element) {
    FeedImage image;
    xml::ForEachChild(element, [&](const xmlNode* child) {
        const std::string_view name = xml::NameOf(child).local;
        if (name == "url") image.url = xml::Text(child);
        if (name == "title") image.title = xml::Text(child);
    });
    return image;
}

// Elements that the feed and its items write alike.
void ReadCommon(FeedPart& part, const xmlNode* element, std::string_view name) {
    // The first image and the first author stay. A later author falls through to the last branch
    // and is kept in `custom` under its element's name, where again the first of a name stays.
    // That branch takes only elements without child elements, so a second image with a url inside
    // is dropped.
    if (name == "category") part.categories.push_back(xml::Text(element));
    else if (name == "image" && part.image.empty()) part.image = Image(element);
    else if ((name == "author" || name == "managingEditor" || name == "webMaster") && part.author.empty())
        part.author = Person(xml::Text(element));
    else if (!xml::FirstElement(element->children)) part.custom.emplace(name, xml::Text(element));
}

bool IsPicture(const Enclosure& file) { return file.type.starts_with("image/"); }

FeedItem Item(const xmlNode* item_element) {
    FeedItem item;
    // Stands in for a missing <link>. An atom:link replaces what a guid put here, while a guid
    // counts only as long as nothing is here yet, so the atom:link wins in either order.
    std::string other_link;
    xml::ForEachChild(item_element, [&](const xmlNode* element) {
        const xml::Name name = xml::NameOf(element);
        // Has to come before the test for other prefixes, or the content would be stored as an
        // extension.
        if (name.prefix == "content" && name.local == "encoded") {
            item.content = xml::Markup(element);
        } else if (!name.prefix.empty()) {
            if (name.prefix == "atom" && name.local == "link") other_link = xml::Attribute(element, "href");
            ReadExtension(item, element, name);
        } else if (name.local == "enclosure") {
            item.enclosures.push_back({.url = xml::Link(element, xml::Attribute(element, "url")),
                                       .length = xml::Attribute(element, "length"),
                                       .type = xml::Attribute(element, "type")});
            // The first picture among the enclosures becomes the image, unless the item already
            // has one.
            if (IsPicture(item.enclosures.back()) && item.image.empty()) item.image.url = item.enclosures.back().url;
        } else {
            // Its id is an address unless it says otherwise.
            if (name.local == "guid" && xml::Attribute(element, "isPermaLink") != "false" && other_link.empty())
                if (const std::string id = xml::Text(element); id.starts_with("http")) other_link = id;
            // A guid that was taken as a link above still gets here and fills the item's guid as
            // well.
            if (!ReadText(kItemTexts, item, element, name.local)) ReadCommon(item, element, name.local);
        }
    });
    // The choice comes before the resolving, so that a relative address from atom:link is
    // completed too.
    if (item.link.empty()) item.link = other_link;
    item.link = xml::Link(item_element, item.link);
    FillFromExtensions(item);
    return item;
}

std::string Version(const xmlNode* root) {
    // The RDF form shows its version only in the namespaces declared on the root: an address with
    // "/rdf/simple/0.9" in it means 0.9, anything else 1.0. Other roots state it in an attribute,
    // such as version="2.0".
    if (root->ns && base::SameIgnoringCase(xml::NameOf(root).local, "rdf")) {
        for (const xmlNs* space = root->nsDef; space; space = space->next)
            if (std::string_view(reinterpret_cast<const char*>(space->href)).find("/rdf/simple/0.9") !=
                std::string_view::npos)
                return "0.9";
        return "1.0";
    }
    return xml::Attribute(root, "version");
}

}  // namespace

Feed ReadRss(const xmlNode* root) {
    Feed feed{.feedType = "rss", .feedVersion = Version(root)};
    const auto read_channel = [&](const xmlNode* channel) {
        xml::ForEachChild(channel, [&](const xmlNode* element) {
            const xml::Name name = xml::NameOf(element);
            if (!name.prefix.empty()) {
                // The link with rel="self" gives the feed's own address, as opposed to feed.link;
                // it is passed on as an extension all the same.
                if (name.prefix == "atom" && name.local == "link" && xml::Attribute(element, "rel") == "self")
                    feed.feedLink = xml::Link(element, xml::Attribute(element, "href"));
                ReadExtension(feed, element, name);
            } else if (name.local == "item") {
                feed.items.push_back(Item(element));
            } else if (!ReadText(kFeedTexts, feed, element, name.local)) {
                ReadCommon(feed, element, name.local);
            }
        });
        // Done after the loop, because the link may stand anywhere in the channel.
        feed.link = xml::Link(channel, feed.link);
    };
    // In the RDF form the items and the image stand beside the channel.
    xml::ForEachChild(root, [&](const xmlNode* element) {
        const std::string_view name = xml::NameOf(element).local;
        if (name == "channel") read_channel(element);
        else if (name == "item") feed.items.push_back(Item(element));
        else if (name == "image") feed.image = Image(element);
    });
    FillFromExtensions(feed);
    return feed;
}

}  // namespace triggers
