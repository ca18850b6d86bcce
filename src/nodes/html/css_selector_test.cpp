#include "nodes/html/css_selector.h"

#include <gtest/gtest.h>
#include <libxml/HTMLparser.h>
#include <libxml/xpath.h>

#include "base/error.h"

namespace nodes {
namespace {

constexpr std::string_view kPage = R"(<html><body id="b">
  <ul id="l" class="menu  big"><li id="1">a</li><li id="2" class="x"><a id="3" href="/a.pdf" lang="en-US">b</a></li>
  <li id="4" class="x y"><p id="5"></p><a id="6" title="it's">c</a></li><li id="7">d</li></ul><p id="8" data-n="">e</p>)";

// The ids of what it finds.
std::string Found(std::string_view selector) {
    std::string path;
    try {
        path = XPathOfCss(selector);
    } catch (const base::Error&) {
        return "refused";
    }
    xmlDoc* const page = htmlReadMemory(kPage.data(), static_cast<int>(kPage.size()), nullptr, "UTF-8", 0);
    xmlXPathContext* const context = xmlXPathNewContext(page);
    xmlXPathObject* const found = xmlXPathEval(reinterpret_cast<const xmlChar*>(path.c_str()), context);
    std::string ids;
    if (!found) ids = "broken: " + path;
    for (int at = 0; found && found->nodesetval && at < found->nodesetval->nodeNr; ++at) {
        xmlChar* const id = xmlGetProp(found->nodesetval->nodeTab[at], reinterpret_cast<const xmlChar*>("id"));
        ids += id ? reinterpret_cast<char*>(id) : "?";
        xmlFree(id);
    }
    xmlXPathFreeObject(found);
    xmlXPathFreeContext(context);
    xmlFreeDoc(page);
    return ids;
}

TEST(CssSelectorTest, FindsWhatBrowsersFind) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"li", "1247"},
        {"LI.x", "24"},
        {".x.y", "4"},
        {"ul.big > li a", "36"},
        {"ul > a", ""},
        {"#l", "l"},
        {"*#b>p , li:first-child", "18"},
        {"li+li.x", "24"},
        {"#2 ~ li", "47"},
        {"p ~ a", "6"},
        {"[href]", "3"},
        {"a[href$=\".pdf\"]", "3"},
        {"a[href^='/a'][href*=pdf]", "3"},
        {"a[href$='/a.pdf.pdf']", ""},
        {"[lang|=en]", "3"},
        {"[class~=big]", "l"},
        {"[title=\"it's\"]", "6"},
        {"[data-n='']", "8"},
        {"[data-n^='']", ""},
        {"li:last-child", "7"},
        {"li:nth-child(2n+1)", "14"},
        {"li:nth-child( even )", "27"},
        {"li:nth-child(-n+2)", "12"},
        {"li:nth-child(n+3)", "47"},
        {"li:nth-last-child(1)", "7"},
        {"a:first-of-type", "36"},
        {"a:nth-of-type(2)", ""},
        {"li:not(.x)", "17"},
        {"p:empty", "5"},
        {"li:contains('c')", "4"},
        {"li:has(a)", "24"},
        {"ul:has(> a)", ""},
        {":has(>li.y>p+a)", "l"},
        {"li:has(+ .y)", "2"},
        {"li:has(~ li a[title])", "12"},
        {"li:has( [href] , p )", "24"},
        {"li:has(ul a)", ""},
        {"li:not(:has(*))", "17"},
        {"li:has(p) > a", "6"},
        {"li:has()", "refused"},
        {"li:has(a >)", "refused"},
        {"li:has(a", "refused"},
        {"", "refused"},
        {"li >", "refused"},
        {"li,,a", "refused"},
        {"a[href", "refused"},
        {"a:hover", "refused"},
        {":first-of-type", "refused"},
        {"li')] | //*[('", "refused"},
    };
    for (const auto& [selector, ids] : cases) EXPECT_EQ(Found(selector), ids) << selector;
    std::string deep;
    for (int depth = 0; depth < 1'000'000; ++depth) deep += ":not(";
    EXPECT_EQ(Found(deep), "refused");
}

TEST(CssSelectorTest, QuotesBothKinds) {
    EXPECT_EQ(XPathText("it's"), "\"it's\"");
    EXPECT_EQ(XPathText("it's \"x\""), "concat('','it',\"'s \",'\"x\"')");
}

}  // namespace
}  // namespace nodes
