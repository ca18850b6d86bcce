#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/live/seen_data.h"

namespace nodes {
namespace {

// Ends its branch when the workflow has seen the same data before.
class DeDuplicate final : public engine::BaseApp {
public:
    DeDuplicate(const engine::NodeSetup& setup, runs::SeenData& seen_data)
        : BaseApp(setup), data_(Settings().Text("data")), seen_data_(seen_data) {
        if (Settings().Count() != 1)
            throw base::Error(base::codes::kInvalidParams, "invalid parameters, data is required");
    }

    engine::Outcome Run() override {
        const runs::Execution& record = Execution().Record();
        // Documents that were never saved all have the id 0: at least one project must not see another's data.
        const bool is_new =
            seen_data_.Add(record.workflowId, record.workflowId == 0 ? record.project + "#" + data_ : data_, Key());
        return is_new ? Done(false) : EndBranch(true);
    }

private:
    const std::string data_;
    runs::SeenData& seen_data_;
};

}  // namespace

void AddDeDuplicate(engine::Factory& factory, const Services& services) {
    factory.Add<DeDuplicate>("de-duplicate", services.runs.seenData);
}

}  // namespace nodes
