#pragma once

namespace accounts {
struct Accounts;
}
namespace ai {
class KnowledgeBases;
}
namespace config {
struct CmdFlag;
}
namespace runs {
class RunCounts;
}
namespace storage {
class Databases;
}
namespace workspace {
class DataTables;
class Forms;
}  // namespace workspace

namespace api {

class Routes;

// What goes with an account and what others get of it, for whoever is about to delete it.
class BelongingsApi {
public:
    struct Services {
        const config::CmdFlag& settings;
        storage::Databases& databases;
        accounts::Accounts& accounts;
        runs::RunCounts& runs;
        workspace::Forms& forms;
        workspace::DataTables& dataTables;
        ai::KnowledgeBases& knowledge;
    };
    explicit BelongingsApi(const Services& services) : services_(services) {}

    void Register(Routes& routes);

private:
    const Services services_;
};

}  // namespace api
