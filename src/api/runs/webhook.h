#pragma once

namespace runs {
class Runs;
}

namespace api {

class Routes;

// Where outside parties answer runs that wait for them. Knowing the secret address is the only authorisation.
class WebHookApi {
public:
    explicit WebHookApi(runs::Runs& runs) : runs_(runs) {}

    void Register(Routes& routes);

private:
    runs::Runs& runs_;
};

}  // namespace api
