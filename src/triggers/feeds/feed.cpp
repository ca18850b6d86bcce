/*
 * Finds out from the first characters and the root element what format a document has, and hands
 * it to the reader for that format. The readers leave dates as written; ParseFeed then adds the
 * parsed forms for the feed and each item, whatever the format.
 */
#include "triggers/feeds/feed.h"

#include "base/text/values.h"
#include "triggers/feeds/atom.h"
#include "triggers/feeds/feed_date.h"
#include "triggers/feeds/json_feed.h"
#include "triggers/feeds/rss.h"

namespace triggers {
namespace {

[[noreturn]] void Unknown() { base::ThrowInvalid("Failed to detect feed type"); }

Feed Read(const FeedDocument& document) {
    std::string_view text = document.text;
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    text = base::Trim(text);  // an XML declaration may not stand behind white space, but often does
    if (text.starts_with('{')) {
        const json::Value value = json::Parse(text);
        const json::Object& object = value.get_object();
        // Either key is enough to pass as a JSON feed; an object with neither is refused.
        if (!object.contains("version") && !object.contains("items")) Unknown();
        return ReadJsonFeed(object);
    }
    // People give a site's address for its feed's, and few pages are XML.
    for (const std::string_view page : {"<!doctype html", "<html"})
        if (base::SameIgnoringCase(text.substr(0, page.size()), page)) Unknown();
    // UTF-16 goes to the parser untrimmed, since trimming single bytes could cut a two-byte
    // character in half.
    const bool is_utf16 = text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF");
    if (!text.starts_with('<') && !is_utf16) Unknown();
    const xml::Parsed parsed =
        xml::Parse(is_utf16 ? std::string_view(document.text) : text, document.address, document.encoding);
    const xmlNode* root = xmlDocGetRootElement(parsed.document.get());
    const std::string name = base::Lower(xml::NameOf(root).local);
    // Callers that need the whole feed get an error for a truncated document; the others go on
    // with what was parsed.
    if (!parsed.cutOff.empty() && !document.mayBeCutOff) base::ThrowInvalid(parsed.cutOff);
    if (name == "rss" || name == "rdf") return ReadRss(root);
    if (name == "feed") return ReadAtom(root);
    Unknown();
}

void ParseDates(FeedPart& part) {
    part.updatedParsed = FeedDate(part.updated);
    part.publishedParsed = FeedDate(part.published);
}

}  // namespace

Feed ParseFeed(const FeedDocument& document) {
    Feed feed = Read(document);
    ParseDates(feed);
    for (FeedItem& item : feed.items) ParseDates(item);
    return feed;
}

}  // namespace triggers
