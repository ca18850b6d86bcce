#include "workspace/email_approvals/vote_link.h"

#include <fmt/format.h>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include "base/crypto/crypto.h"

namespace workspace {

std::string EncryptVote(std::string_view key, std::int64_t operation_id, bool approves) {
    return base::DesEncrypt(key, fmt::format("{}#{}", operation_id, approves));
}

std::vector<std::string> DecryptVote(std::string_view key, std::string_view data) {
    const std::string text = base::DesDecrypt(key, data);
    std::vector<std::string> parts;
    boost::split(parts, text, boost::is_any_of("#"));
    return parts;
}

}  // namespace workspace
