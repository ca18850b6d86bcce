/*
 * Lets a model list, read, write, delete and run code snippets through the server's /v1/snippet
 * paths. Creating and updating share one path and differ in the id and the version: an update
 * carries the digest that this conversation has seen for the snippet, so get_snippet belongs
 * before it. Running one merges what is stored with the parameters before it checks that there is
 * something to run.
 */
#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/seen_versions.h"

namespace agents {
namespace {

using Call = PlatformCall;

// What a run needs. DebugSnippet fills it from the parameters first and then from the stored
// snippet, if an id is given.
struct Snippet {
    std::string language;
    std::string code;
};
// The names must match those in the server's answer, as json::Read fills the struct from it.
BOOST_DESCRIBE_STRUCT(Snippet, (), (language, code))

std::string UpdateSnippet(const Call& call) {
    // One message for all three, so that the model learns at once what is needed, whichever is
    // missing.
    constexpr const char* kMissing = "filename, language and code are required";
    // Read before the other parameters, so a bad id is what gets reported when several things are
    // wrong.
    const std::int64_t id = call.Id("id", "invalid snippet id");
    json::Object snippet{{"id", id},
                         {"filename", call.Required("filename", kMissing)},
                         {"language", call.Required("language", kMissing)},
                         {"code", call.Required("code", kMissing)}};
    // Digests are looked up by text, so id 7 is asked for as "7".
    snippet.emplace("version", call.Context().seen->DigestOf(std::to_string(id)));
    return WithVersionOf(call.Post("/v1/snippet/edit", snippet), "id", id);
}

std::string DeleteSnippet(const Call& call) {
    json::Array ids;
    // The result isn't used. The call is here to fail on a missing parameter before its pieces are
    // looked at.
    call.Required("ids");
    // Pieces that aren't whole numbers are passed over: "1,x,3" deletes 1 and 3.
    for (const std::string& piece : call.Pieces("ids"))
        if (const auto id = WholeNumber(piece)) ids.emplace_back(*id);
    // Reached with an empty list when no piece was a number, so the server isn't asked to delete
    // nothing.
    if (ids.empty()) base::ThrowInvalid("no valid ids provided");
    return call.Post("/v1/snippet/delete", {{"ids", std::move(ids)}});
}

// Runs either the code given or a stored snippet. With an id, the stored code replaces the code
// parameter, but a language parameter still wins: id 5 with language shell runs the code of
// snippet 5 as shell.
std::string DebugSnippet(const Call& call) {
    Snippet snippet{.language = call.Text("language"), .code = call.Text("code")};
    if (!call.Text("id").empty()) {
        std::string answer = call.Post("/v1/snippet/code", {{"id", call.Id("id", "invalid snippet id")}});
        const json::Value stored = ResultIn(answer);
        // The server had no snippet to give, so its own answer tells the model why.
        if (stored.is_null()) return answer;
        json::Read(stored, snippet);
        // Has to come after the read, which has just put the stored language over the one given.
        if (!call.Text("language").empty()) snippet.language = call.Text("language");
    }
    // Checked after the merge, since a stored snippet may supply what the parameters lack.
    if (snippet.language.empty()) base::ThrowInvalid("language is required");
    if (snippet.code.empty()) base::ThrowInvalid("code is required (or provide a valid snippet id)");
    return call.Post(
        "/v1/snippet/debug",
        {{"language", snippet.language}, {"code", snippet.code}, {"params", ListOrNull(call.Pieces("params"))}});
}

}  // namespace

std::vector<PlatformTool> SnippetTools() {
    // Shared by the three tools that take a language, so that they describe the same choice.
    constexpr const char* kLanguages = "python3, javascript, php, or shell.";
    return {
        {kPlatformSkill,
         "list_snippets",
         "List code snippets with the filepath that script nodes name.",
         {Takes("keyword"), Takes("language"), Takes("limit", "Default 20.", kNumber)},
         [](const Call& call) {
             // The keyword is matched by the server as a filename. The offset stays 0, so a higher
             // limit is the way to see more.
             return call.Post("/v1/snippet/list", {{"filename", call.Text("keyword")},
                                                   {"language", call.Text("language")},
                                                   {"limit", call.Limit(20)},
                                                   {"offset", 0}});
         }},
        {kPlatformSkill,
         "get_snippet",
         "Get a code snippet with its source.",
         {Needs("id")},
         [](const Call& call) {
             return call.Post("/v1/snippet/code", {{"id", call.Id("id", "invalid snippet id")}});
         }},
        {kPlatformSkill,
         "create_snippet",
         "Create a code snippet.",
         {Needs("filename", "Such as hello.py."), Needs("language", kLanguages), Needs("code")},
         [](const Call& call) {
             // The id 0 marks a new snippet on the path that update_snippet uses as well. No
             // version goes along, as nothing is replaced.
             return call.Post("/v1/snippet/edit", {{"id", 0},
                                                   {"filename", call.Required("filename")},
                                                   {"language", call.Required("language")},
                                                   {"code", call.Required("code")}});
         }},
        {kPlatformSkill,
         "update_snippet",
         "Replace a code snippet.",
         {Needs("id"), Needs("filename"), Needs("language", kLanguages), Needs("code")},
         UpdateSnippet},
        {kPlatformSkill,
         "delete_snippet",
         AfterConfirmation("Delete code snippets."),
         {Needs("ids", "Such as 1,2,3.")},
         DeleteSnippet},
        {kPlatformSkill,
         "debug_snippet",
         "Run a stored snippet, or other code, and return its output.",
         {Takes("id", "Of a stored one."), Needs("language", kLanguages), Takes("code"),
          Takes("params", "Arguments, such as arg1,arg2.")},
         DebugSnippet},
    };
}

}  // namespace agents
