/*
 * Collects the elements of foreign namespaces while a feed is read, and afterwards uses them to
 * fill gaps. ReadExtension sorts each element by its prefix: known Dublin Core names go to dcExt,
 * known podcast names to itunesExt, and everything else into the generic tree in extensions.
 * FillFromExtensions looks up those same three places, so it depends on the shapes that the first
 * half builds.
 */
#include "triggers/feeds/feed_elements.h"

#include <algorithm>

namespace triggers {
namespace {

constexpr std::string_view kDublinCore[] = {
    "title",  "creator",     "author",     "subject", "description", "publisher", "date",     "type",
    "format", "contributor", "identifier", "source",  "language",    "relation",  "coverage", "rights"};
constexpr std::string_view kPodcast[] = {"author",      "block",    "complete",  "duration", "episode",
                                         "episodeType", "explicit", "image",     "keywords", "isClosedCaptioned",
                                         "order",       "season",   "subtitle",  "summary",  "type",
                                         "categories",  "owner",    "newFeedUrl"};

template <std::size_t N>
bool IsOneOf(const std::string_view (&names)[N], std::string_view name) {
    return std::ranges::find(names, name) != std::end(names);
}

// Categories nest, so this calls itself for the inner ones. There is one "subcategory" per level:
// of several siblings the last stays.
json::Object PodcastCategory(const xmlNode* element) {
    json::Object category{{"text", xml::Attribute(element, "text")}};
    xml::ForEachChild(element, [&](const xmlNode* child) {
        if (xml::NameOf(child).local == "category") category["subcategory"] = PodcastCategory(child);
    });
    return category;
}

json::Object PodcastOwner(const xmlNode* element) {
    json::Object owner;
    xml::ForEachChild(element, [&](const xmlNode* child) { owner[xml::NameOf(child).local] = xml::Text(child); });
    return owner;
}

// False when it isn't one that workflows know by name.
bool ReadPodcast(json::Object& podcast, const xmlNode* element, std::string_view name) {
    // Renamed before the lookup, because kPodcast and the result have only the camel-case name.
    if (name == "new-feed-url") name = "newFeedUrl";
    if (name == "category") {
        json::Value& categories = podcast["categories"];
        // A key that operator[] has just created holds null, so the first category makes the
        // array.
        if (!categories.is_array()) categories = json::Array();
        categories.get_array().push_back(PodcastCategory(element));
        return true;
    }
    if (!IsOneOf(kPodcast, name)) return false;
    if (name == "owner") {
        podcast[name] = PodcastOwner(element);
    } else {
        std::string text = name == "image" ? xml::Attribute(element, "href") : xml::Text(element);
        // An empty text is left out, yet the element still counts as known and doesn't turn up
        // among the other extensions as well. Of repeated elements the first with a text stays.
        if (!text.empty()) podcast.emplace(name, std::move(text));
    }
    return true;
}

json::Object Extension(const xmlNode* element);

// Each name leads to an array, even for a single element, so that repeated ones keep their order.
// Extension calls this for its children, and so the whole subtree is copied.
void AddExtension(json::Object& lists, const xmlNode* element, std::string_view name) {
    json::Value& list = lists[name];
    if (!list.is_array()) list = json::Array();
    list.get_array().push_back(Extension(element));
}

json::Object Extension(const xmlNode* element) {
    json::Object attributes;
    for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next) {
        const std::string name(reinterpret_cast<const char*>(attribute->name));
        attributes[name] = xml::Attribute(element, name.c_str());
    }
    json::Object children;
    xml::ForEachChild(element, [&](const xmlNode* child) { AddExtension(children, child, xml::NameOf(child).local); });
    // The texts of the children are their own.
    std::string value = children.empty() ? xml::Text(element) : std::string();
    return {{"name", xml::NameOf(element).local},
            {"value", std::move(value)},
            {"attrs", std::move(attributes)},
            {"children", std::move(children)}};
}

// Needs no check for an empty list: ReadExtension creates one only together with its first text.
std::string FirstOf(const FeedPart& part, const std::string& name) {
    const auto found = part.dcExt.find(name);
    return found == part.dcExt.end() ? std::string() : found->second.front();
}

// The podcast object also holds an array and an object, for categories and owner; those give ""
// here.
std::string PodcastText(const FeedPart& part, std::string_view name) {
    const json::Value* text = part.itunesExt.if_contains(name);
    return text && text->is_string() ? std::string(text->get_string()) : std::string();
}

void FillIn(std::string& text, std::string other) {
    if (text.empty()) text = std::move(other);
}

// The picture that a media extension names: <media:thumbnail url="...">
std::string MediaPicture(const FeedPart& part) {
    // The path follows what AddExtension builds: "media", "thumbnail", the first array element,
    // "attrs", "url". An array there has at least one element, so [0] exists, and Extension always
    // writes "attrs".
    const json::Value* media = part.extensions.if_contains("media");
    const json::Value* pictures = media ? media->get_object().if_contains("thumbnail") : nullptr;
    if (!pictures) return {};
    const json::Value* url = pictures->get_array()[0].at("attrs").get_object().if_contains("url");
    return url ? std::string(url->get_string()) : std::string();
}

}  // namespace

void ReadExtension(FeedPart& part, const xmlNode* element, xml::Name name) {
    if (name.prefix == "dc" && IsOneOf(kDublinCore, name.local)) {
        if (std::string text = xml::Text(element); !text.empty())
            part.dcExt[std::string(name.local)].push_back(std::move(text));
        return;
    }
    // A podcast element with an unknown name falls through and is kept under the prefix "itunes"
    // below.
    if (name.prefix == "itunes" && ReadPodcast(part.itunesExt, element, name.local)) return;
    json::Value& extension = part.extensions[name.prefix];
    if (!extension.is_object()) extension = json::Object();
    AddExtension(extension.get_object(), element, name.local);
}

// Must run after all elements are read, since the format's own may follow the extensions. The
// order of the calls is the order of preference: a Dublin Core description, for example, comes
// before the podcast summary.
void FillFromExtensions(FeedPart& part) {
    FillIn(part.title, FirstOf(part, "title"));
    FillIn(part.description, FirstOf(part, "description"));
    FillIn(part.description, PodcastText(part, "summary"));
    FillIn(part.published, FirstOf(part, "date"));
    // An author with only an e-mail address isn't empty and stays as it is. A missing source
    // leaves the name "", so the next line tries another.
    if (part.author.empty()) part.author.name = FirstOf(part, "creator");
    if (part.author.empty()) part.author.name = FirstOf(part, "author");
    if (part.author.empty()) part.author.name = PodcastText(part, "author");
    FillIn(part.image.url, PodcastText(part, "image"));
    FillIn(part.image.url, MediaPicture(part));
    if (const auto subjects = part.dcExt.find("subject"); part.categories.empty() && subjects != part.dcExt.end())
        part.categories = subjects->second;
}

}  // namespace triggers
