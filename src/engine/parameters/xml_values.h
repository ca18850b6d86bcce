#pragma once

#include <string>
#include <vector>

#include "workflows/document/expression.h"

namespace engine {

// The values as they are written into a text that is XML: as text, unless one is itself a piece of XML with elements.
std::vector<std::string> WriteXmlValues(const workflows::Template& text, std::vector<std::string> values);

}  // namespace engine
