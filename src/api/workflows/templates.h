#pragma once

#include <cstdint>

namespace config {
class Catalogues;
struct CmdFlag;
}  // namespace config
namespace workflows {
struct Bundle;
struct WorkflowData;
struct WorkflowTemplate;
}  // namespace workflows

namespace api {

class Routes;
struct Caller;

// The gallery of ready-made workflows. Anybody may look at it.
class TemplateApi {
public:
    TemplateApi(const config::CmdFlag& settings, const config::Catalogues& catalogues, workflows::Bundle& workflows)
        : settings_(settings), catalogues_(catalogues), workflows_(workflows) {}

    void Register(Routes& routes);

private:
    // Gives the new workflow's id.
    std::int64_t Clone(const Caller& caller, const workflows::WorkflowTemplate& found);
    // Under the first address that is free.
    std::int64_t Save(const Caller& caller, workflows::WorkflowData& document);

    const config::CmdFlag& settings_;
    const config::Catalogues& catalogues_;
    workflows::Bundle& workflows_;
};

}  // namespace api
