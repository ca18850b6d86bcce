/*
 * Reads OPML into a tree of outlines and writes it back as text. The constructor does all the
 * parsing; Feeds and XML only read what it stored. The described members of Head and Outline
 * supply the names of elements and attributes in both directions, so a text member added to a
 * description is read and written without a change here.
 */
#include "triggers/feeds/opml.h"

#include <libxml/xmlwriter.h>

#include "base/text/values.h"
#include "triggers/feeds/xml.h"

namespace triggers {
namespace {

using Writer = std::unique_ptr<xmlTextWriter, void (*)(xmlTextWriter*)>;

const xmlChar* Chars(const char* text) { return reinterpret_cast<const xmlChar*>(text); }
// The result points into the string and is valid only as long as that string is.
const xmlChar* Chars(const std::string& text) { return Chars(text.c_str()); }

std::vector<Outline> ReadOutlines(const xmlNode* parent) {
    std::vector<Outline> outlines;
    xml::ForEachChild(parent, [&](const xmlNode* element) {
        if (xml::NameOf(element).local != "outline") return;
        // The reference survives the recursion below, since each call fills a vector of its own.
        Outline& outline = outlines.emplace_back();
        // The nested outlines are not among the described members, so this loop meets only texts.
        json::ForEachMember<Outline>(
            [&](auto member) { outline.*member.pointer = xml::Attribute(element, member.name); });
        outline.outlines = ReadOutlines(element);
    });
    return outlines;
}

Head ReadHead(const xmlNode* parent) {
    Head head;
    xml::ForEachChild(parent, [&](const xmlNode* element) {
        json::ForEachMember<Head>([&](auto member) {
            // When an element is repeated, the last one stays.
            if (xml::NameOf(element).local == member.name) head.*member.pointer = xml::Text(element);
        });
    });
    return head;
}

void Write(xmlTextWriter* writer, const std::vector<Outline>& outlines) {
    for (const Outline& outline : outlines) {
        xmlTextWriterStartElement(writer, Chars("outline"));
        json::ForEachMember<Outline>([&](auto member) {
            const std::string& value = outline.*member.pointer;
            if (!value.empty() || member.pointer == &Outline::text)
                xmlTextWriterWriteAttribute(writer, Chars(member.name), Chars(value));
        });
        Write(writer, outline.outlines);
        xmlTextWriterEndElement(writer);
    }
}

}  // namespace

OPML::OPML(std::string_view text) {
    // The document owns the nodes, so it has to live until the texts have been copied into the
    // members.
    const xml::Document document = xml::Parse(base::Trim(text)).document;
    const xmlNode* root = xmlDocGetRootElement(document.get());
    if (xml::NameOf(root).local != "opml") base::ThrowInvalid("expected element type <opml>");
    version_ = xml::Attribute(root, "version");
    xml::ForEachChild(root, [&](const xmlNode* element) {
        const std::string_view name = xml::NameOf(element).local;
        if (name == "head") head_ = ReadHead(element);
        if (name == "body") outlines_ = ReadOutlines(element);
    });
}

std::vector<std::string> OPML::Feeds() const {
    std::vector<std::string> feeds;
    const auto add = [&](const Outline& outline) {
        if (!outline.xmlUrl.empty()) feeds.push_back(outline.xmlUrl);
    };
    // The list keeps the order of the document, with a group's own address before those inside it.
    for (const Outline& outline : outlines_) {
        add(outline);
        for (const Outline& inner : outline.outlines) add(inner);
    }
    return feeds;
}

std::string OPML::XML() const {
    // Declared before the writer and so destroyed after it, because freeing the writer may still
    // flush into the buffer.
    const std::unique_ptr<xmlBuffer, void (*)(xmlBuffer*)> buffer(xmlBufferCreate(), xmlBufferFree);
    const Writer writer(xmlNewTextWriterMemory(buffer.get(), 0), xmlFreeTextWriter);
    if (!buffer || !writer) throw std::bad_alloc();
    xmlTextWriterSetIndent(writer.get(), 1);
    xmlTextWriterSetIndentString(writer.get(), Chars("\t"));
    xmlTextWriterStartDocument(writer.get(), "1.0", "UTF-8", nullptr);
    xmlTextWriterStartElement(writer.get(), Chars("opml"));
    xmlTextWriterWriteAttribute(writer.get(), Chars("version"), Chars(version_));
    xmlTextWriterStartElement(writer.get(), Chars("head"));
    // Inside the class, Head alone names the method, hence the qualified type.
    json::ForEachMember<triggers::Head>([&](auto member) {
        const std::string& value = head_.*member.pointer;
        if (!value.empty() || member.pointer == &triggers::Head::title)
            xmlTextWriterWriteElement(writer.get(), Chars(member.name), Chars(value));
    });
    xmlTextWriterEndElement(writer.get());
    xmlTextWriterStartElement(writer.get(), Chars("body"));
    Write(writer.get(), outlines_);
    // Closes body and opml, which are still open, and flushes. The buffer is complete only after
    // this call.
    xmlTextWriterEndDocument(writer.get());
    return reinterpret_cast<const char*>(xmlBufferContent(buffer.get()));
}

}  // namespace triggers
