#pragma once

#include <libxml/xmlreader.h>

#include <exception>
#include <memory>
#include <string>
#include <string_view>

#include "workspace/sheets/zip_archive.h"

namespace workspace {

// Walks through the elements of an XML entry without keeping it in memory. Names are without their namespace.
class XmlStream {
public:
    explicit XmlStream(ZipArchive::Entry entry);
    XmlStream(const XmlStream&) = delete;

    // The next beginning or end of an element, or the text between two. False at the end of the entry.
    bool Next();
    bool Begins(std::string_view name) const { return kind_ == Kind::Begin && name_ == name; }
    bool Ends(std::string_view name) const { return kind_ == Kind::End && name_ == name; }
    // Of the element that begins; "" when it has no such attribute.
    std::string Attribute(std::string_view name) const;
    // "" unless this is a text.
    std::string_view Text() const;

private:
    enum class Kind { Begin, End, Text };

    ZipArchive::Entry entry_;
    std::exception_ptr failure_;  // of the entry; it can't pass through the library
    std::unique_ptr<xmlTextReader, void (*)(xmlTextReaderPtr)> reader_{nullptr, xmlFreeTextReader};
    Kind kind_ = Kind::Text;
    std::string_view name_;
    bool is_empty_ = false;  // an element without an end of its own
};

}  // namespace workspace
