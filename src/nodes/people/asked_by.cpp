/*
 * Fills a catalogue text with the run's name and the person who began it; a workflowId of 0 or
 * less picks the wording for a test.
 */
#include "nodes/people/asked_by.h"

#include <boost/algorithm/string/replace.hpp>

#include "config/catalogues.h"
#include "runs/records/execution.h"

namespace nodes {

std::string AskedBy(const runs::Execution& run, const config::Catalogues& catalogues, std::string_view language) {
    if (run.begunBy.empty()) return {};
    std::string text(catalogues.Text(language, run.workflowId > 0 ? "approvals.asked_by" : "approvals.asked_in_test"));
    boost::replace_first(text, "{workflow}", run.name);
    boost::replace_first(text, "{user}", run.begunBy);
    return text;
}

}  // namespace nodes
