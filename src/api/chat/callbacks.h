#pragma once

namespace chat {
class Bots;
class KefuMessages;
class OfficialAccounts;
class WecomKefu;
}  // namespace chat
namespace http {
struct Request;
}

namespace api {

class Reply;
class Routes;

// Where WeCom and WeChat deliver what people write. Both sign their calls, and want answers outside the envelope.
class ChatCallbackApi {
public:
    struct Services {
        chat::Bots& bots;
        chat::WecomKefu& wecom;
        chat::KefuMessages& customers;
        chat::OfficialAccounts& officialAccounts;
    };
    explicit ChatCallbackApi(const Services& services) : services_(services) {}

    void Register(Routes& routes);

private:
    void CheckWecomAddress(const http::Request& request, const Reply& reply);
    void ReceiveWecomEvent(const http::Request& request, const Reply& reply);

    const Services services_;
};

}  // namespace api
