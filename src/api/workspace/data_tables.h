#pragma once

namespace workspace {
class DataTables;
}

namespace api {

class Routes;

// The projects' data tables: their columns, their rows, and the import of files.
class DataTableApi {
public:
    explicit DataTableApi(workspace::DataTables& tables) : tables_(tables) {}

    void Register(Routes& routes);

private:
    workspace::DataTables& tables_;
};

}  // namespace api
