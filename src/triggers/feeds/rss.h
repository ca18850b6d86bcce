#pragma once

#include "triggers/feeds/feed.h"
#include "triggers/feeds/xml.h"

namespace triggers {

// RSS 0.9 to 2.0, also in its RDF form.
Feed ReadRss(const xmlNode* root);

}  // namespace triggers
