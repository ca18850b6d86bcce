#pragma once

#include <string_view>

#include "workflows/document/document.h"

namespace config {
class Catalogues;
}
namespace workflows {
class CustomApps;
class NodeTypes;
}  // namespace workflows

namespace api {

struct Caller;

// A document from outside, checked for the caller's project, whatever project it names itself. Throws Error
// (invalidParams) that says what is wrong with it.
workflows::WorkflowData ReadDocument(std::string_view text, const Caller& caller, const workflows::NodeTypes& types,
                                     workflows::CustomApps& custom_apps, const config::Catalogues& catalogues);

}  // namespace api
