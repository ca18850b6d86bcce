/*
 * Puts the name of a project's disabled owner into a catalogue text in the given language; without
 * such an owner it returns before any text is fetched.
 */
#include "nodes/people/disabled_owner.h"

#include <boost/algorithm/string/replace.hpp>

#include "accounts/projects/projects.h"
#include "config/catalogues.h"

namespace nodes {

std::string DisabledOwnerNote(accounts::Projects& projects, const config::Catalogues& catalogues,
                              std::string_view project, std::string_view language) {
    const std::string owner = projects.GetTitle(project).disabledOwner;
    if (owner.empty()) return {};
    std::string note(catalogues.Text(language, "projects.disabled_owner"));
    boost::replace_first(note, "{user}", owner);
    return note;
}

}  // namespace nodes
