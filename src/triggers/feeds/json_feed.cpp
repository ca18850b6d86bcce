/*
 * Turns a JSON Feed document into the Feed that the XML formats give too. ReadJsonFeed fills the
 * feed's own fields and calls Item for each entry; both read through Text and ForEachObject, which
 * put up with missing keys and unexpected types, so one odd member doesn't cost the whole feed.
 * Dates are passed on as written.
 */
#include "triggers/feeds/json_feed.h"

namespace triggers {
namespace {

// "" when there is none. Some write an id as a number.
std::string Text(const json::Object& object, std::string_view key) {
    const json::Value* value = object.if_contains(key);
    if (!value || value->is_null()) return {};
    // Any other type comes back as its JSON text, so the id 1 becomes "1".
    return value->is_string() ? std::string(value->get_string()) : json::Text(*value);
}

template <class Visitor>
void ForEachObject(const json::Object& object, std::string_view key, Visitor&& visit) {
    const json::Value* list = object.if_contains(key);
    if (!list || !list->is_array()) return;
    // An element that isn't an object is skipped; those after it still count.
    for (const json::Value& element : list->get_array())
        if (element.is_object()) visit(element.get_object());
}

// An empty text counts as missing, so "url": "" falls back to external_url.
std::string FirstOf(std::string text, std::string other) { return text.empty() ? std::move(other) : std::move(text); }

// Version 1 had one author, version 1.1 has a list.
FeedPerson Author(const json::Object& object) {
    FeedPerson author;
    if (const json::Value* one = object.if_contains("author"); one && one->is_object())
        author.name = Text(one->get_object(), "name");
    ForEachObject(object, "authors", [&](const json::Object& person) {
        // The first name found stays, and the single author goes before the list.
        if (author.empty()) author.name = Text(person, "name");
    });
    return author;
}

FeedItem Item(const json::Object& object) {
    FeedItem item;
    item.title = Text(object, "title");
    item.description = Text(object, "summary");
    // The HTML form wins when an entry has both.
    item.content = FirstOf(Text(object, "content_html"), Text(object, "content_text"));
    item.link = FirstOf(Text(object, "url"), Text(object, "external_url"));
    item.guid = Text(object, "id");
    item.published = Text(object, "date_published");
    item.updated = Text(object, "date_modified");
    item.author = Author(object);
    item.image.url = FirstOf(Text(object, "image"), Text(object, "banner_image"));
    if (const json::Value* tags = object.if_contains("tags"); tags && tags->is_array())
        for (const json::Value& tag : tags->get_array())
            if (tag.is_string()) item.categories.emplace_back(tag.get_string());
    ForEachObject(object, "attachments", [&](const json::Object& file) {
        item.enclosures.push_back(
            {.url = Text(file, "url"), .length = Text(file, "size_in_bytes"), .type = Text(file, "mime_type")});
    });
    return item;
}

}  // namespace

Feed ReadJsonFeed(const json::Object& document) {
    const std::string version = Text(document, "version");
    Feed feed{.feedType = "json", .feedVersion = version.substr(version.rfind('/') + 1)};
    feed.title = Text(document, "title");
    feed.description = Text(document, "description");
    feed.link = Text(document, "home_page_url");
    feed.feedLink = Text(document, "feed_url");
    feed.language = Text(document, "language");
    feed.author = Author(document);
    feed.image.url = FirstOf(Text(document, "icon"), Text(document, "favicon"));
    ForEachObject(document, "items", [&](const json::Object& item) { feed.items.push_back(Item(item)); });
    return feed;
}

}  // namespace triggers
