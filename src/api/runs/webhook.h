#pragma once

namespace runs {
class Runs;
}

namespace api {

class Routes;

// Where outside parties answer runs that wait for them. The address itself is their right to do so.
class WebHookApi {
public:
    explicit WebHookApi(runs::Runs& runs) : runs_(runs) {}

    void Register(Routes& routes);

private:
    runs::Runs& runs_;
};

}  // namespace api
