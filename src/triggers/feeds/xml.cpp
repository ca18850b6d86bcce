/*
 * Parses the text of feeds and similar XML into a libxml2 tree and hands out names, texts and
 * links from it as plain strings. Parse first tries the text as it stands; only if that yields no
 * document does the text go through Mend and a second, forgiving run of the parser. The remaining
 * public functions keep no state and read single elements of the tree. The views in a Name may
 * point into the tree, so the document has to outlive them.
 */
#include "triggers/feeds/xml.h"

#include <fmt/format.h>
#include <libxml/parser.h>
#include <libxml/uri.h>

#include <algorithm>

#include "base/error.h"
#include "base/text/values.h"
#include "triggers/feeds/xml_mending.h"

namespace triggers::xml {
namespace {

std::string_view View(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : std::string_view(); }
const xmlChar* Chars(const char* text) { return reinterpret_cast<const xmlChar*>(text); }

std::string Take(xmlChar* text) {
    std::string copy(View(text));
    xmlFree(text);
    return copy;
}

// Removes the entry at whose middle the text ends. Whoever remembers what has been read would never see the rest of it.
void DropOpenEntry(const xmlParserCtxt& context) {
    // From the innermost open element outwards, stopping before the root at depth 0. With rss,
    // channel, item and title open, title is passed over and item goes, together with its title.
    for (int depth = context.nodeNr - 1; depth > 0; --depth) {
        xmlNode* const element = context.nodeTab[depth];
        const std::string_view name = NameOf(element).local;
        if (name != "item" && name != "entry") continue;
        // xmlFreeNode doesn't detach the element, so its parent would keep a dangling pointer.
        xmlUnlinkNode(element);
        return xmlFreeNode(element);
    }
}

// What the parser has said last.
std::string Failure() {
    // libxml2 keeps this error for the thread until another replaces it, so it has to be asked for
    // before anything else is parsed.
    const xmlError* error = xmlGetLastError();
    return fmt::format("XML syntax error{}{}", error ? fmt::format(" on line {}: ", error->line) : "",
                       error && error->message ? base::Trim(error->message) : "");
}

// Without a document when there is no root.
Parsed ParseWith(int options, std::string_view text, const std::string& address, const std::string& encoding) {
    const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> context(xmlNewParserCtxt(), xmlFreeParserCtxt);
    if (!context) throw std::bad_alloc();
    // For this thread; libxml2 would print to the terminal.
    xmlSetStructuredErrorFunc(nullptr, [](void*, xmlError*) {});
    // An entity could stand for a file of this machine, or for gigabytes.
    context->sax->entityDecl = nullptr;
    constexpr int kAlways =
        XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_COMPACT;
    Parsed parsed{{xmlCtxtReadMemory(context.get(), text.data(), static_cast<int>(text.size()),
                                     address.empty() ? nullptr : address.c_str(),
                                     encoding.empty() ? nullptr : encoding.c_str(), kAlways | options),
                   xmlFreeDoc}};
    if (!parsed.document || !xmlDocGetRootElement(parsed.document.get())) parsed.document.reset();
    else if (context->nodeNr > 0) {
        // Elements still on the parser's stack mean that the text ended before its root did.
        parsed.cutOff = Failure();
        DropOpenEntry(*context);
    }
    return parsed;
}

}  // namespace

Parsed Parse(std::string_view text, const std::string& address, const std::string& encoding) {
    // The document knows its own encoding better than its server does.
    const std::string_view declaration = text.substr(0, std::min(text.find("?>"), std::size_t(200)));
    // An empty string becomes a null encoding in ParseWith, which leaves the choice to libxml2.
    const std::string used = declaration.find("encoding") == declaration.npos ? encoding : std::string();
    if (Parsed parsed = ParseWith(0, text, address, used); parsed.document) return parsed;
    Parsed parsed = ParseWith(XML_PARSE_RECOVER, Mend(text), address, used);
    if (!parsed.document) base::ThrowInvalid(Failure());
    // Mend may have made the text flawless, and the parser would then mark the document as
    // well-formed.
    parsed.document->properties &= ~XML_DOC_WELLFORMED;
    return parsed;
}

Name NameOf(const xmlNode* element) {
    constexpr std::pair<std::string_view, std::string_view> kPrefixes[] = {
        {"http://purl.org/dc/elements/1.1/", "dc"},
        {"http://www.itunes.com/dtds/podcast-1.0.dtd", "itunes"},
        {"http://purl.org/rss/1.0/modules/content/", "content"},
        {"http://search.yahoo.com/mrss/", "media"},
        {"http://www.w3.org/2005/Atom", "atom"},
        {"http://purl.org/atom/ns#", "atom"}};
    const std::string_view local = View(element->name);
    // libxml2 then leaves the prefix in the name: "dc:creator" splits at 2 into "dc" and
    // "creator".
    if (!element->ns) {  // also when the document doesn't declare the prefix
        const auto colon = local.find(':');
        return colon == local.npos ? Name{{}, local} : Name{local.substr(0, colon), local.substr(colon + 1)};
    }
    for (const auto& [address, prefix] : kPrefixes)
        if (base::SameIgnoringCase(address, View(element->ns->href))) return {prefix, local};
    // A default namespace has a null prefix, which View turns into an empty one.
    return {View(element->ns->prefix), local};
}

const xmlNode* FirstElement(const xmlNode* node) {
    while (node && node->type != XML_ELEMENT_NODE) node = node->next;
    return node;
}

std::string Attribute(const xmlNode* element, const char* name) {
    std::string value = Take(xmlGetNoNsProp(element, Chars(name)));
    return std::string(base::Trim(value));
}

std::string Text(const xmlNode* element) {
    const std::string text = Take(xmlNodeGetContent(element));
    return std::string(base::Trim(text));
}

std::string Markup(const xmlNode* element) {
    // Escaped markup is plain text to the parser, so it comes out of Text unescaped.
    if (!FirstElement(element->children)) return Text(element);
    const std::unique_ptr<xmlBuffer, void (*)(xmlBuffer*)> buffer(xmlBufferCreate(), xmlBufferFree);
    // The children one by one, since a dump of the element itself would include its own tag.
    for (xmlNode* child = element->children; child; child = child->next)
        xmlNodeDump(buffer.get(), element->doc, child, 0, 0);
    return std::string(base::Trim(View(xmlBufferContent(buffer.get()))));
}

std::string Link(const xmlNode* element, const std::string& address) {
    if (address.empty()) return address;
    xmlChar* base_address = xmlNodeGetBase(element->doc, element);
    const std::string link = Take(xmlBuildURI(Chars(address.c_str()), base_address));
    xmlFree(base_address);
    // xmlBuildURI gives null when it can't combine the two; Take makes that "", and the address
    // stays as it was.
    return link.empty() ? address : link;
}

}  // namespace triggers::xml
