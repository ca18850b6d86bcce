#pragma once

namespace ai {
class WebSearch;
}

namespace api {

class Routes;

// How a project searches the web.
class WebSearchApi {
public:
    explicit WebSearchApi(ai::WebSearch& search) : search_(search) {}

    void Register(Routes& routes);

private:
    ai::WebSearch& search_;
};

}  // namespace api
