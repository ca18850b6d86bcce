#include "nodes/html/data_tree.h"

#include <libxml/HTMLparser.h>

#include <new>
#include <utility>

#include "base/error.h"
#include "base/json/json.h"
#include "base/reason.h"
#include "base/text/encoding.h"
#include "base/text/values.h"
#include "engine/parameters/path.h"

namespace nodes {
namespace {

const xmlChar* Bytes(const std::string& text) { return reinterpret_cast<const xmlChar*>(text.c_str()); }
std::string Text(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : ""; }

// The next element of the tree in the order of the file, or null.
xmlNode* Next(xmlNode* element) {
    if (element->children) return element->children;
    while (element && !element->next) element = element->parent;
    return element ? element->next : nullptr;
}

void Add(xmlNode* parent, const std::string& name, const json::Value& value) {
    if (value.is_array()) {
        for (const json::Value& one : value.get_array()) Add(parent, name, one);
        return;
    }
    xmlNode* const element = xmlNewDocNode(parent->doc, nullptr, Bytes(name), nullptr);
    if (!element) throw std::bad_alloc();
    xmlAddChild(parent, element);
    if (value.is_object())
        for (const auto& [key, member] : value.get_object()) Add(element, std::string(key), member);
    else if (!value.is_null()) xmlAddChild(element, xmlNewDocText(parent->doc, Bytes(engine::TextOf(value))));
}

}  // namespace

std::optional<DataTree> ReadXml(std::string_view bytes, std::string_view content_type) {
    triggers::xml::Parsed parsed{{nullptr, xmlFreeDoc}};
    const std::string_view text = base::Trim(bytes);  // a declaration may not stand behind white space, but often does
    try {
        parsed = triggers::xml::Parse(text, {}, base::EncodingNamedIn(content_type));
    } catch (const base::Error&) {
        return std::nullopt;
    }
    // Something can be read of every web page, too.
    xmlNode* const root = xmlDocGetRootElement(parsed.document.get());
    const bool is_xml = text.starts_with("<?xml") || (parsed.document->properties & XML_DOC_WELLFORMED) != 0 ||
                        !htmlTagLookup(root->name);
    if (!is_xml || base::SameIgnoringCase(Text(root->name), "html")) return std::nullopt;
    if (!parsed.cutOff.empty())
        base::ThrowInternal(parsed.cutOff, base::Because("other").At("url").Quoting(parsed.cutOff));
    DataTree tree{std::move(parsed.document)};
    for (xmlNode* node = root; node; node = Next(node)) {
        if (node->type != XML_ELEMENT_NODE || !node->ns) continue;
        if (node->ns->prefix) tree.namespaces.emplace(Text(node->ns->prefix), Text(node->ns->href));
        else node->ns = nullptr;
    }
    return tree;
}

std::optional<DataTree> ReadJson(std::string_view text) {
    json::Value value;
    try {
        value = json::Parse(text);
    } catch (const base::Error&) {
        return std::nullopt;
    }
    DataTree tree{{xmlNewDoc(nullptr), xmlFreeDoc}};
    if (!tree.document) throw std::bad_alloc();
    auto* const top = reinterpret_cast<xmlNode*>(tree.document.get());
    if (value.is_object())
        for (const auto& [key, member] : value.get_object()) Add(top, std::string(key), member);
    else Add(top, "item", value);
    return tree;
}

}  // namespace nodes
