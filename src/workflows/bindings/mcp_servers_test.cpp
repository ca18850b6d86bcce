/*
 * Saves workflow documents through a WorkflowSaver that McpServers is bound to, then reads the
 * servers and tools back to see that they followed. Node, Trigger and Tool build the apps of a
 * document. Save sends them the usual way, through the checks, while StoreEarlier writes the
 * workflow row directly, for tools that a check would refuse. The tests go through a server's life
 * from its first save to its deletion, the refusals, the leniency towards old tools, and the two
 * forms in which a schema is kept and told to agents.
 */
#include "workflows/bindings/mcp_servers.h"

#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"
#include "workflows/workflow_saver.h"

namespace workflows {
namespace {

using accounts::Each;
using accounts::FailureOf;

class McpServersTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // The skip leaves SetUp before anything is made. The pointers stay null, which is harmless
        // because GoogleTest doesn't run the body of a test that was skipped here.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
        workflows_ = std::make_unique<Workflows>(*databases_);
        servers_ = std::make_unique<McpServers>(*databases_, texts_);
        saver_ = std::make_unique<WorkflowSaver>(*databases_, state_, *workflows_, TestTypes());
        // The saver reaches McpServers only through this binding; without it, saves would leave no
        // servers or tools to read.
        saver_->Bind(*servers_);
    }

    // The id serves as the name too, so a refusal such as "a: name/desc is required" reads the
    // same whichever of the two it quotes.
    static AppData Node(const std::string& id, std::string_view kind, json::Object parameters,
                        std::vector<std::string> connections = {}) {
        return {.instId = id,
                .name = id,
                .template_ = std::string(kind),
                .connections = std::move(connections),
                .parameters = std::move(parameters)};
    }
    // The blanks around the name and the token are deliberate: they have to be trimmed, so that
    // "Shop" and "secret" come back.
    static AppData Trigger(std::vector<std::string> connections, const std::string& token = " secret ") {
        return Node("t", kMcpTrigger, {{"name", " Shop "}, {"token", token}}, std::move(connections));
    }
    // The defaults make a tool that passes every check, so a test has to spell out only what it
    // wants to be wrong.
    static AppData Tool(const std::string& id, const std::string& name,
                        const std::string& schema = R"({"properties":{"what":{}}})") {
        return Node(id, kMcpTool, {{"name", name}, {"desc", "does " + name}, {"input_schema", schema}});
    }
    // An id of 0 creates a workflow, any other id replaces the document of that workflow.
    Workflow Save(std::vector<AppData> apps, std::int64_t id = 0) {
        WorkflowData document{.workflowId = id, .name = "w", .enabled = true, .apps = std::move(apps)};
        return id == 0 ? saver_->CreateWorkflow("en", "p", "ann", document)
                       : saver_->ModifyWorkflow("en", "p", "ann", document);
    }
    // Earlier versions stored tools that nobody can call.
    std::int64_t StoreEarlier(std::vector<AppData> apps) {
        WorkflowData document{.name = "earlier", .enabled = true, .apps = std::move(apps)};
        // Nothing bound to the saver runs on this path. The address is therefore set by hand, and
        // the tools get no rows of their own until a later Save.
        Workflow row = MakeWorkflow("p", "ann", std::move(document), TestTypes());
        row.triggerToken = "earlier";
        return workflows_->Store(std::move(row), "", "ann").id;
    }

    // McpServers keeps references to the texts and the databases. Members are destroyed in reverse
    // order, so both must stay declared before servers_.
    const config::Catalogues texts_;
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    state::Bundle state_;
    std::unique_ptr<Workflows> workflows_;
    std::unique_ptr<McpServers> servers_;
    std::unique_ptr<WorkflowSaver> saver_;
};
ON_EACH_DATABASE(McpServersTest);

TEST_P(McpServersTest, FollowTheirDocuments) {
    // "c" is in the document but not among the trigger's connections, so it doesn't become a tool.
    const Workflow first = Save({Trigger({"a", "b"}), Tool("a", "find"), Tool("b", "buy"), Tool("c", "not connected")});
    EXPECT_EQ(first.triggerToken.size(), 40U);
    const McpServer server = servers_->GetServer(first.id).value();
    EXPECT_EQ(server.about.name, "Shop");
    EXPECT_EQ(server.about.token, "secret");
    EXPECT_EQ(server.about.triggerToken, first.triggerToken);
    EXPECT_EQ(Each(server.tools, &MCPTool::name), (std::vector<std::string>{"find", "buy"}));
    EXPECT_EQ(Each(server.tools, &MCPTool::appinstid), (std::vector<std::string>{"a", "b"}));

    // Agents keep the address, and whoever chose a tool still means it when it has moved.
    const Workflow second = Save({Trigger({"x", "y"}), Tool("x", "sell"), Tool("y", "buy")}, first.id);
    EXPECT_EQ(second.triggerToken, first.triggerToken);
    const auto tools = servers_->GetServer(first.id)->tools;
    // "buy" is recognised by its name: it keeps its id although its node is now "y" instead of
    // "b". It also comes before the new "sell", though the trigger names "x" first.
    EXPECT_EQ(Each(tools, &MCPTool::name), (std::vector<std::string>{"buy", "sell"}));
    EXPECT_EQ(tools[0].id, server.tools[1].id);
    EXPECT_EQ(tools[0].appinstid, "y");

    EXPECT_EQ(servers_->GetMCPListByCreator("p").size(), 1U);
    EXPECT_EQ(servers_->GetMCPListByCreator("other").size(), 0U);
    // The call takes no flag and here turns the enabled workflow off. The project's list drops it,
    // but GetServer still finds it by id with both tools.
    saver_->EnabledWorkflow("p", "ann", first.id);
    EXPECT_EQ(servers_->GetMCPListByCreator("p").size(), 0U);
    EXPECT_EQ(servers_->GetServer(first.id)->tools.size(), 2U);

    // A workflow that is no MCP server any more loses its address.
    EXPECT_EQ(Save({Node("s", "start-trigger", {})}, first.id).triggerToken, "");
    EXPECT_FALSE(servers_->GetServer(first.id));
    // The lost address isn't remembered: becoming a server again brings a new one.
    const Workflow again = Save({Trigger({"a"}), Tool("a", "find")}, first.id);
    EXPECT_EQ(again.triggerToken.size(), 40U);
    EXPECT_NE(again.triggerToken, first.triggerToken);
    saver_->DeleteWorkflow("p", "ann", {first.id});
    EXPECT_FALSE(servers_->GetServer(first.id));
}

TEST_P(McpServersTest, RefuseADocumentBeforeAnythingIsStored) {
    // Each document breaks one rule. In the second, a "do-nothing" node stands between trigger and
    // tool, so the tool isn't right behind the trigger and doesn't count. In the fourth, " find "
    // is trimmed and then equals "find".
    const struct {
        std::vector<AppData> apps;
        std::string refusal;
    } cases[] = {
        {{Trigger({})}, "No enabled MCP tool detected"},
        {{Trigger({"n"}), Node("n", "do-nothing", {}, {"a"}), Tool("a", "find")}, "No enabled MCP tool detected"},
        {{Node("s", "start-trigger", {}, {"a"}), Tool("a", "find")}, "No MCP trigger detected"},
        {{Trigger({"a", "b"}), Tool("a", "find"), Tool("b", " find ")}, "find duplicated mcp tool"},
        {{Trigger({"a"}), Tool("a", "find", "{\"type\"")}, "find: "},
        {{Trigger({"a"}), Tool("a", "find", R"({"required":"word"})")}, "find: "},
        {{Trigger({"a"}), Node("a", kMcpTool, {{"name", "find"}})}, "a: name/desc is required"},
        {{Trigger({"a"}, "open sesame"), Tool("a", "find")}, "t: the token contains a space"},
    };
    // Only the beginning is compared, because after "find: " the message goes on with what is
    // wrong with the schema.
    for (const auto& [apps, refusal] : cases)
        EXPECT_TRUE(FailureOf([&] { Save(apps); }).starts_with("internalError: " + refusal)) << refusal;
    // Save always asks for an enabled workflow, so one that had been stored despite its refusal
    // would show up here.
    EXPECT_TRUE(workflows_->GetEnabled({"mcp-trigger", "start-trigger"}).empty());
}

TEST_P(McpServersTest, LetOldToolsStandUntilTheyChange) {
    const auto named = [](const std::string& name) {
        return std::vector{Trigger({"a"}), Node("a", kMcpTool, {{"name", name}})};
    };
    // This tool has no "desc", which a new tool must have. Saved again as it was, it passes and
    // the address stays "earlier"; under the name "other" it counts as changed and is refused.
    const std::int64_t id = StoreEarlier(named("bare"));
    EXPECT_EQ(Save(named("bare"), id).triggerToken, "earlier");
    EXPECT_EQ(FailureOf([&] { Save(named("other"), id); }), "internalError: a: name/desc is required");
}

TEST_P(McpServersTest, TellAgentsWhatAToolTakes) {
    const std::vector apps = {Trigger({"a", "b"}),
                              Tool("a", "find", R"({"title":"T","required":["n","word","gone"],"properties":{
                               "word":{"type":"string","enum":["b"],"description":"What"},"n":{"type":"integer"},
                               "odd":{"type":["string","null"]},
                               "ids":{"type":"array"},"rows":{"items":{"properties":{"tags":{"type":"array"}}},
                               "type":"array"}},"type":"object"})"),
                              Node("b", kMcpTool, {{"name", "bare"}})};
    // StoreEarlier runs first, as its result is an argument of Save. Saving the same apps again
    // then lets "bare" pass and writes the tools.
    const auto tools = servers_->GetServer(Save(apps, StoreEarlier(apps)).id)->tools;
    // The kept form drops "title" and sorts the properties by name, but leaves "required" as it
    // was written, even "gone", which no property matches.
    EXPECT_EQ(tools[0].inputSchema,
              R"({"type":"object","properties":{"ids":{"type":"array"},"n":{"type":"integer"},)"
              R"("odd":{"type":["string","null"]},"rows":{"items":{"properties":{"tags":{"type":"array"}}},)"
              R"("type":"array"},)"
              R"("word":{"description":"What","enum":["b"],"type":"string"}},"required":["n","word","gone"]})");
    EXPECT_EQ(tools[1].inputSchema, R"({"type":""})");

    const std::string hints =
        R"({"annotations":{"destructiveHint":true,"idempotentHint":false,"openWorldHint":true,"readOnlyHint":false},)";
    // What agents get is stricter: "gone" is no longer required, and arrays without "items" get an
    // empty one, even "tags" deep inside "rows". The tool without a schema takes an object without
    // properties, and its missing description is left out.
    EXPECT_EQ(json::Text(GetMcpTools(tools)),
              "[" + hints +
                  R"("description":"does find","inputSchema":{"properties":{)"
                  R"("ids":{"type":"array","items":{}},"n":{"type":"integer"},"odd":{"type":["string","null"]},)"
                  R"("rows":{"items":{"properties":{"tags":{"type":"array","items":{}}}},"type":"array"},)"
                  R"("word":{"description":"What","enum":["b"],"type":"string"}},"required":["n","word"],)"
                  R"("type":"object"},)"
                  R"("name":"find"},)" +
                  hints + R"("inputSchema":{"properties":{},"type":"object"},"name":"bare"}])");
}

}  // namespace
}  // namespace workflows
