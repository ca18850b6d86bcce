#pragma once

#include <string_view>

#include "http/message.h"

namespace http {

enum class Encoding { None, Gzip, Deflate };

// What an Accept-Encoding header allows, gzip first.
Encoding ChooseEncoding(std::string_view accepted);

// Compresses the body when that is worth it: text above a kilobyte that nobody has encoded yet.
void Compress(Response& response, Encoding encoding);

}  // namespace http
