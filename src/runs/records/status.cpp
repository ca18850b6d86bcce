/*
 * Converts statuses to their texts and back by position, so the texts must stand in the order of
 * the enum: "error" at index 3 is Status::Error.
 */
#include "runs/records/status.h"

#include <algorithm>
#include <iterator>

namespace runs {
namespace {

constexpr std::string_view kTexts[] = {"todo",   "doing", "done",     "error", "ignore",
                                       "cancel", "stop",  "stopping", "pause", "resume"};

}  // namespace

std::string_view Text(Status status) { return kTexts[static_cast<std::size_t>(status)]; }

Status ToStatus(std::string_view text) {
    const auto found = std::ranges::find(kTexts, text);
    return found == std::end(kTexts) ? Status::Todo : static_cast<Status>(found - kTexts);
}

}  // namespace runs
