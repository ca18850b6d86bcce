/*
 * Declares the reader that turns a JSON feed into a Feed.
 */
#pragma once

#include "triggers/feeds/feed.h"

namespace triggers {

Feed ReadJsonFeed(const json::Object& document);

}  // namespace triggers
