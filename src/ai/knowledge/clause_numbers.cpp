/*
 * Works out the numbers that a Word document shows before its paragraphs but doesn't store in
 * their text. The constructor reads the styles and the lists with their levels; ParagraphFormat
 * collects the properties of a style or a paragraph from the XML. Next completes them from the
 * styles, counts the paragraph and writes its number. It changes the counters, so it has to be
 * called once for each paragraph, in the order of the document.
 */
#include "ai/knowledge/clause_numbers.h"

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <utility>

#include "engine/number.h"

namespace ai {
namespace {

// What is no number counts as 0, and what is out of range as the nearest limit, so a level can
// serve as an index.
std::size_t ToCount(const std::string& text, std::int64_t max = 32767) {
    return static_cast<std::size_t>(std::clamp<std::int64_t>(engine::ToInteger(text).value_or(0), 0, max));
}
std::size_t ToLevel(const std::string& text) { return ToCount(text, 8); }

std::string Written(std::size_t number, std::string_view format) {
    if (format == "none") return {};
    // Sorted from the largest, with pairs such as "iv" as signs of their own, so taking the
    // largest that fits is enough: 14 gives "x", then "iv".
    constexpr std::pair<std::size_t, std::string_view> kRoman[] = {
        {1000, "m"}, {900, "cm"}, {500, "d"}, {400, "cd"}, {100, "c"}, {90, "xc"}, {50, "l"},
        {40, "xl"},  {10, "x"},   {9, "ix"},  {5, "v"},    {4, "iv"},  {1, "i"}};
    std::string text;
    // 28 gives (28 + 25) / 26 = 2 letters, each 'a' + 27 % 26, which is "bb".
    if (format.ends_with("Letter") && number > 0)  // "z" comes before "aa", and that before "bb"
        text.assign((number + 25) / 26, static_cast<char>('a' + (number - 1) % 26));
    if (format.ends_with("Roman"))
        for (const auto& [value, sign] : kRoman)
            for (; number >= value; number -= value) text += sign;
    // Also reached by formats not handled above and by a 0 in letters or Roman numerals, all
    // written in decimal. 7 as decimalZero gives "07".
    if (text.empty()) return (format == "decimalZero" && number < 10 ? "0" : "") + std::to_string(number);
    return format.starts_with("upper") ? boost::to_upper_copy(text) : text;
}

}  // namespace

void ParagraphFormat::Take(const workspace::XmlStream& xml) {
    // A new paragraph starts empty, so nothing carries over from the one before. For a style,
    // `style` holds the one it is based on.
    if (xml.Begins("p")) *this = {};
    else if (xml.Begins("pStyle") || xml.Begins("basedOn")) style = xml.Attribute("val");
    else if (xml.Begins("numId")) list = xml.Attribute("val");
    else if (xml.Begins("ilvl")) level = xml.Attribute("val");
    else if (xml.Begins("del") || xml.Begins("moveFrom") || xml.Begins("vanish")) is_gone = xml.Attribute("val") != "0";
}

ClauseNumbers::ClauseNumbers(workspace::ZipArchive& archive) {
    // Without these files there are no lists, and Next returns "" for each paragraph.
    if (!archive.Has("word/numbering.xml") || !archive.Has("word/styles.xml")) return;
    std::string id;
    workspace::XmlStream styles(archive.Open("word/styles.xml"));
    while (styles.Next())
        if (styles.Begins("style")) id = styles.Attribute("styleId");
        else styles_[id].Take(styles);

    workspace::XmlStream xml(archive.Open("word/numbering.xml"));
    std::map<std::string, std::string> linked;  // levels that a style defines, in a list of its own
    std::size_t level = 0;
    // `id` and `level` stay those of the last element that set them, so the branches rely on the
    // order in the file. The prefix "levels " keeps the shared definitions apart from lists of the
    // same number, as both are keys of levels_.
    while (xml.Next())
        if (xml.Begins("abstractNum")) id = "levels " + xml.Attribute("abstractNumId");
        else if (xml.Begins("num")) id = xml.Attribute("numId");
        else if (xml.Begins("abstractNumId")) lists_[id] = "levels " + xml.Attribute("val");
        else if (xml.Begins("numStyleLink")) linked[id] = xml.Attribute("val");
        else if (xml.Begins("lvl") || xml.Begins("lvlOverride")) level = ToLevel(xml.Attribute("ilvl"));
        else if (xml.Begins("startOverride")) starts_[id][level] = ToCount(xml.Attribute("val"));
        else if (xml.Begins("start")) levels_[id][level].start = ToCount(xml.Attribute("val"));
        else if (xml.Begins("lvlRestart")) levels_[id][level].restart = ToCount(xml.Attribute("val"));
        else if (xml.Begins("numFmt")) levels_[id][level].format = xml.Attribute("val");
        else if (xml.Begins("isLgl")) levels_[id][level].is_legal = true;
        else if (xml.Begins("lvlText")) levels_[id][level].text = xml.Attribute("val");
    // Goes from the linked levels to the style, from there to the style's list, and takes the
    // levels of that one.
    for (auto& [list, levels] : lists_)
        if (const auto style = linked.find(levels); style != linked.end()) levels = lists_[styles_[style->second].list];
}

std::string ClauseNumbers::Next(ParagraphFormat format) {
    constexpr int kMaxStyles = 20;  // each based on the next one
    // Only gaps are filled, so the paragraph goes before its style, and a style before its base.
    // The limit ends a circle of styles.
    for (int style = 0; style < kMaxStyles && !format.style.empty(); ++style) {
        const ParagraphFormat& base = styles_[format.style];
        if (format.list.empty()) format.list = base.list;
        if (format.level.empty()) format.level = base.level;
        format.style = base.style;
    }
    // A paragraph that is gone returns before the counters change, so the next one gets its
    // number.
    const auto list = lists_.find(format.list);
    if (list == lists_.end() || format.is_gone) return {};
    auto& levels = levels_[list->second];
    // Lists with the same levels share their counters. An override is taken out when first used: a
    // list that starts at 1 does so once, then goes on with 2.
    for (const auto& [level, start] : std::exchange(starts_[format.list], {})) {
        levels[level].start = start;
        levels[level].latest.reset();
    }
    const std::size_t at = ToLevel(format.level);
    levels[at].latest = levels[at].latest ? *levels[at].latest + 1 : levels[at].start;
    // With a restart of 1, a level begins again after level 0 but not after level 1; with 0 it
    // never does.
    for (std::size_t below = at + 1; below < levels.size(); ++below)
        if (at < levels[below].restart) levels[below].latest.reset();
    // A list may write some levels in its own way.
    const auto& own = levels_[format.list];
    // Only the look comes from here; the counts are always those of `levels`.
    const auto written = [&](std::size_t level) -> const Level& {
        return own[level].format.empty() ? levels[level] : own[level];
    };
    const Level& clause = written(at);
    // Bullets are counted but have no text.
    if (clause.format == "bullet") return {};
    std::string text = clause.text;
    // "%1.%2" with counts 3 and 2 becomes "3.2". A higher level not yet counted shows its start,
    // and a legal clause writes the higher levels in decimal, so "III" becomes "3".
    for (std::size_t level = 0; level <= at; ++level) {
        const std::string form = clause.is_legal && level < at ? "decimal" : written(level).format;
        boost::replace_all(text, "%" + std::to_string(level + 1),
                           Written(levels[level].latest.value_or(levels[level].start), form));
    }
    return text.empty() ? text : text + " ";
}

}  // namespace ai
