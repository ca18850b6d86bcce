#include "storage/connection.h"

namespace storage {

std::string Containing(std::string_view text) {
    std::string pattern = "%";
    for (const char character : text) {
        if (character == '%' || character == '_' || character == '!') pattern += '!';
        pattern += character;
    }
    return pattern + '%';
}

}  // namespace storage
