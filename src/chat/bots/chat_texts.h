#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace accounts {
class Languages;
}
namespace config {
class Catalogues;
}

namespace chat {

// What bots say by themselves. Nobody knows the language of those who write to them, so it is that of the built-in
// administrator.
class ChatTexts {
public:
    ChatTexts(const config::Catalogues& catalogues, accounts::Languages& languages)
        : catalogues_(catalogues), languages_(languages) {}

    // The text of this key. Each "%s" in it is replaced by the next value.
    std::string operator()(std::string_view key, std::initializer_list<std::string_view> values = {}) const;
    std::string Language() const;

private:
    const config::Catalogues& catalogues_;
    accounts::Languages& languages_;
};

}  // namespace chat
