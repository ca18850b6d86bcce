#pragma once

namespace ai {
class DocumentReader;
}

namespace workspace {
class DataTables;
}

namespace api {

class Routes;

// The projects' data tables: their columns, their rows, and the import of files.
class DataTableApi {
public:
    DataTableApi(workspace::DataTables& tables, ai::DocumentReader& documents)
        : tables_(tables), documents_(documents) {}

    void Register(Routes& routes);

private:
    workspace::DataTables& tables_;
    ai::DocumentReader& documents_;
};

}  // namespace api
