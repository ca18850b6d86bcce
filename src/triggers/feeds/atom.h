#pragma once

#include "triggers/feeds/feed.h"
#include "triggers/feeds/xml.h"

namespace triggers {

// Atom 0.3 and 1.0.
Feed ReadAtom(const xmlNode* root);

}  // namespace triggers
