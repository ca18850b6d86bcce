#pragma once

#include <string>
#include <string_view>

namespace chat {

// Markdown as models and people write it, in Telegram's own kind: there "**" marks nothing, "_" also counts within
// "file_name", and "list[0]" loses its brackets.
std::string ToTelegramMarkdown(std::string_view markdown);

}  // namespace chat
