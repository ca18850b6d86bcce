#pragma once

namespace ai {
class WebSearch;
}

namespace api {

class Routes;
class Trials;

// How a project searches the web.
class WebSearchApi {
public:
    WebSearchApi(ai::WebSearch& search, Trials& trials) : search_(search), trials_(trials) {}

    void Register(Routes& routes);

private:
    ai::WebSearch& search_;
    Trials& trials_;
};

}  // namespace api
