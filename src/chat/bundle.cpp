/*
 * Builds the parts that connect bots and alerts with the rest of the server, ties them to it and
 * runs their background work. The constructor makes the parts, most of them from earlier ones,
 * then registers them with runs, workflows, credentials, agents and the workspace. Start adds the
 * recurring jobs, nearly all of them just in processes with the scheduling role. Stop ends these
 * jobs before the parts they call, and turns to the runs that may still owe an answer at the very
 * end.
 */
#include "chat/bundle.h"

#include <utility>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "accounts/data_owners.h"
#include "agents/bundle.h"
#include "ai/bundle.h"
#include "base/workers.h"
#include "chat/alerts/alert_delivery.h"
#include "chat/alerts/alert_senders.h"
#include "chat/alerts/alert_settings.h"
#include "chat/alerts/alert_words.h"
#include "chat/alerts/failed_runs.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/asked_agents.h"
#include "chat/bots/bot_problems.h"
#include "chat/bots/bots.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/commands/bot_commands.h"
#include "chat/commands/built_in_answers.h"
#include "chat/commands/command_lists.h"
#include "chat/dingtalk/dingtalk_bots.h"
#include "chat/feishu/feishu_bots.h"
#include "chat/messages/agent_turns.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/bot_figures.h"
#include "chat/messages/connections.h"
#include "chat/messages/late_notices.h"
#include "chat/messages/message_flow.h"
#include "chat/messages/message_log.h"
#include "chat/messages/missing_answers.h"
#include "chat/messages/old_messages.h"
#include "chat/messages/run_chats.h"
#include "chat/official_accounts/official_accounts.h"
#include "chat/telegram/approval_buttons.h"
#include "chat/telegram/inline_buttons.h"
#include "chat/telegram/telegram_bots.h"
#include "chat/telegram/telegram_registration.h"
#include "chat/wecom_aibot/aibot_connections.h"
#include "chat/wecom_aibot/wecom_aibots.h"
#include "chat/wecom_kefu/kefu_accounts.h"
#include "chat/wecom_kefu/kefu_binding.h"
#include "chat/wecom_kefu/kefu_messages.h"
#include "chat/wecom_kefu/wecom_kefu.h"
#include "config/settings.h"
#include "runs/bundle.h"
#include "runs/runs.h"
#include "scripts/bundle.h"
#include "state/bundle.h"
#include "state/duty.h"
#include "workflows/bundle.h"
#include "workflows/workflow_saver.h"
#include "workspace/bundle.h"
#include "workspace/files/named_files.h"

namespace chat {

using namespace std::chrono_literals;

namespace {

// Bots, registration, inline buttons and approval buttons each get theirs from here, so all of
// them talk to the same address.
Telegram TelegramOf(http::Client& client, const config::CmdFlag& settings) {
    return {client, settings.chatUrls.at("TelegramApiUrl")};
}

}  // namespace

// Members are initialised in the order of their declaration, whatever the order here, so the class
// has to declare each part behind those it is made from, and services_ ahead of all that it makes.
// For example, `answers` comes before `commands`, `flow` and the platforms, and `log` before
// `agentTurns`. Telegram and WecomKefu join `bots` already here because members refer to them, and
// kefuAccounts and kefuMessages need the latter; the other platforms follow in the body.
Bundle::Bundle(storage::Databases& databases, state::Bundle& state, accounts::Accounts& accounts,
               scripts::Bundle& scripts, workflows::Bundle& workflows, runs::Bundle& runs, workspace::Bundle& workspace,
               ai::Bundle& ai, agents::Bundle& agents, http::Client& client, const config::Catalogues& catalogues,
               const config::CmdFlag& settings, const std::filesystem::path& folder)
    : alertSettings(services_.Make<AlertSettings>(databases, settings)),
      alertSenders(services_.Make<AlertSenders>(client, settings.chatUrls.at("TelegramApiUrl"))),
      texts(services_.Make<ChatTexts>(catalogues, accounts.languages)),
      files(services_.Make<ChatFiles>(client, scripts.runner, workspace.namedFiles, workspace.uploads, folder,
                                      settings.chatFileFolders)),
      bots(services_.Make<Bots>(accounts.credentials, settings.isCloudQuenriftHost)),
      answers(services_.Make<AnswerQueue>()),
      commands(services_.Make<BotCommands>(databases, *state.broadcast, bots, answers, catalogues)),
      commandLists(services_.Make<CommandLists>(databases)),
      figures(services_.Make<BotFigures>(databases)),
      problems(services_.Make<BotProblems>(*state.cache)),
      log(services_.Make<MessageLog>(databases, settings.credentialKey)),
      replies(services_.Make<AwaitedReplies>(databases, runs.live)),
      askedAgents(services_.Make<AskedAgents>(workflows.store, workflows.definitions, runs.live)),
      agentTurns(services_.Make<AgentTurns>(log, askedAgents)),
      flow(services_.Make<MessageFlow>(MessageFlow::Services{
          .databases = databases,
          .locks = *state.locks,
          .runs = runs.live,
          .workflows = workflows.store,
          .agents = askedAgents,
          .turns = agentTurns,
          .history = ai.chatHistory,
          .commands = commands,
          .log = log,
          .replies = replies,
          .builtIns = services_.Make<BuiltInAnswers>(BuiltInAnswers::Services{.history = ai.chatHistory,
                                                                              .workflows = workflows.store,
                                                                              .agents = askedAgents,
                                                                              .cards = agents.cards,
                                                                              .places = agents.places,
                                                                              .texts = texts}),
          .answers = answers,
          .texts = texts})),
      runChats(services_.Make<RunChats>(bots, runs.live, databases, *state.cache, log, texts)),
      inlineButtons(services_.Make<InlineButtons>(TelegramOf(client, settings), databases, replies, answers, texts)),
      approvalButtons(services_.Make<ApprovalButtons>(TelegramOf(client, settings),
                                                      ApprovalButtons::Services{.bots = bots,
                                                                                .approvals = workspace.approvals,
                                                                                .users = accounts.users,
                                                                                .languages = accounts.languages,
                                                                                .catalogues = catalogues,
                                                                                .settings = settings,
                                                                                .log = log,
                                                                                .answers = answers})),
      telegram(bots.Add<TelegramBots>(
          TelegramBots::Services{.client = TelegramOf(client, settings),
                                 .databases = databases,
                                 .users = accounts.users,
                                 .projects = accounts.projects,
                                 .bots = bots,
                                 .problems = problems,
                                 .flow = flow,
                                 .answers = answers,
                                 .files = files,
                                 .registration = services_.Make<TelegramRegistration>(
                                     TelegramOf(client, settings), bots, commands, *state.locks, settings, texts),
                                 .approvals = approvalButtons,
                                 .buttons = inlineButtons},
          texts)),
      wecomKefu(bots.Add<WecomKefu>(client, settings.chatUrls.at("WeComApiUrl"), *state.cache, texts)),
      kefuAccounts(services_.Make<KefuAccounts>(databases, bots, wecomKefu, files, answers)),
      kefuMessages(services_.Make<KefuMessages>(KefuMessages::Services{.databases = databases,
                                                                       .locks = *state.locks,
                                                                       .settings = settings,
                                                                       .workflows = workflows.store,
                                                                       .uploads = workspace.uploads,
                                                                       .bots = bots,
                                                                       .commands = commands,
                                                                       .log = log,
                                                                       .flow = flow,
                                                                       .accounts = kefuAccounts,
                                                                       .platform = wecomKefu})),
      officialAccounts(services_.Make<OfficialAccounts>(OfficialAccounts::Services{.databases = databases,
                                                                                   .cache = *state.cache,
                                                                                   .locks = *state.locks,
                                                                                   .credentials = accounts.credentials,
                                                                                   .workflows = workflows.store,
                                                                                   .files = files,
                                                                                   .runs = runs.live,
                                                                                   .agents = askedAgents,
                                                                                   .texts = texts},
                                                        client, settings.chatUrls.at("WeChatApiUrl"))),
      aibot_connections_(services_.Make<AiBotConnections>(*state.locks, *state.asks)),
      alert_delivery_(services_.Make<AlertDelivery>(
          databases, alertSettings, alertSenders,
          services_.Make<AlertWords>(catalogues, accounts, workflows.types, settings), *state.membership)),
      late_notices_(services_.Make<LateNotices>(databases, bots, *state.membership)),
      missing_answers_(services_.Make<MissingAnswers>(runChats, askedAgents, answers, late_notices_, texts)),
      owned_runs_(runs.owned),
      state_(state),
      settings_(settings) {
    // Made in place, as nothing else here needs it. The observer after it is a member because Stop
    // calls it once more.
    runs.owned.Observe(services_.Make<FailedRuns>());
    runs.owned.Observe(missing_answers_);
    // No member refers to this platform or the two after it: they are reached through `bots`. They
    // have to be added before the loop at the end of this constructor, which lists a folder for
    // each platform.
    bots.Add<FeishuBots>(client, settings.chatUrls.at("FeishuApiUrl"), *state.cache, files, answers, texts);
    // Both addresses have the same type, so the compiler wouldn't notice if they were swapped: the
    // old API's comes second.
    bots.Add<DingtalkBots>(client, settings.chatUrls.at("DingTalkApiUrl"), settings.chatUrls.at("DingTalkOldApiUrl"),
                           *state.cache, files, texts);
    // Takes no HTTP client but the connections, which belong to the bundle and not to the
    // platform; so Stop has to end them itself.
    bots.Add<WecomAiBots>(settings.chatUrls.at("WeComAiBotUrl"), aibot_connections_, commands, answers, texts);
    // Bound here and to the credentials below, since what a bot offers depends on both: on the
    // workflows that have commands and on the credential that describes the bot.
    workflows.saver.Bind(commands);
    // Works with WecomKefu as its own type, not as one of many platforms, and so takes the member
    // instead of searching `bots`.
    workflows.saver.Bind(services_.Make<KefuBinding>(databases, bots, wecomKefu, kefuAccounts));
    // Stands ahead of the credentials in the list: it works with `bots`, which are themselves made
    // from accounts.credentials.
    accounts.dataOwners.Add(services_.Make<OldMessages>(OldMessages::Services{.databases = databases,
                                                                              .runs = runs.live,
                                                                              .scripts = scripts.runner,
                                                                              .bots = bots,
                                                                              .log = log,
                                                                              .uploads = workspace.uploads},
                                                        folder));
    accounts.dataOwners.Add(accounts.credentials);  // behind the workflows, whose bots need them
    accounts.credentials.Bind(commands);
    accounts.credentials.Bind(kefuAccounts);
    accounts.credentials.Bind(officialAccounts);
    // The agents' bundle exists before this one, which is made from it, yet needs the chats that
    // are made here. So it gets them afterwards, as a pointer, which holds only as long as this
    // bundle lives.
    agents.botChats = &runChats;
    // Keeps `this`: the function must not be called once the bundle is gone, nor may the bundle
    // move to another address.
    workspace.namedFiles.chatFolders = [this](const runs::Run& run) { return runChats.FoldersOf(run); };
    // Takes the platforms added so far; one that is added later would be missing from the list.
    // HasFolder isn't asked, so the name is listed even for a platform that keeps no files there.
    for (const auto& platform : bots.Platforms())
        workspace.namedFiles.sentFolders.push_back(ChatFiles::FolderOf(platform->key));
}

// The jobs refer to members of this bundle, so they may start only when the constructor is
// through, and have to end before the members do. Each duty has a lock with a name of its own; a
// new one needs another name, or it would compete with a duty that does something else.
void Bundle::Start() {
    // Stands before the check of the role, so each process that calls Start does this once a
    // minute.
    jobs_.Make<base::PeriodicTask>("update Telegram menus", 1min,
                                   [this](std::stop_token) { telegram.UpdateOldMenus(); });
    // Other processes stop here: they start no deliveries, listen to no bots and clean nothing up.
    // What the constructor has made is still at their service.
    if (!settings_.HasSchedulingRole()) return;
    // `auto&` lets alerts and late notices share this, though all it asks of them is a Run that
    // takes a stop token. They are captured by reference, which works because both are members and
    // outlive the jobs.
    const auto deliver = [this](const char* lock, auto& messages) {
        // jobs_ keeps the duty and deliveries_ just points to it, so that Stop can reach these two
        // before it clears the jobs.
        deliveries_.push_back(&jobs_.Make<state::Duty>(
            *state_.locks, lock, [&messages](const std::stop_token& stop) { messages.Run(stop); }));
    };
    deliver("SendAlerts", alert_delivery_);
    deliver("SendLateNotices", late_notices_);
    // The duty below has only a reference to it, so it is made first and must not go before that
    // duty has ended.
    auto& connections = jobs_.Make<Connections>(bots, flow, problems, *state_.broadcast);
    // The lock keeps listening to one process at a time; otherwise two of them would fetch the
    // messages of the same bot.
    jobs_.Make<state::Duty>(*state_.locks, Connections::kLock,
                            [&connections](const std::stop_token& stop) { connections.Run(stop); });
    // Unlike the duties above, this one gets an interval and ignores the stop token: a turn is a
    // single call of Resume, which isn't cut short.
    jobs_.Make<state::Duty>(*state_.locks, "ResumeCustomerService", 30s,
                            [this](const std::stop_token&) { kefuMessages.Resume(); });
    // In one duty the two steps run one after the other and never side by side. As marks are kept
    // for 72 hours and this runs once an hour, a mark disappears some 72 to 73 hours after it was
    // made.
    jobs_.Make<state::Duty>(*state_.locks, "CleanMessageMarks", 1h, [this](const std::stop_token&) {
        log.CleanUp();
        log.MarkFirstMessages();
    });
}

// The order matters: first what starts new work, then the parts that do it, then the queue of
// answers. All deliveries are asked to stop before any is waited for, so their waits overlap
// instead of adding up.
void Bundle::Stop() {
    // Each waits for what its platforms have yet to answer.
    for (state::Duty* const delivery : std::exchange(deliveries_, {})) delivery->RequestStop();
    // The pointers to the deliveries are of no use after this. The exchange above has emptied the
    // list, so a second call of Stop doesn't touch them.
    jobs_.Clear();
    // Has to come after the jobs, one of which calls Resume every 30 seconds and could set it
    // going again.
    kefuMessages.Stop();
    officialAccounts.Stop();
    aibot_connections_.Stop();
    // Behind customer service, which reaches this queue through the flow and through its accounts.
    answers.Stop();
    // Comes last because an answer may still go out during the steps above. The list of runs is
    // fetched only now, so it shows them as those steps have left them.
    missing_answers_.TellBeforeEnd(owned_runs_.All());
}

}  // namespace chat
