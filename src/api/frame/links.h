#pragma once

#include "config/links.h"

namespace api {

using config::PublicLink;

}  // namespace api
