#include "runs/live/result.h"

#include <fmt/format.h>

namespace runs {

Result Result::Unclear(const std::string& uid) {
    return {.uid = uid,
            .error = fmt::format("execution {} can't be stored at the moment: look later how it has ended", uid),
            .is = Is::Unclear};
}

Result Result::GoesOn(const std::string& uid) {
    return {.uid = uid,
            .error = fmt::format("the server is ending: execution {} will go on, so look later how it has ended", uid),
            .is = Is::Unclear};
}

Result Result::CutOff(const std::string& uid) {
    return {.uid = uid,
            .error = fmt::format("execution {} has ended with its server, before it was done", uid),
            .is = Is::Unclear};
}

}  // namespace runs
