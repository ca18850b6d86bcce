#include "agents/skills/node_outputs.h"

#include <algorithm>
#include <utility>

namespace agents {
namespace {

constexpr std::string_view kComparison = "`true` or `false`";
constexpr std::string_view kScript =
    "what the script prints, with its line break. When that is a JSON object or list, later nodes can take parts of "
    "it.";
constexpr std::string_view kCall =
    R"(`{"URL": {"RawQuery": "name=Ada"}, "Body": {...}, "RemoteAddr": "..."}`. `Body` is the JSON that the caller )"
    "sent: `{{<instId>.output.0.Body.name}}`.";
constexpr std::string_view kMessage =
    "the message. When it is a JSON object or list, later nodes can take parts of it: `{{<instId>.output.0.id}}`.";
constexpr std::string_view kToolCall =
    R"(the agent's call: `{"method": "tools/call", "params": {"name": "...", "arguments": {...}}}`. An argument is )"
    "`{{<instId>.output.0.params.arguments.city}}`.";
constexpr std::string_view kForm =
    R"(`{"name": "Leave", "members": "ada,bob", "createAt": "...", "submitList": [{"user": "ada", "submitData": )"
    R"({"days": 2}, "status": 1, "submitAt": "..."}]}`. An answer is )"
    "`{{<instId>.output.0.submitList.0.submitData.days}}`.";

constexpr std::pair<std::string_view, std::string_view> kOutputs[] = {
    {"knowledge-retrieval",
     R"(`{"content": "the passages", "results": [{"score": 0.8, "pageContent": "..."}], "knowledgeName": "..."}`)"},
    {"aggregation-condition", kComparison},
    {"break", kComparison},
    {"continue", kComparison},
    {"IF", kComparison},
    {"condition", kComparison},
    {"callback",
     R"(`{"callbackId": "...", "callbackUrl": "the address to call", "triggerData": ...}`. Hand `callbackUrl` to the )"
     "other system in a branch beside this node, since it exists from the moment at which the node begins to wait."},
    {"de-duplicate", "`false`, when the data is new. Otherwise the branch has ended."},
    {"for-loop", "the number of passes"},
    {"local-variable", "the value that was read; nothing after `set`"},
    {"workflow-execute",
     R"(`{"childExecutionUid": "...", "childStatus": "done", "childOutput": ...}`. `childOutput` is what the other )"
     "workflow answers. `childStatus` is `error` when it has failed: this workflow goes on all the same. With the "
     "operation `async` it is `doing`, and `childOutput` is null."},
    {"workflow-output", "the answer, which is also the output of the whole workflow"},
    {"html-extract", R"(a list of rows: `[{"title": "...", "link": "..."}]`)"},
    {"approval",
     R"(`{"approval": {"status": 1, "name": "the title", ...}, ...}`. `status` is 1 when approved and -1 when rejected.)"},
    {"email-approval",
     R"(`{"Status": 1, "Operations": [{"User": "...", "Status": 1, "Comment": "..."}], ...}`. `Status` is 1 when )"
     "approved and -1 when rejected."},
    {"form-task", kForm},
    {"form-trigger", kForm},
    {"go-plugin", "the text that `Run` returns"},
    {"javascript-script", kScript},
    {"lua-function", "what `main_handler` returns"},
    {"multi-script-task",
     R"(an object with one member for each snippet, by its path: `{"./space/.../total.py": {"output": ..., "error": )"
     R"("", "cost": 12}}`. That of total.py is `{{<instId>.output.0.*total*.output}}`.)"},
    {"php-script", kScript},
    {"python-scf-function", "the answer of the cloud function"},
    {"python-script", kScript},
    {"script-task", kScript},
    {"shell-script", kScript},
    {"api-request",
     R"(`{"code": 200, "body": ..., "header": {"Content-Type": ["..."]}, "content_length": 12}`. `body` is parsed when )"
     R"(it is JSON: `{{<instId>.output.0.body.name}}`. That of a file, such as a picture, is Base64, with )"
     R"(`"encoding": "base64"` beside it. A status such as 404 is no failure: compare `code`.)"},
    {"ars-create-async-recognition-task", "the answer of the service, as a JSON text"},
    {"read-rss-feed",
     R"(`{"title": "...", "items": [...]}`, each item with `title`, `description`, `content`, `link`, )"
     "`published` and `guid`"},
    {"data-table-query",
     R"(`{"rows": [{"id": 1, "amount": "12.5", "paid": "1", "ordered_at": "2026-01-31T18:00:00Z"}], "total": 45}`. )"
     "All cells but `id` are texts; `paid` is a boolean, `\"1\"` or `\"0\"`, and an empty cell is null. `total` counts "
     "all rows that match, but `rows` has at most `limit` of them: a node that changes or deletes "
     "`{{<instId>.output.0.rows}}` leaves the others as they are. Set `limit` to 1000 there."},
    {"database",
     R"(the rows of a query as a list of objects, all values as texts: `[{"id": "1", "name": "Ada"}]`. For changes )"
     R"(`{"lastInsertId": 7, "rowAffected": 1}`, with `rows` beside them if the statement returns some.)"},
    {"ssh-client", "what the script prints, as one text"},
    {"async-api", kCall},
    {"sync-api", kCall},
    {"crontab", "the time at which the run began: `2026-01-31 09:00:00`"},
    {"kafka-trigger", kMessage},
    {"redis-trigger", kMessage},
    {"mcp-tool", kToolCall},
    {"mcp-trigger", kToolCall},
    {"voice-assistant", "what the assistant has sent"},
};

}  // namespace

std::string_view OutputOf(std::string_view node_type) {
    const auto* const output =
        std::ranges::find(kOutputs, node_type, &std::pair<std::string_view, std::string_view>::first);
    return output == std::end(kOutputs) ? std::string_view() : output->second;
}

}  // namespace agents
