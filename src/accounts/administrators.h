#pragma once

#include <map>
#include <string>
#include <string_view>

namespace config {
class Catalogues;
}

namespace accounts {

struct Accounts;

// Tells the administrators what has stopped in a deserted project, once a day or only once: nobody there can do
// anything about it. The notice belongs to no project, since they are seldom members. `title` is the key of a text with
// places for these names. They stand in the title, because people can follow the addresses in a notice's text, and
// strangers may have chosen the names.
void TellAdministrators(Accounts& accounts, const config::Catalogues& catalogues, std::string_view title,
                        const std::map<std::string, std::string>& names, bool is_daily = true);

}  // namespace accounts
