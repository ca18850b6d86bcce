#include "base/crypto.h"
#include "config/settings.h"
#include "nodes/nodes.h"
#include "runs/records/table_names.h"

namespace nodes {
namespace {

// Waits until somebody outside calls the address that it gives as its output.
class Callback final : public engine::BaseApp {
public:
    Callback(const engine::NodeSetup& setup, const config::CmdFlag& flag)
        : BaseApp(setup), instance_(setup.instance), flag_(flag) {}

    engine::Outcome Run() override {
        const std::lock_guard lock(Execution().mutex);
        if (instance_.answered) return Done(Output(engine::StrToJsonObj(instance_.triggerData)));
        // The week says in which table the instance lies; the rest is a secret that only readers of the output know.
        if (instance_.triggerToken.empty())
            instance_.triggerToken = runs::WeekOf(Execution().Uid()) + base::RandomHex(13);
        return Wait(Output(nullptr));
    }

private:
    json::Value Output(json::Value data) const {
        return {{"callbackId", instance_.triggerToken},
                {"callbackUrl", flag_.publicHost + "/v1/webhook/callback/" + instance_.triggerToken},
                {"triggerData", std::move(data)}};
    }

    runs::Instance& instance_;
    const config::CmdFlag& flag_;
};

}  // namespace

void AddCallback(engine::Factory& factory, const Services& services) {
    factory.Add<Callback>("callback", services.flag);
}

}  // namespace nodes
