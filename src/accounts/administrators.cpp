/*
 * Writes one notice for each administrator in that person's language, with the names filled into
 * the title and fixed texts as type and content.
 */
#include "accounts/administrators.h"

#include <boost/algorithm/string/replace.hpp>

#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "accounts/messages/messages.h"
#include "accounts/users.h"
#include "base/text/utf8.h"
#include "config/catalogues.h"

namespace accounts {

void TellAdministrators(Accounts& accounts, const config::Catalogues& catalogues, std::string_view title,
                        const std::map<std::string, std::string>& names, bool is_daily) {
    // Counted in characters, not bytes. Three names thus add at most 900 characters to a title.
    constexpr std::size_t kMaxName = 300;  // the column holds three of them
    for (const std::string& user : accounts.users.GetAdministrators()) {
        const std::string language = accounts.languages.GetLanguage(user);
        std::string text(catalogues.Text(language, title));
        // A name "project" fills the first "{project}" in the text. A place that the text lacks is
        // passed over, so a translation may leave a name out.
        for (const auto& [place, name] : names)
            boost::replace_first(text, "{" + place + "}", base::FirstCharacters(name, kMaxName));
        accounts.messages.AddOrUpdateMessage({.user = user,
                                              .type = std::string(catalogues.Text(language, "projects.title")),
                                              .title = std::move(text),
                                              .content = std::string(catalogues.Text(language, "projects.deserted")),
                                              .isDaily = is_daily});
    }
}

}  // namespace accounts
