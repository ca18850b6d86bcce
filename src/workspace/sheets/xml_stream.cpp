/*
 * Wraps libxml2's pull reader, so that an archive entry can be read as a stream of begin, end and
 * text events. Next moves on by one event, and Attribute and Text then ask the reader about it. A
 * view from Text holds only until the following Next. Failures to read or parse leave Next as
 * exceptions.
 */
#include "workspace/sheets/xml_stream.h"

#include <utility>

#include "base/error.h"
#include "workspace/sheets/workbook_failure.h"

namespace workspace {
namespace {

std::string_view View(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : std::string_view(); }

}  // namespace

XmlStream::XmlStream(ZipArchive::Entry entry) : entry_(std::move(entry)) {
    const auto read = [](void* self, char* target, int size) {
        auto& stream = *static_cast<XmlStream*>(self);
        try {
            return static_cast<int>(stream.entry_.Read(target, static_cast<std::size_t>(size)));
        } catch (...) {
            // An exception must not pass through the C code of libxml2, so it is kept here and
            // thrown again by Next.
            stream.failure_ = std::current_exception();
            return -1;
        }
    };
    constexpr int kOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    // The reader holds on to `this` for its callback, so the stream must not move while in use.
    reader_.reset(xmlReaderForIO(read, nullptr, this, nullptr, nullptr, kOptions));
    if (!reader_) throw std::bad_alloc();
}

bool XmlStream::Next() {
    // libxml2 reports no end for an empty element. One is made up here, so callers that wait for
    // an end find it.
    if (std::exchange(is_empty_, false)) {
        kind_ = Kind::End;
        return true;
    }
    while (true) {
        const int result = xmlTextReaderRead(reader_.get());
        // Comes before the check of `result`, which would hide the real cause behind "damaged".
        if (failure_) std::rethrow_exception(failure_);
        if (result < 0) RefuseWorkbook("the file is damaged");
        if (result == 0) return false;
        switch (xmlTextReaderNodeType(reader_.get())) {
            case XML_READER_TYPE_ELEMENT: kind_ = Kind::Begin; break;
            case XML_READER_TYPE_END_ELEMENT: kind_ = Kind::End; break;
            case XML_READER_TYPE_TEXT:
            case XML_READER_TYPE_CDATA:
            case XML_READER_TYPE_SIGNIFICANT_WHITESPACE: kind_ = Kind::Text; return true;
            // Workbooks have none; its entities could stand for gigabytes.
            case XML_READER_TYPE_DOCUMENT_TYPE: RefuseWorkbook("it declares entities");
            default: continue;
        }
        name_ = View(xmlTextReaderConstLocalName(reader_.get()));
        is_empty_ = kind_ == Kind::Begin && xmlTextReaderIsEmptyElement(reader_.get()) == 1;
        return true;
    }
}

std::string XmlStream::Attribute(std::string_view name) const {
    std::string value;
    xmlTextReader* reader = reader_.get();
    for (int found = xmlTextReaderMoveToFirstAttribute(reader); found == 1;
         found = xmlTextReaderMoveToNextAttribute(reader)) {
        if (View(xmlTextReaderConstLocalName(reader)) != name) continue;
        value = View(xmlTextReaderConstValue(reader));
        break;
    }
    // The search left the reader on an attribute; later calls expect it on the element.
    xmlTextReaderMoveToElement(reader);
    return value;
}

std::string_view XmlStream::Text() const {
    return kind_ == Kind::Text ? View(xmlTextReaderConstValue(reader_.get())) : std::string_view();
}

}  // namespace workspace
