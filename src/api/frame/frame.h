#pragma once

#include "api/api.h"
#include "api/frame/routes.h"
#include "api/frame/sessions.h"
#include "state/limits.h"

namespace api {

// What every request passes before and after its handler: language, rate limits, who calls, in which project, with
// which right; and the place where exceptions become error responses.
class Frame {
public:
    Frame(const Services& services, Sessions& sessions) : services_(services), sessions_(sessions) {}

    // `headers` are added to the response.
    void Serve(Routes::Match match, http::Request request, http::Answer answer, http::Headers headers);

private:
    void Prepare(Call& call);
    void LimitRate(const Call& call);
    state::Limits::Hit CountHit(const Call& call);
    void IdentifyBySignature(Call& call);
    void IdentifyBySession(Call& call);
    void EnterProject(Call& call);
    void CheckRight(const Call& call);

    const Services& services_;
    Sessions& sessions_;
    state::Limits limits_;
};

}  // namespace api
