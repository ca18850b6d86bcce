#pragma once

namespace chat {
class KefuAccounts;
}
namespace config {
struct CmdFlag;
}
namespace workflows {
class Workflows;
}

namespace api {

class Routes;

// The list of a project's accounts of WeCom's customer service.
class KefuApi {
public:
    KefuApi(const config::CmdFlag& settings, chat::KefuAccounts& accounts, workflows::Workflows& workflows)
        : settings_(settings), accounts_(accounts), workflows_(workflows) {}

    void Register(Routes& routes);

private:
    const config::CmdFlag& settings_;
    chat::KefuAccounts& accounts_;
    workflows::Workflows& workflows_;
};

}  // namespace api
