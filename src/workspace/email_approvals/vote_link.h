#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace workspace {

// The end of the link by which a member votes: "12#true", which names the vote and the choice, encrypted.
std::string EncryptVote(std::string_view key, std::int64_t operation_id, bool approves);

// The parts of that text, whatever it is; throws Error when it can't be decrypted.
std::vector<std::string> DecryptVote(std::string_view key, std::string_view data);

}  // namespace workspace
