/*
 * Builds `like` patterns that take a person's text literally.
 */
#include "storage/connection.h"

#include "base/text/characters.h"

namespace storage {

std::string Containing(std::string_view text) {
    std::string pattern = "%";
    for (const char character : base::Composed(text)) {  // as names are stored
        // With `!` as the escape character "a_b!" becomes "%a!_b!!%".
        if (character == '%' || character == '_' || character == '!') pattern += '!';
        pattern += character;
    }
    return pattern + '%';
}

}  // namespace storage
