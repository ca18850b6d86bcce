/*
 * Turns the message that has started a run into the command, files and parameters with which the
 * workflow goes on. For a real run, it first asks whether the agent's turn has come, and waits if
 * not. It then has the platform describe the message, joins what was sent behind it, and reads the
 * flags out of the words. Once the message has been read, a failure is also told to its sender in
 * the chat. The registration at the end and the constructor rely on the same trigger name to find
 * the platform.
 */
#include <ranges>

#include "chat/bots/bots.h"
#include "chat/bots/chat_texts.h"
#include "chat/bundle.h"
#include "chat/commands/bot_flags.h"
#include "chat/messages/agent_turns.h"
#include "chat/messages/run_chats.h"
#include "engine/node.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"

namespace nodes {
namespace {

// Gives what somebody has written to a bot. For an agent, this may be several messages: it waits until all are there,
// and until the agent has answered what he has asked before.
class BotTrigger final : public engine::BaseApp, engine::Waits {
public:
    // The result of OfTrigger is dereferenced unchecked, so the node's template has to be the
    // trigger of a known platform. AddBotTrigger sees to that by registering the node under that
    // very name.
    BotTrigger(const engine::NodeSetup& setup, chat::Bundle& chat, const scripts::Runner& scripts)
        : BaseApp(setup),
          bots_(chat.bots),
          turns_(chat.agentTurns),
          chats_(chat.runChats),
          texts_(chat.texts),
          platform_(*bots_.OfTrigger(App().template_)),
          scripts_(scripts) {}

    static constexpr std::nullptr_t Cancelled = nullptr;

    engine::Outcome Run() override {
        const chat::Bot bot =
            bots_.Need(platform_, Execution().Record().project, Settings().Integer("cred"), App().name);
        const json::Value data = TriggerData();
        // Without an object there is no chat to read, so nobody can be told and the step just
        // fails. In a test with blank debug_data, the reason is that the setting is empty;
        // otherwise it quotes the problem.
        if (!data.is_object()) {
            const std::string problem = "this is no message of the platform";
            const bool lacks_sample = Execution().IsTest() && Settings().Trimmed("debug_data").empty();
            return Fail(problem, lacks_sample ? base::Because("empty").At("debug_data")
                                              : base::Because("other").At("debug_data").Quoting(problem));
        }
        // A default time means there is nothing to wait for. Otherwise the step ends here and Run
        // starts anew at the given time, so nothing above this may have an effect outside. A test
        // has no turn to wait for.
        if (!Execution().IsTest())
            if (const base::Time next = turns_.NextLook(platform_, bot, Execution().Record()); next != base::Time())
                return Wait().AgainAt(next);
        // The message and the output are declared before the try block because the handler needs
        // both: the one to know whom to tell, the other to hand on what was already filled in.
        const chat::ChatMessage message = platform_.Read(bot, data.get_object());
        const chat::ChatBot command = Command();
        ai::BotAppResponseData output;
        try {
            output = platform_.Describe(bot, data.get_object(), command.keyword);
            AddMore(bot, command, output);
            // This has to follow AddMore, so that the files of later messages get their paths too.
            for (std::string& file : output.files) file = scripts_.PathOf(bot.project, file);
            // The message's own words go first. Only when it has none, as may be with a bare file,
            // are the flags looked for in the described command.
            const std::string& written = message.Words().empty() ? output.command : message.Words();
            json::Object parameters = chat::GetParsedFlagFromCmdInput(written, command);
            // When there is neither text nor a parsed flag, cmdParameters stays as Describe has
            // left it, instead of being replaced by an empty object.
            if (!message.text.empty() || !parameters.empty()) output.cmdParameters = std::move(parameters);
        } catch (const base::Error& error) {
            // Tell handles its own base errors, so a chat that can't be reached doesn't hide the
            // first failure, which is reported next.
            Tell(message, NoticeOf(error, command));
            return Fail(error.what(), base::ReasonOf(error, base::Because("other").Quoting(error.what())),
                        json::ToValue(output));
        }
        return Done(json::ToValue(output));
    }

private:
    // What the person has sent behind the first message.
    void AddMore(const chat::Bot& bot, const chat::ChatBot& command, ai::BotAppResponseData& output) const {
        if (Execution().IsTest()) return;
        const std::vector<chat::TelegramMsg> question = turns_.QuestionOf(Execution().Record());
        // A question of one message has already been described by Run, and output.message.text
        // then stays untouched.
        if (question.size() < 2) return;
        // The first message is dropped because the output already holds it; with it, its text and
        // files would appear twice.
        for (const chat::TelegramMsg& each : question | std::views::drop(1)) {
            if (each.msg.empty()) continue;
            const auto more = platform_.Describe(bot, json::To<json::Object>(json::Parse(each.msg)), command.keyword);
            // Each later text gets a line of its own: "sum this up" followed by "in French" gives
            // "sum this up\nin French". Files are appended in the same order.
            output.command += "\n" + more.command;
            output.files.insert(output.files.end(), more.files.begin(), more.files.end());
        }
        // Keeps the message inside the output in step with the joined command, so that readers of
        // either see the whole question.
        output.message.text = output.command;
    }

    chat::ChatBot Command() const {
        // The declared parameters are handed on as JSON text. A setting that is missing or no
        // array counts as no declaration, which is an empty string.
        const json::Value* const parameters = Settings().Find("cmd_parameters");
        return {.keyword = Settings().Trimmed("command"),
                .parameters = parameters && parameters->is_array() ? json::Text(*parameters) : ""};
    }

    // What the sender reads. Platforms' own words are for the workflow's author.
    std::string NoticeOf(const base::Error& error, const chat::ChatBot& command) const {
        if (const auto* const unfit = dynamic_cast<const chat::UnfitParameter*>(&error))
            return texts_("unfit_parameter", {unfit->Written(), command.keyword});
        // An unfit message brings the key of its own notice. Any other error gets the one about
        // files that couldn't be fetched.
        const auto* const unfit = dynamic_cast<const chat::UnfitMessage*>(&error);
        return texts_(unfit ? unfit->Notice() : "notice_file_unfetched");
    }

    // Whoever has written waits for an answer.
    void Tell(const chat::ChatMessage& message, const std::string& problem) const try {
        platform_.Say(message.chat, "", problem, StopToken());
        // Noted only after Say has returned, so a notice that failed to go out doesn't count as an
        // answer.
        chats_.NoteAnswer(Execution(), message.chat.id);
    } catch (const base::Error& error) {
        Warn(fmt::format("the sender can't be told: {}", error.what()));
    }

    // Has to stay declared before platform_, whose initializer already uses it.
    chat::Bots& bots_;
    chat::AgentTurns& turns_;
    chat::RunChats& chats_;
    const chat::ChatTexts& texts_;
    chat::Platform& platform_;
    const scripts::Runner& scripts_;
};

}  // namespace

void AddBotTrigger(engine::Factory& factory, const Services& services) {
    for (const auto& platform : services.chat.bots.Platforms())
        if (platform->HasCommands())
            factory.Add<BotTrigger>(std::string(platform->trigger), services.chat, services.scripts.runner);
}

}  // namespace nodes
