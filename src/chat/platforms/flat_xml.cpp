/*
 * Reads a flat XML document into a map through libxml2, and writes single elements for answers.
 * ReadXml checks the size before parsing and the document type after it, then takes the text of
 * each element below the root.
 */
#include "chat/platforms/flat_xml.h"

#include <fmt/format.h>
#include <libxml/parser.h>
#include <libxml/tree.h>

#include <memory>

#include "base/error.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace chat {
namespace {

constexpr std::size_t kMaxXml = 1 << 20;

std::string_view View(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : std::string_view(); }

std::string ReasonOf(xmlParserCtxt* context) {
    const xmlError* const error = xmlCtxtGetLastError(context);
    return error && error->message ? std::string(base::Trim(error->message)) : "no XML";
}

}  // namespace

XmlFields ReadXml(std::string_view text) {
    if (text.size() > kMaxXml) base::ThrowInvalid("the XML is too large");
    const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> context(xmlNewParserCtxt(), xmlFreeParserCtxt);
    if (!context) throw std::bad_alloc();
    // An entity could stand for a file of this machine, or for gigabytes.
    context->sax->entityDecl = nullptr;
    // The cast to int can't overflow, because kMaxXml has already bounded the size. NOCDATA turns
    // CDATA sections into ordinary text.
    const std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> document(
        xmlCtxtReadMemory(context.get(), text.data(), static_cast<int>(text.size()), nullptr, nullptr,
                          XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_NOERROR | XML_PARSE_NOWARNING),
        xmlFreeDoc);
    const xmlNode* const root = document ? xmlDocGetRootElement(document.get()) : nullptr;
    if (!root) base::ThrowInvalid(ReasonOf(context.get()));
    // A bare "<!DOCTYPE x><x/>" is well-formed and gets through the parser, so it has to be
    // refused here.
    if (document->intSubset) base::ThrowInvalid("a document type isn't allowed here");
    XmlFields fields;
    for (const xmlNode* node = root->children; node; node = node->next) {
        if (node->type != XML_ELEMENT_NODE) continue;
        const std::unique_ptr<xmlChar, void (*)(void*)> content(xmlNodeGetContent(node), xmlFree);
        // Of two elements with the same name, emplace keeps the first. Nested texts are joined:
        // "<C><D>deep</D></C>" gives "deep" for C.
        fields.emplace(View(node->name), View(content.get()));
    }
    return fields;
}

std::string XmlElement(std::string_view name, std::string_view text) {
    std::string escaped;
    // Bytes of characters beyond ASCII are 0x80 or more. Without the cast to unsigned they could
    // count as negative, and be dropped like control characters.
    for (const char c : base::ToUtf8(text)) {
        if (c == '<') escaped += "&lt;";
        else if (c == '>') escaped += "&gt;";
        else if (c == '&') escaped += "&amp;";
        else if (static_cast<unsigned char>(c) >= 0x20 || c == '\n' || c == '\t') escaped += c;
    }
    return fmt::format("<{0}>{1}</{0}>", name, escaped);
}

}  // namespace chat
