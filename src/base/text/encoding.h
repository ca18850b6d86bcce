#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace base {

// A text in UTF-8 from another encoding, in which invalid bytes are replaced. Nothing when the encoding is unknown.
std::optional<std::string> Decode(std::string_view bytes, const std::string& encoding);

}  // namespace base
