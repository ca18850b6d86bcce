#pragma once

#include <string>
#include <string_view>

namespace base {

// Without the white space at both ends.
std::string_view Trim(std::string_view text);
// Without one line break at its end, which all has that a script prints.
std::string_view WithoutLineBreak(std::string_view text);
// Lowers A to Z and leaves everything else as it is.
std::string Lower(std::string_view text);
// Whether the two are equal, ignoring ASCII case.
bool SameIgnoringCase(std::string_view left, std::string_view right);

// Whether a new password is strong enough: 6 to 20 bytes with a digit, a small and a capital letter and one of
// !@#~$%^&*()+|_
bool CheckPasswordLever(std::string_view password);

// A stored secret as settings pages show it: its first three and last four bytes, or nothing of a short one.
std::string MaskApiKey(std::string_view secret);

// Whether a name that a person gave must not become part of a path.
bool HasDangerousChars(std::string_view name);

}  // namespace base
