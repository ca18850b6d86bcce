#pragma once

#include <array>
#include <cstddef>
#include <map>
#include <optional>
#include <string>

#include "workspace/sheets/xml_stream.h"

namespace ai {

// What a paragraph of a DOCX, or a style, says of its number. The style that it names tells the rest.
struct ParagraphFormat {
    std::string style, list, level;
    bool is_gone = false;  // deleted, moved or hidden

    void Take(const workspace::XmlStream& xml);
};

// Counts the clauses of a DOCX, whose text lacks their numbers.
class ClauseNumbers {
public:
    ClauseNumbers() = default;
    explicit ClauseNumbers(workspace::ZipArchive& archive);

    // What stands in front of the next paragraph, such as "4.2 "; "" for one without a number.
    std::string Next(ParagraphFormat format);

private:
    struct Level {
        std::size_t start = 1;
        std::size_t restart = 9;   // begins anew behind a clause of so many levels above
        std::string format, text;  // such as "lowerRoman" and "%1.%2"
        bool is_legal = false;     // with plain numbers for the levels above
        std::optional<std::size_t> latest;
    };

    std::map<std::string, ParagraphFormat> styles_;
    std::map<std::string, std::array<Level, 9>> levels_;
    // A list goes on from others with the same levels, unless it has starts of its own.
    std::map<std::string, std::string> lists_;
    std::map<std::string, std::map<std::size_t, std::size_t>> starts_;
};

}  // namespace ai
