#pragma once

#include <clocale>

namespace http {

// libcurl turns a host such as "bücher.example" into the name that name servers know. It reads it in the encoding of
// the thread's locale, which is UTF-8 while this object lives.
class Utf8Locale {
public:
    Utf8Locale() {
        static const locale_t letters = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        if (letters) before_ = ::uselocale(letters);
    }
    ~Utf8Locale() {
        if (before_) ::uselocale(before_);
    }
    Utf8Locale(const Utf8Locale&) = delete;

private:
    locale_t before_ = nullptr;
};

}  // namespace http
