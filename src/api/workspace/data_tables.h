#pragma once

#include "api/frame/reply.h"

namespace ai {
class DocumentReader;
}

namespace workspace {
class DataTables;
}

namespace api {

class Routes;
struct Caller;

// The projects' data tables: their columns, their rows, and the import of files.
class DataTableApi {
public:
    DataTableApi(workspace::DataTables& tables, ai::DocumentReader& documents)
        : tables_(tables), documents_(documents) {}

    void Register(Routes& routes);

private:
    // With "ask", a file that can be read in several ways is answered with questions, and nothing is stored.
    Result Import(const Caller& caller, const http::Request& request);

    workspace::DataTables& tables_;
    ai::DocumentReader& documents_;
};

}  // namespace api
