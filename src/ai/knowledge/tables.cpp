/*
 * Copies the text without its marks and notes where each table's rows lie in the result. With the
 * marks around them, "a|b" and "\n1|2" become "a|b\n1|2", with rows from byte 3 to 7 and the names
 * "a|b".
 */
#include "ai/knowledge/tables.h"

#include <utility>

namespace ai {

TextWithTables FindTables(std::string_view marked) {
    constexpr std::size_t kMaxTables = 100'000;

    TextWithTables found;
    std::string& text = found.text;
    text.reserve(marked.size());
    std::size_t names = 0;
    for (const char character : marked) {
        if (character == kNamesBegin[0]) {
            names = text.size();
        } else if (character == kRowsBegin[0]) {
            // The names stay in the text; this is a copy.
            std::string line = text.substr(std::exchange(names, text.size()));
            line.erase(0, line.find_first_not_of('\n'));
            if (!line.empty() && found.tables.size() < kMaxTables)
                found.tables.push_back({text.size(), text.size(), std::move(line)});
        } else if (character == kRowsEnd[0]) {
            if (!found.tables.empty()) found.tables.back().end = text.size();
        } else {
            text += character;
        }
    }
    return found;
}

}  // namespace ai
