/*
 * Applies a model's edits to a text, all or none. ApplyEdits looks for each old text both to the
 * letter and in a normalised form with plain quotes, dashes and blanks and no white space at line
 * ends. If every old text is there to the letter, the replacements are made in the content itself.
 * Otherwise they are made in the normalised text, and ReplacedInLines takes only the touched lines
 * from there. The line indexes of both texts have to agree for this, so normalising works line by
 * line.
 */
#include "agents/tools/text_edits.h"

#include <fmt/format.h>
#include <utf8proc.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <optional>
#include <span>

#include "base/error.h"
#include "base/text/characters.h"
#include "base/text/search.h"
#include "base/text/utf8.h"

namespace agents {
namespace {

// Begin and length count bytes of the content when all edits are exact, else bytes of the
// normalised text. One call never mixes the two.
struct Match {
    std::size_t edit = 0;  // its place in the call
    std::size_t begin = 0;
    std::size_t length = 0;
    // A view into the edit's own string, so the edits must stay unchanged as long as matches are
    // in use.
    std::string_view newText;

    std::size_t End() const { return begin + length; }
};

struct Line {
    std::size_t begin = 0;
    std::size_t end = 0;  // behind its line break
};

// "a\nb" gives {0, 2} and {2, 3}. Without a break, find returns npos and min brings the end back
// to the text's size. A final break opens no further line, and an empty text has none.
std::vector<Line> LinesOf(std::string_view text) {
    std::vector<Line> lines;
    for (std::size_t begin = 0; begin < text.size(); begin = lines.back().end)
        lines.push_back({begin, std::min(text.find('\n', begin), text.size() - 1) + 1});
    return lines;
}

// Tab, line feed and their like are control characters without a separator category, so they are
// named by their codes.
bool IsSpace(utf8proc_int32_t code) {
    const auto category = utf8proc_category(code);
    return category == UTF8PROC_CATEGORY_ZS || category == UTF8PROC_CATEGORY_ZL || category == UTF8PROC_CATEGORY_ZP ||
           (code >= '\t' && code <= '\r') || code == 0x85;
}

// What a model would type for this character.
utf8proc_int32_t Plain(utf8proc_int32_t code) {
    if (code >= 0x2018 && code <= 0x201B) return '\'';
    if (code >= 0x201C && code <= 0x201F) return '"';
    if ((code >= 0x2010 && code <= 0x2015) || code == 0x2212) return '-';
    // Only the kind of blank changes, not the number: two blanks never match one. A tab isn't
    // among these and stays a tab.
    if (code == 0xA0 || (code >= 0x2002 && code <= 0x200A) || code == 0x202F || code == 0x205F || code == 0x3000)
        return ' ';
    return code;
}

// One line without the differences that models overlook.
std::string NormalizedLine(std::string_view line) {
    // The line must come without its break, which counts as white space and would be cut off with
    // the rest.
    const std::string composed = base::ComposedPlainly(line);
    std::string normalized;
    std::size_t end = 0;  // behind the last character that is no white space
    for (std::string_view rest = composed; !rest.empty();) {
        const std::size_t length = base::SequenceLength(rest);
        // A stray byte is kept as it is and counts as visible, so text in another encoding passes
        // through unharmed.
        if (length == 0) {  // no UTF-8
            normalized += rest[0];
            end = normalized.size();
            rest.remove_prefix(1);
            continue;
        }
        utf8proc_int32_t code = 0;
        utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(rest.data()), static_cast<utf8proc_ssize_t>(length),
                         &code);
        utf8proc_uint8_t bytes[4];
        const auto size = utf8proc_encode_char(Plain(code), bytes);
        normalized.append(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size));
        // Blanks are appended too, but don't move the end. Those inside a line survive once a
        // visible character follows, and the resize below drops the others.
        if (!IsSpace(code)) end = normalized.size();
        rest.remove_prefix(length);
    }
    normalized.resize(end);
    return normalized;
}

// Has a line for each line of the text.
std::string Normalized(std::string_view text) {
    std::string normalized;
    // A last line of blanks alone and without a break becomes empty, so "a\n  " has two lines and
    // its normalised form "a\n" one. The lines before it keep their indexes.
    for (const Line& line : LinesOf(text)) {
        const std::string_view whole = text.substr(line.begin, line.end - line.begin);
        const bool ends = whole.ends_with('\n');
        normalized += NormalizedLine(whole.substr(0, whole.size() - (ends ? 1 : 0)));
        if (ends) normalized += '\n';
    }
    return normalized;
}

// Where this place of the text lies in its normalised form.
std::size_t NormalizedPlace(std::string_view text, std::size_t place) {
    // The added "x" shields blanks at the end of the prefix from being cut, and the subtraction
    // takes it off again. For "go \ngo" and place 4, the prefix becomes "go\nx", which gives place
    // 3.
    return Normalized(std::string(text.substr(0, place)) + "x").size() - 1;
}

// An old text in its normalised form. The blanks at its end are found before more text, and the end of a line, which
// has lost its own, stands for them.
struct Wanted {
    struct Place {
        std::size_t begin = 0;
        std::size_t length = 0;
    };

    explicit Wanted(std::string_view text) : form(Normalized(text)) {
        const std::string last(text.substr(text.rfind('\n') + 1));
        // The "x" makes the trailing blanks survive. For "word  " the difference between "word  x"
        // and "word" is "  x", and the pop leaves the two blanks.
        blanks = NormalizedLine(last + "x").substr(NormalizedLine(last).size());
        blanks.pop_back();
    }
    std::vector<Place> FindIn(std::string_view text) const {
        std::vector<Place> places;
        // An old text of blanks alone has nothing left to look for in a normalised text.
        if (form.empty()) return places;
        for (const std::size_t at : base::FindAll(text, form)) {
            // The form "word" with two blanks matches before a line end, with length 4, but not in
            // "words", where neither the blanks nor a line end follow.
            const std::string_view behind = text.substr(at + form.size());
            if (behind.starts_with(blanks)) places.push_back({at, form.size() + blanks.size()});
            else if (behind.empty() || behind.starts_with('\n')) places.push_back({at, form.size()});
        }
        return places;
    }
    std::string form;
    std::string blanks;
};

std::string Replaced(std::string text, std::span<const Match> matches, std::size_t offset = 0) {
    // Works from the back, so that a replacement doesn't shift the places still to come. The
    // matches must be sorted and disjoint; offset is where this text begins within the one they
    // were found in.
    for (std::size_t at = matches.size(); at-- > 0;)
        text.replace(matches[at].begin - offset, matches[at].length, matches[at].newText);
    return text;
}

// The matches lie in the normalised text. Only the lines that they touch come from there.
std::string ReplacedInLines(std::string_view content, std::string_view normalized, std::span<const Match> matches) {
    // Called with at least one match, none of them empty, so both texts have a line.
    const std::vector<Line> lines = LinesOf(content);
    const std::vector<Line> plain = LinesOf(normalized);
    std::string result;
    std::size_t next = 0;  // line to copy
    for (std::size_t first = 0; first < matches.size();) {
        const auto line_of = [&](std::size_t place) {
            return static_cast<std::size_t>(std::ranges::upper_bound(plain, place, {}, &Line::begin) - plain.begin() -
                                            1);
        };
        const std::size_t begin = line_of(matches[first].begin);
        std::size_t end = begin;
        std::size_t last = first;
        // Edits that share a line are made together.
        for (; last < matches.size() && (last == first || line_of(matches[last].begin) < end); ++last)
            end = std::max(end, line_of(matches[last].End() - 1) + 1);
        // Untouched lines before the group come from the content, byte for byte.
        result += content.substr(lines[next].begin, lines[begin].begin - lines[next].begin);
        const std::size_t offset = plain[begin].begin;
        result += Replaced(std::string(normalized.substr(offset, plain[end - 1].end - offset)),
                           matches.subspan(first, last - first), offset);
        next = end;
        first = last;
        // No line is left to copy, and lines[next] below would lie past the end.
        if (next == lines.size()) return result;
    }
    return result.append(content.substr(lines[next].begin));
}

}  // namespace

std::string_view DetectLineEnding(std::string_view text) {
    // A text that begins with a break has nothing before it to look at, hence the test for end >
    // 0.
    const std::size_t end = text.find('\n');
    return end != text.npos && end > 0 && text[end - 1] == '\r' ? "\r\n" : "\n";
}

std::string NormalizeToLF(std::string text) {
    // Pairs go first. Were single "\r" replaced before them, each "\r\n" would turn into two
    // breaks.
    boost::replace_all(text, "\r\n", "\n");
    std::ranges::replace(text, '\r', '\n');
    return text;
}

std::string ApplyEdits(std::string_view content, std::vector<TextEdit> edits, std::string_view path) {
    const bool is_one = edits.size() == 1;
    // Finished for all edits before any search, so an empty old text is refused whatever the
    // others hold.
    for (std::size_t at = 0; at < edits.size(); ++at) {
        edits[at].oldText = NormalizeToLF(std::move(edits[at].oldText));
        edits[at].newText = NormalizeToLF(std::move(edits[at].newText));
        if (edits[at].oldText.empty())
            base::ThrowInternal(is_one ? fmt::format("oldText must not be empty in {}", path)
                                       : fmt::format("edits[{}].oldText must not be empty in {}", at, path));
    }
    const std::string normalized = Normalized(content);
    // A single old text that isn't there to the letter moves the whole call to the normalised
    // text.
    const bool is_exact =
        std::ranges::all_of(edits, [&](const TextEdit& edit) { return base::Contains(content, edit.oldText); });

    std::vector<Match> matches;
    for (std::size_t at = 0; at < edits.size(); ++at) {
        const std::string& old_text = edits[at].oldText;
        const Wanted wanted(old_text);
        std::vector<Wanted::Place> places = wanted.FindIn(normalized);
        const std::vector<std::size_t> exact = base::FindAll(content, old_text);
        // What stands there to the letter is meant, and no line that only resembles it.
        if (exact.size() == 1 && !places.empty()) {
            // For "'a'\n‘a’" and the old text "'a'", both lines match when normalised. The exact
            // one is at 0, so only that place remains.
            const std::size_t place = NormalizedPlace(content, exact[0]);
            std::erase_if(places, [&](const Wanted::Place& each) { return each.begin != place; });
        }
        // Exact occurrences decide if there are any; only without them do similar ones count.
        const std::size_t count = exact.empty() ? places.size() : exact.size();
        if (count > 1)
            base::ThrowInternal(
                is_one ? fmt::format("found {} occurrences of the text in {}. The text must be unique. Please provide "
                                     "more context to make it unique",
                                     count, path)
                       : fmt::format("found {} occurrences of edits[{}] in {}. Each oldText must be unique. Please "
                                     "provide more context to make it unique",
                                     count, at, path));
        if (places.empty() && !is_exact)
            base::ThrowInternal(is_one ? fmt::format("could not find the exact text in {}. The old text must match "
                                                     "exactly including all whitespace and newlines",
                                                     path)
                                       : fmt::format("could not find edits[{}] in {}. The oldText must match exactly "
                                                     "including all whitespace and newlines",
                                                     at, path));
        // All edits are exact here, so exact has an entry, and the count above has ruled out a
        // second.
        if (is_exact) matches.push_back({at, exact[0], old_text.size(), edits[at].newText});
        else matches.push_back({at, places.front().begin, places.front().length, edits[at].newText});
    }
    // Once sorted, comparing neighbours is enough to find any overlap. Edits that merely touch,
    // one beginning where the other ends, are allowed.
    std::ranges::stable_sort(matches, {}, &Match::begin);
    for (std::size_t at = 1; at < matches.size(); ++at)
        if (matches[at].begin < matches[at - 1].End())
            base::ThrowInternal(
                fmt::format("edits[{}] and edits[{}] overlap in {}. Merge them into one edit or target "
                            "disjoint regions.",
                            matches[at - 1].edit, matches[at].edit, path));
    std::string result =
        is_exact ? Replaced(std::string(content), matches) : ReplacedInLines(content, normalized, matches);
    if (result == content)
        base::ThrowInternal(fmt::format("no changes made to {}. The {} produced identical content", path,
                                        is_one ? "replacement" : "replacements"));
    return result;
}

}  // namespace agents
