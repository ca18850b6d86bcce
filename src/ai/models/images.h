#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/models/completions.h"

namespace ai {

struct Image {
    std::string_view type;  // "image/png"
    std::string_view base64;
};
// The image within a data URL; empty for another address.
Image ReadDataUrl(std::string_view address);

bool HasImages(const std::vector<Message>& messages);

// The request with the images in place of their addresses; nothing when it has no addresses. Throws Error when one
// can't be loaded.
std::optional<Request> WithLoadedImages(http::Client& client, const Request& request);

}  // namespace ai
