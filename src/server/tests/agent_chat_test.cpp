/*
 * Runs one agent node, without a server, against scripted model replies and a chat platform that
 * only keeps a record. The replies are queued first, then the node is made and run by hand, and
 * the record shows what reached the chat and in which order. A second run of the same node, after
 * the agents were stopped, checks that it gives way without stopping its workflow run.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "accounts/credentials/credentials.h"
#include "accounts/projects/projects.h"
#include "agents/hosts/bot_chat.h"
#include "ai/models/test_models.h"
#include "base/files/paths.h"
#include "base/sleep.h"
#include "server/assembly.h"
#include "storage/test_database.h"

namespace server {
namespace {

// A chat platform that writes down what an agent does with it.
class Platform final : public agents::BotChats {
public:
    // Each call makes a new chat, but they write into the one string of the platform, so the order
    // holds across chats.
    std::unique_ptr<agents::BotChat> Of(const runs::Run&, const std::stop_token&) override {
        return std::make_unique<Chat>(seen);
    }
    // The same pair as ChatId and Bot below. The test finds "ada" again as userId in the node's
    // output.
    std::optional<agents::ConversationKey> ConversationOf(const runs::Run&) override {
        return agents::ConversationKey{"ada", "telegram"};
    }

    std::string seen;

private:
    class Chat final : public agents::BotChat {
    public:
        // Keeps a reference and no copy, so the platform must outlive its chats.
        explicit Chat(std::string& seen) : seen_(seen) {}

        std::string ChatId() const override { return "ada"; }
        std::string Bot() const override { return "telegram"; }
        void OnStepMarkdown(const std::string& text, const std::string&) override { seen_ += "step " + text + "\n"; }
        void OnToolResult(const std::string& title, const std::string&, const std::string&) override {
            seen_ += "tool " + title + "\n";
        }
        void SendFile(const base::NamedFile& file) override { seen_ += "file " + file.name + "\n"; }
        std::optional<Unsent> Answer(const std::string& text, bool,
                                     const std::function<void(const std::string&)>&) override {
            seen_ += "answer " + text + "\n";
            return std::nullopt;
        }

    private:
        std::string& seen_;
    };
};

TEST(AgentChatTest, AnAgentTalksWhereTheWorkflowWasStarted) {
    ai::TestModels models;
    const storage::TestDatabase home;
    config::CmdFlag flag{.credentialKey = "0123456789abcdef"};
    // Has to come before the assembly is made from the flag, since it changes the flag.
    models.Redirect(flag);
    Assembly assembly(flag, std::make_unique<storage::Databases>(home.Open()), home.Folder());
    Platform platform;
    assembly.agents.botChats = &platform;
    const std::string project = assembly.accounts.projects.CreateProject("owner", "Garden");
    const std::int64_t key =
        assembly.accounts.credentials.AddCred({.name = "key",
                                               .project = project,
                                               .template_ = "llm-apikey",
                                               .parameters = R"({"product":"glm","api_key":"glm-key"})"});

    workflows::WorkflowData document;
    document.apps.push_back({.instId = "work",
                             .name = "Agent",
                             .template_ = "quenrift-agent",
                             .positions = {0, 0},
                             .parameters = {{"cred", key},
                                            {"input", R"({"type":"text","text":"My photo, please"})"},
                                            {"builtin_tools", {"send_local_file"}},
                                            {"enable_per_round_output", true}}});
    const workflows::NodeTypes types(NodeTypeFiles());
    const auto run = std::make_shared<runs::Run>(
        runs::Execution{.uid = "159269466932342791", .project = project, .user = "owner", .engine = "standard"},
        std::make_shared<const workflows::Definition>(std::move(document), types));
    // Puts node 0 into the run, so that At(0) has an instance to give to the app.
    run->Queue({.node = 0});
    // The last part is the instId of the node. The model names only "photo.png", so the file has
    // to lie in the folder where the agent looks up relative paths.
    const std::filesystem::path folder = home.Folder() / "space" / project / "-1/work";
    std::filesystem::create_directories(folder);
    std::ofstream(folder / "photo.png") << "x";

    // The first reply has text and a tool call, which makes a second round necessary; the next
    // reply has text only and so becomes the answer.
    models.Reply(
        {{"text", "Here it is."}, {"calls", {{{"name", "send_local_file"}, {"args", {{"path", "photo.png"}}}}}}});
    models.Reply({{"text", "Enjoy."}});
    // Makes a new app for the same instance at each call, as nothing is kept between the two steps
    // but the run and the assembly.
    const auto take_step = [&] {
        return assembly.factory
            .NewApp({.run = *run,
                     .instance = run->At(0),
                     .parameters = run->NodeOf(run->At(0)).parameters,
                     .environment = assembly.accounts.envVars})
            ->Run();
    };
    const engine::Outcome outcome = take_step();
    EXPECT_EQ(outcome.error, "");
    EXPECT_EQ(outcome.output.at("userId"), "ada");
    // The text of the first round comes before its tool call, and the file is sent while the tool
    // runs, hence before the tool's result.
    EXPECT_EQ(platform.seen, "step Here it is.\nfile photo.png\ntool Send Local File\nanswer Enjoy.\n");
    const json::Array questions = models.Questions();
    // Message 1 of the first question is the node's input, so what the user wrote reaches the
    // model unchanged.
    EXPECT_EQ(questions.at(0).at("messages").at(1).at("text"), "My photo, please");

    // When the server ends, an agent gives back its thread at once, though its run goes on.
    assembly.agents.Stop();
    // A guard against hanging: if the step doesn't give way within five seconds, stopping the run
    // ends it.
    const std::jthread patience([&](const std::stop_token& done) {
        base::Sleep(std::chrono::seconds(5), done);
        const std::lock_guard lock(run->mutex);
        run->RequestStop();
    });
    EXPECT_EQ(take_step().kind, engine::Outcome::Kind::Interrupted);
    // Also proves that the guard didn't fire. It must be checked before `patience` is destroyed,
    // because its destructor wakes the sleeper, which then stops the run.
    EXPECT_FALSE(run->StopToken().stop_requested());
}

}  // namespace
}  // namespace server
