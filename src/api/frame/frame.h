#pragma once

#include "api/api.h"
#include "api/frame/authentication/sessions.h"
#include "api/frame/routes.h"
#include "state/limits.h"

namespace api {

// What every request passes before and after its handler: language, rate limits, who calls, in which project, with
// which right; and the place where exceptions become error responses.
class Frame {
public:
    Frame(const Services& services, Sessions& sessions) : services_(services), sessions_(sessions) {}

    using Member = agents::ServerApi::Member;

    // `headers` are added to the response. With a member, the request comes from within the server and for this person;
    // what it says itself of its sender doesn't count then.
    void Serve(Routes::Match match, http::Request request, http::Answer answer, http::Headers headers,
               const Member* member = nullptr);

private:
    void Prepare(Call& call, const Member* member);
    void LimitRate(const Call& call);
    state::Limits::Hit CountHit(const Call& call);
    void IdentifyBySignature(Call& call);
    void IdentifyBySession(Call& call);
    void EnterForWorkflow(Caller& caller, const Member& member);
    void EnterProject(Call& call, const std::string& named);
    void CheckRight(const Call& call);

    const Services& services_;
    Sessions& sessions_;
    state::Limits limits_;
};

}  // namespace api
