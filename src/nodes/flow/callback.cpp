/*
 * Hands out an address with a token in it and waits for the answer to arrive there. Run gives the
 * same members either way: without an answer it waits with "triggerData" null, and with one it
 * finishes with the parsed answer in it.
 */
#include "config/settings.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Waits until somebody outside calls the address that it gives as its output.
class Callback final : public engine::BaseApp, engine::Waits {
public:
    Callback(const engine::NodeSetup& setup, const config::CmdFlag& flag) : BaseApp(setup), flag_(flag) {}

    engine::Outcome Run() override {
        std::optional<std::string> answer = Answer();
        return answer ? Done(Output(engine::StrToJsonObj(*std::move(answer)))) : Wait(Output(nullptr));
    }

    static constexpr std::nullptr_t Cancelled = nullptr;  // it keeps nothing

private:
    json::Value Output(json::Value data) const {
        // Taken once, so that the id and the address can't differ.
        const std::string token = Token();
        return {{"callbackId", token},
                {"callbackUrl", flag_.publicHost + "/v1/webhook/callback/" + token},
                {"triggerData", std::move(data)}};
    }

    const config::CmdFlag& flag_;
};

}  // namespace

void AddCallback(engine::Factory& factory, const Services& services) {
    factory.Add<Callback>("callback", services.settings);
}

}  // namespace nodes
