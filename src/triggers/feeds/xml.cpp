#include "triggers/feeds/xml.h"

#include <fmt/format.h>
#include <libxml/HTMLparser.h>
#include <libxml/parser.h>
#include <libxml/uri.h>

#include <algorithm>

#include "base/error.h"
#include "base/text/values.h"

namespace triggers::xml {
namespace {

std::string_view View(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : std::string_view(); }
const xmlChar* Chars(const char* text) { return reinterpret_cast<const xmlChar*>(text); }

std::string Take(xmlChar* text) {
    std::string copy(View(text));
    xmlFree(text);
    return copy;
}

// What stands for the "&" that begins `rest`, and how much of `rest` that replaces. Entities become numbers, since
// libxml2 drops the others once a document isn't well-formed; and so does an "&" that begins none.
std::pair<std::string, std::size_t> MendEntity(std::string_view rest) {
    constexpr std::size_t kLongestName = 10;
    if (rest.substr(1).starts_with('#')) return {"&", 1};
    const auto end = rest.substr(0, kLongestName).find(';');
    const std::string name(end == rest.npos ? std::string_view() : rest.substr(1, end - 1));
    if (const htmlEntityDesc* entity = htmlEntityLookup(Chars(name.c_str())))
        return {fmt::format("&#{};", entity->value), end + 1};
    return {"&#38;", 1};
}

constexpr std::string_view kVerbatim = "<![CDATA[";
constexpr std::string_view kVerbatimEnd = "]]>";

// Mends what is most often wrong in feeds. CDATA sections stay as they are.
std::string MendEntities(std::string_view text) {
    std::string mended;
    std::size_t done = 0;
    std::size_t verbatim = text.find(kVerbatim);
    for (std::size_t at = text.find('&'); at != text.npos; at = text.find('&', done)) {
        if (verbatim < at) {
            const std::size_t end = std::min(text.find(kVerbatimEnd, verbatim), text.size());
            mended += text.substr(done, end - done);
            done = end;
            verbatim = text.find(kVerbatim, end);
            continue;
        }
        const auto [replacement, length] = MendEntity(text.substr(at));
        mended.append(text.substr(done, at - done)).append(replacement);
        done = at + length;
    }
    return mended.append(text.substr(done));
}

// A text without the tag in which it ends: the parser would take "<item" for an empty one.
std::string_view WithoutBrokenTag(std::string_view text) {
    const std::size_t tag = text.rfind('<');
    return tag != text.npos && text.find('>', tag) == text.npos ? text.substr(0, tag) : text;
}

// Whether the text ends before its root does. The parser can't tell: a wrong tag leaves it with open elements, too.
bool IsCutOff(std::string_view text, const xmlNode* root) {
    const std::size_t verbatim = text.rfind(kVerbatim);
    const std::size_t rest = verbatim == text.npos ? 0 : text.find(kVerbatimEnd, verbatim);
    const std::string_view prefix = root->ns ? View(root->ns->prefix) : std::string_view();
    const std::string end = fmt::format("</{}{}{}", prefix, prefix.empty() ? "" : ":", View(root->name));
    return rest == text.npos || text.find(end, rest) == text.npos;
}

// Removes the entry at whose middle the text ends. Whoever remembers what has been read would never see the rest of it.
void DropOpenEntry(const xmlParserCtxt& context) {
    for (int depth = context.nodeNr - 1; depth > 0; --depth) {
        xmlNode* const element = context.nodeTab[depth];
        const std::string_view name = NameOf(element).local;
        if (name != "item" && name != "entry") continue;
        xmlUnlinkNode(element);
        return xmlFreeNode(element);
    }
}

bool HasRoot(const Document& document) { return document && xmlDocGetRootElement(document.get()); }

Document ParseWith(int options, std::string_view text, const std::string& address, const std::string& encoding) {
    const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> context(xmlNewParserCtxt(), xmlFreeParserCtxt);
    if (!context) throw std::bad_alloc();
    // For this thread; libxml2 would print to the terminal.
    xmlSetStructuredErrorFunc(nullptr, [](void*, xmlError*) {});
    // An entity could stand for a file of this machine, or for gigabytes.
    context->sax->entityDecl = nullptr;
    constexpr int kAlways =
        XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_COMPACT;
    Document document(xmlCtxtReadMemory(context.get(), text.data(), static_cast<int>(text.size()),
                                        address.empty() ? nullptr : address.c_str(),
                                        encoding.empty() ? nullptr : encoding.c_str(), kAlways | options),
                      xmlFreeDoc);
    if (HasRoot(document) && IsCutOff(text, xmlDocGetRootElement(document.get()))) DropOpenEntry(*context);
    return document;
}

}  // namespace

Document Parse(std::string_view text, const std::string& address, const std::string& encoding) {
    // The document knows its own encoding better than its server does.
    const std::string_view declaration = text.substr(0, std::min(text.find("?>"), std::size_t(200)));
    const std::string used = declaration.find("encoding") == declaration.npos ? encoding : std::string();
    if (Document document = ParseWith(0, text, address, used); HasRoot(document)) return document;
    const std::string mended = MendEntities(WithoutBrokenTag(text));
    if (Document document = ParseWith(XML_PARSE_RECOVER, mended, address, used); HasRoot(document)) return document;
    const xmlError* error = xmlGetLastError();
    base::ThrowInvalid(fmt::format("XML syntax error{}{}", error ? fmt::format(" on line {}: ", error->line) : "",
                                   error && error->message ? base::Trim(error->message) : ""));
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
    if (!element->ns) {  // also when the document doesn't declare the prefix
        const auto colon = local.find(':');
        return colon == local.npos ? Name{{}, local} : Name{local.substr(0, colon), local.substr(colon + 1)};
    }
    for (const auto& [address, prefix] : kPrefixes)
        if (base::SameIgnoringCase(address, View(element->ns->href))) return {prefix, local};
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
    if (!FirstElement(element->children)) return Text(element);
    const std::unique_ptr<xmlBuffer, void (*)(xmlBuffer*)> buffer(xmlBufferCreate(), xmlBufferFree);
    for (xmlNode* child = element->children; child; child = child->next)
        xmlNodeDump(buffer.get(), element->doc, child, 0, 0);
    return std::string(base::Trim(View(xmlBufferContent(buffer.get()))));
}

std::string Link(const xmlNode* element, const std::string& address) {
    if (address.empty()) return address;
    xmlChar* base_address = xmlNodeGetBase(element->doc, element);
    const std::string link = Take(xmlBuildURI(Chars(address.c_str()), base_address));
    xmlFree(base_address);
    return link.empty() ? address : link;
}

}  // namespace triggers::xml
