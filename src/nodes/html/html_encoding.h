#pragma once

#include <string>

#include "http/message.h"

namespace nodes {

// A web page in UTF-8, from whatever encoding the server or the page itself names. Invalid bytes are replaced.
std::string PageText(const http::Response& response);

// The same for any other answer, of which only the server can tell the encoding.
std::string AnswerText(const http::Response& response);

}  // namespace nodes
