#include "workspace/schema.h"

#include "workspace/snippet.h"

namespace workspace {

storage::Layout CodeSnippet::Table() {
    return {.table = "code_snippet",
            .lengths = {{"user", 100},
                        {"project", 100},
                        {"filename", 200},
                        {"language", 100},
                        {"desc", 1024},
                        {"filepath", kMaxPathBytes},
                        {"md5", 32}},
            .indexed = {"project"},
            .indexes = {storage::Unique("code_snippet_uniq", {"filepath"})}};
}

storage::Layout AppServerless::Table() {
    return {.table = "app_serverless",
            // What comes from a document is as long as its author likes, and must not keep it from being saved.
            .lengths = {{"project", 100},
                        {"user", 100},
                        {"mode", 255},
                        {"func_name", 255},
                        {"snippet_operation", 255},
                        {"md5", 32}},
            .indexed = {"project", "workflow_id"}};
}

std::vector<storage::Table> Tables() { return {storage::TableOf<CodeSnippet>(), storage::TableOf<AppServerless>()}; }

}  // namespace workspace
