/*
 * Rewrites faulty XML in a single pass, so that a parser gets further with it. The Mender
 * alternates between text up to the next "<" and one piece of markup, moving both from rest_ to
 * mended_. Start tags are written anew with quoted attributes and go onto open_; an end tag closes
 * its element along with what is still open inside, or vanishes when no such element is open.
 * Names in open_ and count_ are views of the input, which has to outlive the Mender. What is open
 * at the end stays open.
 */
#include "triggers/feeds/xml_mending.h"

#include <fmt/format.h>
#include <libxml/HTMLparser.h>
#include <re2/re2.h>

#include <algorithm>
#include <unordered_map>
#include <utility>
#include <vector>

namespace triggers::xml {
namespace {

// What stands for the "&" that begins `rest`, and how much of `rest` that replaces. Entities become numbers, since
// libxml2 drops the others once a document isn't well-formed; and so does an "&" that begins none.
std::pair<std::string, std::size_t> MendEntity(std::string_view rest) {
    // Counts the "&" and the ";" too, so names of up to 8 characters are found. "&nbsp;" has its
    // ";" at 5 and gives "&#160;" for 6 characters; the "&" in "AT&T" gives "&#38;" for 1.
    constexpr std::size_t kLongestName = 10;
    if (rest.substr(1).starts_with('#')) return {"&", 1};
    const auto end = rest.substr(0, kLongestName).find(';');
    const std::string name(end == rest.npos ? std::string_view() : rest.substr(1, end - 1));
    if (const htmlEntityDesc* entity = htmlEntityLookup(reinterpret_cast<const xmlChar*>(name.c_str())))
        return {fmt::format("&#{};", entity->value), end + 1};
    return {"&#38;", 1};
}

// Texts come in any encoding that has the characters of ASCII.
class Mender {
public:
    explicit Mender(std::string_view text) : rest_(text) {}

    std::string Run() {
        // Comes to an end because AddMarkup consumes at least one character each time.
        while (!rest_.empty()) {
            AddText(Take(rest_.find('<')));
            if (!rest_.empty()) AddMarkup();
        }
        return std::move(mended_);
    }

private:
    std::string_view Take(std::size_t length) {
        const std::string_view piece = rest_.substr(0, length);
        rest_.remove_prefix(piece.size());
        return piece;
    }

    void AddText(std::string_view text) {
        for (std::size_t at = text.find('&'); at != text.npos; at = text.find('&')) {
            const auto [replacement, length] = MendEntity(text.substr(at));
            mended_.append(text.substr(0, at)).append(replacement);
            text.remove_prefix(at + length);
        }
        mended_ += text;
    }

    void AddSign() {
        Take(1);
        mended_ += "&#60;";
    }

    void AddMarkup() {
        constexpr std::pair<std::string_view, std::string_view> kVerbatim[] = {
            {"<![CDATA[", "]]>"}, {"<!--", "-->"}, {"<?", "?>"}};
        for (const auto& [begin, end] : kVerbatim) {
            if (!rest_.starts_with(begin)) continue;
            const std::size_t at = rest_.find(end);
            mended_ += Take(at == rest_.npos ? at : at + end.size());
            return;
        }
        // The rest of a declaration such as a DOCTYPE then passes as text.
        if (rest_.starts_with("<!")) mended_ += Take(2);
        else if (rest_.starts_with("</")) AddEndTag();
        else AddStartTag();
    }

    void AddStartTag() {
        static const re2::RE2 kName(R"(<([a-zA-Z_\x80-\xff][\w:.\x80-\xff-]*))", re2::RE2::Latin1);
        static const re2::RE2 kAttribute(R"([\s/]*([a-zA-Z_:\x80-\xff][\w:.\x80-\xff-]*))"
                                         R"-((?:\s*=\s*(?:"([^"<]*)"|'([^'<]*)'|([^\s"'<>]+)))?)-",
                                         re2::RE2::Latin1);
        re2::StringPiece rest(rest_);
        re2::StringPiece name;
        // A "<" before a digit, or a name that runs into a sign such as "@", begins no tag and
        // becomes text.
        if (!re2::RE2::Consume(&rest, kName, &name) || (!rest.empty() && !IsOneOf(rest[0], " \t\r\n/>")))
            return AddSign();
        const std::size_t begin = mended_.size();
        mended_.append("<").append(name);
        while (!rest.empty() && !IsOneOf(rest[0], "<>")) {
            re2::StringPiece attribute, quoted, single, plain;
            if (!re2::RE2::Consume(&rest, kAttribute, &attribute, &quoted, &single, &plain)) {
                // With the blanks in front of it, which would be read again for each of them.
                const std::size_t blanks = std::string_view(rest).find_first_not_of(" \t\r\n\f/");
                rest.remove_prefix(std::clamp<std::size_t>(blanks, 1, rest.size()));
                continue;
            }
            // Of the three kinds of value, only one in apostrophes can hold a double quote, so it
            // keeps its apostrophes. An attribute without a value gets an empty one.
            const char quote = single.empty() ? '"' : '\'';
            mended_.append(" ").append(attribute).append("=") += quote;
            for (const std::string_view value : {quoted, single, plain}) AddText(value);
            mended_ += quote;
        }
        if (rest.empty() || rest[0] != '>') {
            // Takes back what has been written of a tag that turns out to have no end.
            mended_.resize(begin);
            if (rest.empty()) rest_ = {};  // cut off; the parser would take "<item" for an empty one
            else AddSign();
            return;
        }
        // Entries stand beside each other.
        if (IsFeed() && (name == "item" || name == "entry") && IsOpen(name)) {
            // The new tag is already written, so it is set aside while the end tags go in before
            // it. With item and title open, a new item first gets the ends of title and item.
            const std::string entry = mended_.substr(begin);
            mended_.resize(begin);
            Close(name);
            mended_ += entry;
        }
        const std::string_view tag = Take(rest_.size() - rest.size() + 1);
        // Errors are told with their lines.
        const auto kept = std::ranges::count(std::string_view(mended_).substr(begin), '\n');
        // Line breaks within attribute values have been copied already: with 3 in the tag and 1 of
        // them in a value, 2 are added.
        mended_.append(static_cast<std::size_t>(std::ranges::count(tag, '\n') - kept), '\n');
        // These never get into open_, so a later end tag for a br finds nothing open and is
        // dropped.
        const bool is_empty = tag.ends_with("/>") || name == "br" || name == "hr";
        mended_ += is_empty ? "/>" : ">";
        if (is_empty) return;
        open_.push_back(name);
        ++count_[name];
    }

    void AddEndTag() {
        static const re2::RE2 kEnd(R"(</\s*([a-zA-Z_\x80-\xff][\w:.\x80-\xff-]*)[^<>]*(>?))", re2::RE2::Latin1);
        re2::StringPiece rest(rest_);
        re2::StringPiece name, end;
        if (!re2::RE2::Consume(&rest, kEnd, &name, &end)) return AddSign();
        // An end tag that the end of the text cuts off is dropped and leaves its element open; one
        // that is broken off by another "<" still closes it.
        const bool is_cut_off = end.empty() && rest.empty();
        rest_ = rest;
        if (!is_cut_off && IsOpen(name)) Close(name);
    }

    bool IsFeed() const {
        const std::string_view root = open_.empty() ? std::string_view() : open_.front();
        return root == "rss" || root == "feed" || root.ends_with("RDF");
    }

    bool IsOpen(std::string_view name) const {
        const auto open = count_.find(name);
        return open != count_.end() && open->second > 0;
    }

    // With all that is open within it.
    void Close(std::string_view name) {
        // The name has to be open, or open_ would run empty; callers ask IsOpen first. Ends with
        // the innermost element of that name.
        for (std::string_view last; last != name;) {
            last = open_.back();
            open_.pop_back();
            --count_[last];
            mended_.append("</").append(last).append(">");
        }
    }

    static bool IsOneOf(char character, std::string_view characters) {
        return characters.find(character) != characters.npos;
    }

    std::string_view rest_;
    std::string mended_;
    std::vector<std::string_view> open_;  // elements, from the root to the innermost
    // How many elements of open_ bear a name, so that IsOpen needn't search; it has to change
    // together with open_.
    std::unordered_map<std::string_view, std::size_t> count_;
};

}  // namespace

std::string Mend(std::string_view text) {
    // UTF-16 takes at least two bytes for a character, so patterns made for single bytes would
    // miss or tear the markup. Such a text stays as it is.
    const bool is_utf16 = text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF");
    return is_utf16 ? std::string(text) : Mender(text).Run();
}

}  // namespace triggers::xml
