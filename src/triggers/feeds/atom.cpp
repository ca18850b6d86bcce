/*
 * Turns the tree of an Atom document into a Feed, going over the children of the root and of each
 * entry. Every child is tried in a fixed order: elements with a foreign prefix go to
 * ReadExtension, simple texts to ReadText by way of the two tables, and the rest to ReadCommon.
 * FillFromExtensions runs last, on the feed and on each entry separately, because it may only fill
 * what the format's own elements left empty.
 */
#include "triggers/feeds/atom.h"

#include "triggers/feeds/feed_elements.h"

namespace triggers {
namespace {

// Names from Atom 0.3 stand behind today's.
constexpr TextElement<Feed> kFeedTexts[] = {{"title", &Feed::title},         {"subtitle", &Feed::description},
                                            {"tagline", &Feed::description}, {"updated", &Feed::updated},
                                            {"modified", &Feed::updated},    {"rights", &Feed::copyright},
                                            {"copyright", &Feed::copyright}, {"generator", &Feed::generator}};
// Where names share a field, the order in the document decides, not the order here: ReadText fills
// only an empty field, so "issued" before "published" wins.
constexpr TextElement<FeedItem> kEntryTexts[] = {
    {"title", &FeedItem::title},      {"summary", &FeedItem::description}, {"content", &FeedItem::content},
    {"updated", &FeedItem::updated},  {"modified", &FeedItem::updated},    {"published", &FeedItem::published},
    {"issued", &FeedItem::published}, {"created", &FeedItem::published},   {"id", &FeedItem::guid}};

FeedPerson Person(const xmlNode* element) {
    FeedPerson person;
    xml::ForEachChild(element, [&](const xmlNode* child) {
        const std::string_view name = xml::NameOf(child).local;
        if (name == "name") person.name = xml::Text(child);
        if (name == "email") person.email = xml::Text(child);
    });
    return person;
}

// `read_link` gets the relation and the address of each link.
template <class ReadLink>
void ReadCommon(FeedPart& part, const xmlNode* element, std::string_view name, ReadLink&& read_link) {
    if (name == "link") {
        const std::string relation = xml::Attribute(element, "rel");
        std::string address = xml::Link(element, xml::Attribute(element, "href"));
        // A link without a relation counts as "alternate". The first such address stays; later
        // ones are dropped.
        if (relation.empty() || relation == "alternate") {
            if (part.link.empty()) part.link = std::move(address);
        } else {
            read_link(relation, std::move(address));
        }
    } else if (name == "author") {
        if (part.author.empty()) part.author = Person(element);
    } else if (name == "category") {
        part.categories.push_back(xml::Attribute(element, "term"));
    } else if (name == "icon" || name == "logo") {
        part.image.url = xml::Link(element, xml::Text(element));
    } else if (!xml::FirstElement(element->children)) {
        // Only elements without child elements get here. With emplace, the first of several equal
        // names is kept.
        part.custom.emplace(name, xml::Text(element));
    }
}

// A document may bind Atom itself to the prefix "atom", so atom:title is read like title. Other
// prefixes must be sorted out first, or media:title would be taken for the title.
bool IsExtension(xml::Name name) { return !name.prefix.empty() && name.prefix != "atom"; }

FeedItem Entry(const xmlNode* entry) {
    FeedItem item;
    xml::ForEachChild(entry, [&](const xmlNode* element) {
        const xml::Name name = xml::NameOf(element);
        if (IsExtension(name)) return ReadExtension(item, element, name);
        if (ReadText(kEntryTexts, item, element, name.local)) return;
        // The callback sees only links that aren't alternates, and drops all but enclosures. It
        // reads length and type from the same link element.
        ReadCommon(item, element, name.local, [&](const std::string& relation, std::string address) {
            if (relation == "enclosure")
                item.enclosures.push_back({.url = std::move(address),
                                           .length = xml::Attribute(element, "length"),
                                           .type = xml::Attribute(element, "type")});
        });
    });
    FillFromExtensions(item);
    return item;
}

}  // namespace

Feed ReadAtom(const xmlNode* root) {
    // A root without a version is taken as 1.0, since that format has no such attribute, while 0.3
    // names itself.
    const std::string version = xml::Attribute(root, "version");
    Feed feed{.feedType = "atom", .feedVersion = version.empty() ? "1.0" : version};
    feed.language = xml::Attribute(root, "lang");
    xml::ForEachChild(root, [&](const xmlNode* element) {
        const xml::Name name = xml::NameOf(element);
        if (IsExtension(name)) return ReadExtension(feed, element, name);
        if (name.local == "entry") return void(feed.items.push_back(Entry(element)));
        if (ReadText(kFeedTexts, feed, element, name.local)) return;
        ReadCommon(feed, element, name.local, [&](const std::string& relation, std::string address) {
            if (relation == "self") feed.feedLink = std::move(address);
        });
    });
    FillFromExtensions(feed);
    return feed;
}

}  // namespace triggers
