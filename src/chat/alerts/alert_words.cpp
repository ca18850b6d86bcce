/*
 * Turns a failed run into the text of an alert: the workflow, what failed, advice and a link. The
 * language is looked up first, for the person as whom the project works, and then picks both the
 * catalogue texts and the title of the faulty setting. Workflow, failure and advice are shortened
 * together, and the link is added afterwards so that it is never cut.
 */
#include "chat/alerts/alert_words.h"

#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/languages.h"
#include "accounts/projects/projects.h"
#include "config/catalogues.h"
#include "config/links.h"
#include "workflows/document/node_types.h"

namespace chat {
namespace {

// The platform that takes the shortest texts takes 4096 bytes. Before this come the run's uid and its project.
constexpr std::size_t kMaxBytes = 3500;

// Steps back over UTF-8 continuation bytes so that no letter is split. If a three-byte letter
// starts at byte 3499, byte 3500 lies within it, so the cut moves to 3499 and drops the whole
// letter. The ellipsis comes on top of kMaxBytes.
std::string Shortened(const std::string& text) {
    if (text.size() <= kMaxBytes) return text;
    std::size_t end = kMaxBytes;
    while (end > 0 && (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80) --end;  // within a letter
    return text.substr(0, end) + "…";
}

// As the node's form calls it.
std::string TitleOf(const workflows::NodeType* type, const std::string& key, const std::string& language) {
    // Falls back to the bare key when the type, the setting or a title in this language is
    // missing.
    if (!type) return key;
    const auto setting = std::ranges::find(type->settings, key, &workflows::NodeSetting::key);
    if (setting == type->settings.end()) return key;
    const auto title = setting->title.find(language);
    return title == setting->title.end() ? key : title->second;
}

}  // namespace

std::string AlertWords::Describe(const FailedRun& run) const {
    const std::string language = accounts_.languages.GetLanguage(accounts_.projects.WorksAs(run.project, run.owner));
    std::string failed(texts_.Text(language, run.node.empty() ? "run.failed" : "run.failed_at"));
    boost::replace_first(failed, "{name}", run.node);
    const std::string text = fmt::format("{}: {}\n{}", run.workflow, failed, Advice(run, language));
    const std::string page = run.page.empty() ? "/#/execution/" + run.uid : run.page;
    return fmt::format("{}\n{}", Shortened(text), config::PublicLink(settings_, page));
}

std::string AlertWords::Advice(const FailedRun& run, const std::string& language) const {
    const base::Reason& reason = run.reason;
    // These codes get no advice from the catalogue: the detail is shown as it is, or the run's
    // message when there is none.
    if (reason.code.empty() || reason.code == "other" || reason.code == "raised")
        return reason.detail.empty() ? run.message : reason.detail;
    // A value named "empty" takes precedence over the code: it selects the text "mend.empty" and
    // stands in for the setting's title.
    const auto empty = reason.values.find("empty");
    const bool is_empty = empty != reason.values.end();
    std::string advice(texts_.Text(language, is_empty ? "mend.empty" : "mend." + reason.code));
    boost::replace_all(advice, "{setting}",
                       is_empty ? empty->second : TitleOf(types_.Find(run.nodeType), reason.setting, language));
    for (const auto& [name, value] : reason.values) boost::replace_all(advice, "{" + name + "}", value);
    // The detail is added after the placeholders are filled, so braces in it stay as they are.
    return reason.detail.empty() ? advice : fmt::format("{}\n{}", advice, reason.detail);
}

}  // namespace chat
