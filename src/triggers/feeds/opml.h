#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// Lists of feeds, as feed readers export them. Members are named like the elements and attributes that hold them; all
// are texts, kept as they stand in the document.
namespace triggers {

struct Head {
    std::string title;
    std::string dateCreated;
    std::string dateModified;
    std::string ownerName;
    std::string ownerEmail;
    std::string ownerId;
    std::string docs;
    std::string expansionState;
    std::string vertScrollState;
    std::string windowTop;
    std::string windowBottom;
    std::string windowLeft;
    std::string windowRight;
};
BOOST_DESCRIBE_STRUCT(Head, (),
                      (title, dateCreated, dateModified, ownerName, ownerEmail, ownerId, docs, expansionState,
                       vertScrollState, windowTop, windowBottom, windowLeft, windowRight))

// A feed, or a group of them.
struct Outline {
    std::string text;
    std::string type;
    std::string isComment;
    std::string isBreakpoint;
    std::string created;
    std::string category;
    std::string xmlUrl;
    std::string htmlUrl;
    std::string url;
    std::string language;
    std::string title;
    std::string version;
    std::string description;
    std::vector<Outline> outlines;
};
BOOST_DESCRIBE_STRUCT(Outline, (),
                      (text, type, isComment, isBreakpoint, created, category, xmlUrl, htmlUrl, url, language, title,
                       version, description))

class OPML {
public:
    // Throws Error when the text is no such document. It may come from anywhere: see ParseFeed.
    explicit OPML(std::string_view text);

    const std::string& Version() const { return version_; }
    const triggers::Head& Head() const { return head_; }
    const std::vector<Outline>& Outlines() const { return outlines_; }
    // The addresses of the feeds that stand directly in the list, or in a group of it.
    std::vector<std::string> Feeds() const;
    // The document as text. What is empty is left out, but for the head's title and the texts of outlines.
    std::string XML() const;

private:
    std::string version_;
    triggers::Head head_;
    std::vector<Outline> outlines_;
};

}  // namespace triggers
