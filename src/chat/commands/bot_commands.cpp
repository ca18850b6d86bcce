/*
 * Keeps the table of chat commands in step with workflows and credentials. For a workflow, Check
 * and Write both build the row with Read from the start node; Check refuses unusable words, and
 * Write refuses a command that would hide another or be hidden before it replaces the row. For a
 * credential, Write moves the rows to the new bot after RefuseJoined has looked for clashes. Both
 * Follow methods change no rows themselves: they find the bots concerned and queue a notice to
 * their platform.
 */
#include "chat/commands/bot_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/reason.h"
#include "base/text/values.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/bots.h"
#include "chat/commands/bot_flags.h"
#include "chat/commands/command_match.h"
#include "config/catalogues.h"
#include "engine/node.h"
#include "state/broadcast.h"
#include "workflows/document/live_start.h"

namespace chat {
namespace {

// Null without a document. Read turns a missing start into an error, while Follow just skips that
// side of the change.
const workflows::AppData* StartOf(const workflows::Workflow& workflow,
                                  const std::optional<workflows::WorkflowData>& document) {
    return document ? workflows::LiveStart(*document, workflow.triggerApp) : nullptr;
}

// Commands start with texts; a workflow for events names one, and no text starts it.
std::string KindOfMessage(const engine::Settings& settings) {
    // An event named "enter" gives "event/enter", so it never equals the "text" for which
    // StartsByText looks. A missing msg_type counts as "text".
    const std::string kind = settings.Text("msg_type");
    if (kind == "event") return kind + "/" + settings.Text("event_type");
    return kind.empty() ? "text" : kind;
}

// A list that other programs have written as text must not open the command to everybody.
std::string TargetsOf(const engine::Settings& settings) {
    // Stored as the text of a JSON list in each case: a string "u1" becomes ["u1"], a string that
    // begins with [ is kept as it stands, and anything else, or a blank string, goes through
    // Texts.
    const json::Value* const value = settings.Find("targets");
    const std::string text = value && value->is_string() ? settings.Trimmed("targets") : "";
    if (text.empty()) return json::Text(json::ToValue(settings.Texts("targets")));
    return text.starts_with('[') ? text : json::Text(json::Array{json::Value(text)});
}

// Refuses parameters that could not be read from a message.
std::string CheckParameters(const json::Value* value) {
    // Anything but a list counts as no parameters, so a workflow without them still gets a
    // readable "[]".
    if (!value || !value->is_array()) return "[]";
    const auto parameters = json::To<std::vector<ChatBotParameter>>(*value);
    // The views point into the names held by parameters, which is const and outlives the set.
    std::set<std::string_view> names;
    for (const ChatBotParameter& parameter : parameters) {
        const std::string& name = parameter.short_;
        const auto refuse = [](std::string message) {
            base::ThrowInvalid(std::move(message), base::Because("other").At("cmd_parameters"));
        };
        if (name.empty()) refuse("short is required");
        if (name.starts_with('-')) refuse(fmt::format("flag \"{}\" begins with -", name));
        // ReadFlag cuts a flag at its first = and takes up to two leading dashes as its mark, so a
        // name with these could never be found again in a message.
        if (name.find_first_of("= \t\n") != name.npos) refuse(fmt::format("flag \"{}\" contains = or a blank", name));
        if (!names.insert(name).second) refuse(fmt::format("flag redefined: {}", name));
        // Called only for what it throws: an unknown type or a default that does not fit its type
        // is refused when the workflow is saved, not when somebody sends the command.
        DefaultOf(parameter);
    }
    return json::Text(json::ToValue(parameters));
}

// A command for any text counts whatever its msgType says, since Read sets the keyword apart from
// the kind of message.
bool StartsByText(const ChatBot& command) { return command.keyword == kAnyText || command.msgType == "text"; }

std::optional<ChatBot> FindOf(storage::Connection& connection, std::int64_t workflow_id) {
    return connection.Find<ChatBot>("where workflow_id=? order by id", workflow_id);
}

// Those of a bot with this one at its place among them: the oldest first.
std::vector<ChatBot> With(std::vector<ChatBot> commands, const ChatBot& command) {
    // Needs the list sorted by id, as the queries here deliver it. With rows 3 and 8, a command
    // with id 5 goes between them; one without an id has no row yet, will be the newest and goes
    // to the end.
    const auto place =
        command.id > 0 ? std::ranges::upper_bound(commands, command.id, {}, &ChatBot::id) : commands.end();
    commands.insert(place, command);
    return commands;
}

}  // namespace

std::vector<ChatBot> BotCommands::OfBot(std::string_view platform, const std::string& bot_id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<ChatBot>("where bot=? and bot_id=? order by id", platform, bot_id);
    });
}

// The caller must have made sure that change.after is there. Throws when the workflow has no start
// node or its parameters are unfit, so it serves as a check as well as a reader.
ChatBot BotCommands::Read(const Platform& platform, const workflows::Change& change) const {
    const workflows::Workflow& workflow = *change.after;
    const workflows::AppData* const start = StartOf(workflow, change.document);
    if (!start) base::ThrowInvalid(fmt::format("{} app not exist", platform.trigger));
    const engine::Settings settings(start->parameters);
    ChatBot command{.project = workflow.project,
                    .workflowId = workflow.id,
                    .bot = std::string(platform.key),
                    .name = workflow.name,
                    .description = settings.Text("command_desc"),
                    .msgType = KindOfMessage(settings),
                    .targets = TargetsOf(settings),
                    .keywordMatch = settings.Text("keyword_match") == "fuzzy" ? "fuzzy" : "exact",
                    .keyword = settings.Trimmed("command"),
                    .parameters = CheckParameters(settings.Find("cmd_parameters")),
                    .enabled = workflow.enabled};
    // Replaces a keyword that may still stand in the settings from before the scope was changed.
    if (settings.Text("text_input_scope") == "any") command.keyword = kAnyText;
    const std::int64_t wanted = settings.Integer("cred");
    const Bot bot = bots_.Need(platform, workflow.project, wanted, start->name);
    command.botId = bot.id;
    command.credId = bot.credentialId;
    // The row keeps the id of the credential that was found, and this mark remembers that the
    // workflow named none. By it, Write for credentials later finds the rows that must move to a
    // new default.
    command.isDefaultCred = wanted <= 0;
    return command;
}

void BotCommands::Check(workflows::Change& change) {
    const Platform* const platform = change.after ? bots_.OfTrigger(change.after->triggerApp) : nullptr;
    // Deleted workflows, platforms without commands and changes without a document have nothing to
    // check.
    if (!platform || !platform->HasCommands() || !change.document) return;
    const ChatBot command = Read(*platform, change);
    // Only a text command needs a word; an event starts its workflow without one.
    if (command.keyword.empty() && command.msgType == "text")
        base::ThrowInvalid("command is required", base::Because("empty").At("command"));
    // "/help me" begins with a word to which the bot itself may answer.
    const auto bot = bots_.Find(*platform, command.project, command.credId);
    // Some words are refused for every bot, the others only if this bot answers to built-in
    // commands. FindCommand gets an empty list of commands, so that whatever it finds can only be
    // a built-in one.
    if (IsBuiltInWord(command.keyword) ||
        (bot && bot->Help().enableBuiltinCmd && FindCommand({}, true, command.keyword).isBuiltIn))
        base::ThrowInvalid(std::string(texts_.Text(change.language, "conflict_with_builtin_cmd")),
                           base::Because("other").At("command").OnPages("chatbots.built_in_command"));
    // Such as an "exact" one of two words.
    if (command.enabled && StartsByText(command) && !MatchesKeyword(command, command.keyword))
        base::ThrowInvalid(texts_.Text(change.language, "command_never_starts", command.keyword),
                           base::Because("other").At("command"));
}

void BotCommands::Write(storage::Connection& connection, const workflows::Change& change) {
    // With an equal md5 only the switch can differ, so the row is kept and just its flag is set.
    // Switching on can hide commands as much as a new keyword can, hence the same test; switching
    // off hides none.
    if (change.before && change.after && change.before->md5 == change.after->md5) {
        if (const auto old = FindOf(connection, change.Id()); old && change.after->enabled && !old->enabled) {
            ChatBot command = *old;
            command.enabled = true;
            RefuseHidden(connection, command, *old, change.language);
        }
        connection.Update<ChatBot>("enabled=? where workflow_id=?", change.after->enabled, change.Id());
        return;
    }
    const Platform* const platform = change.after ? bots_.OfTrigger(change.after->triggerApp) : nullptr;
    // Read before the rows are deleted, because its id and its former bot are needed below. A
    // workflow without a row gives an empty command with no id.
    const ChatBot old = FindOf(connection, change.Id()).value_or(ChatBot());
    // Goes through all platforms, since the workflow may have started from another one before. For
    // a deleted workflow, platform is null and its rows go everywhere.
    for (const auto& each : bots_.Platforms())
        // The binding of an account replaces its own row.
        if (each.get() != platform || platform->HasCommands())
            connection.Delete<ChatBot>("where workflow_id=? and bot=?", change.Id(), each->key);
    if (!platform || !platform->HasCommands()) return;
    ChatBot command = Read(*platform, change);
    // By its id, people find its figures, and it keeps its place before newer ones.
    if (old.bot == command.bot) command.id = old.id;
    // The old rows are already deleted here, so a refusal leaves them in place only if the caller
    // rolls back the work on this connection.
    RefuseHidden(connection, command, old, change.language);
    connection.Insert(command);
}

// Of the commands that fit a text, the oldest takes it. Neither this one nor one that has started until now may wait in
// vain for the texts of the others.
void BotCommands::RefuseHidden(storage::Connection& connection, const ChatBot& command, const ChatBot& old,
                               std::string_view language) const {
    // A command that is off or waits for events takes no texts and cannot miss any.
    if (!command.enabled || !StartsByText(command)) return;
    const auto others = connection.Select<ChatBot>("where bot=? and bot_id=? and workflow_id<>? order by id",
                                                   command.bot, command.botId, command.workflowId);
    // Two pictures of the same bot, after and before the change. The second holds the old row only
    // if it was switched on and belonged to this very bot; otherwise the others had the bot to
    // themselves.
    const std::vector<ChatBot> now = With(others, command);
    const bool was_there = old.enabled && old.bot == command.bot && old.botId == command.botId;
    const std::vector<ChatBot> before = was_there ? With(others, old) : others;
    // First asks whether an older command takes the texts of this one. The pointer leads into now
    // or others, so both must live until the message is written.
    const ChatBot* rival = TakerOf(now, command);
    // Then looks for a victim. Say row 5 changes its word to "pay", which the newer row 8 has:
    // nobody takes it from 5, but 5 now takes it from 8, and did not before, so 8 is the rival. A
    // command that was hidden already does not count.
    for (const ChatBot& other : others)
        if (!rival && other.enabled && StartsByText(other) && TakerOf(now, other) && !TakerOf(before, other))
            rival = &other;
    if (!rival) return;
    const auto refuse = [](std::string text) {
        base::ThrowInvalid(std::move(text), base::Because("other").At("command"));
    };
    // The name of the rival is told only within the same project.
    if (rival->project != command.project) refuse(std::string(texts_.Text(language, "command_taken_elsewhere")));
    if (command.keyword != kAnyText) refuse(texts_.Text(language, "command_taken", rival->name));
    // For any text, the message depends on whether the workflow named its credential or relies on
    // the default.
    const char* const key =
        command.isDefaultCred ? "default_credential_bindonce_global_trigger" : "credential_bindonce_global_trigger";
    base::ThrowInvalid(
        texts_.Text(language, key, rival->name),
        base::Because("other").At("command").OnPages("chatbots.any_text_taken").With("name", rival->name));
}

void BotCommands::Follow(const workflows::Change& change) {
    // Keyed by the bot's id, so a change within one bot tells its platform once. A workflow that
    // moves from one bot to another concerns both: one loses a command, the other gains it.
    std::map<std::string, std::pair<Platform*, Bot>> concerned;
    const auto add = [&](const auto& workflow, const auto& document) {
        Platform* const platform = workflow ? bots_.OfTrigger(workflow->triggerApp) : nullptr;
        const workflows::AppData* const start = platform ? StartOf(*workflow, document) : nullptr;
        if (!start) return;
        if (auto bot = bots_.Find(*platform, workflow->project, engine::Settings(start->parameters).Integer("cred")))
            concerned.emplace(bot->id, std::pair(platform, *bot));
    };
    add(change.before, change.oldDocument);
    add(change.after, change.document);
    for (auto& [id, each] : concerned) TellOfCommands(*each.first, std::move(each.second));
}

void BotCommands::TellOfCommands(Platform& platform, Bot bot) {
    // The job runs later and holds the platform by reference, so the platform must outlive the
    // queue's work; the bot is moved into the job and needs no such care.
    answers_.Later("tell a platform of a bot's commands",
                   [&platform, bot = std::move(bot)] { platform.CommandsChanged(bot); });
}

std::vector<std::string> BotCommands::BotsOf(storage::Connection& connection, const accounts::Credential& credential) {
    // Gives the names of the workflows, oldest first, including those that got this credential as
    // the default.
    return connection.List<std::string>("select name from chatbot where cred_id=? order by id", credential.id);
}

// Commands follow their credential to another account, and those that name none follow the project's default.
void BotCommands::Write(storage::Connection& connection, const accounts::Credential*,
                        const accounts::Credential* after) {
    const Platform* const platform = after ? bots_.OfCredential(after->template_) : nullptr;
    const auto bot = platform ? bots_.Read(*platform, *after) : std::nullopt;
    // A deleted credential changes no rows here, nor does one that belongs to no bot platform.
    if (!bot) return;
    // Must run before the updates: it tells the commands that arrive from those already there by
    // their old bot_id.
    if (platform->HasCommands()) RefuseJoined(connection, *platform, *bot, *after);
    // The order of the two updates matters. If credential 7 becomes the default in place of 4, the
    // rows without a named credential first get cred_id 7, and only then does the second update,
    // which searches by cred_id, give them the bot of 7.
    if (after->default_)
        connection.Update<ChatBot>("cred_id=? where project=? and bot=? and is_default_cred=?", after->id,
                                   after->project, platform->key, true);
    if (platform->HasCommands())
        connection.Update<ChatBot>("bot_id=? where cred_id=? and bot=?", bot->id, after->id, platform->key);
}

// Workflows that come to a bot by a change of its credential must not take the texts of others there, nor lose their
// own.
void BotCommands::RefuseJoined(storage::Connection& connection, const Platform& platform, const Bot& bot,
                               const accounts::Credential& credential) const {
    // Collects the commands as they will stand together: those already at the bot, those of this
    // credential, and, if it is the default one, those that name none. The 1=? switches that last
    // part on or off.
    const auto all = connection.Select<ChatBot>(
        "where bot=? and (bot_id=? or (project=? and (cred_id=? or (is_default_cred=? and 1=?)))) order by id",
        platform.key, bot.id, credential.project, credential.id, true, credential.default_);
    for (const ChatBot& command : all) {
        const ChatBot* const taker = command.enabled && StartsByText(command) ? TakerOf(all, command) : nullptr;
        // Those that have shared a bot before may go on so.
        if (!taker || taker->botId == command.botId) continue;
        // The two have different bots, so at least one of them is arriving. If it is not the
        // command itself, it must be the taker.
        const bool comes = command.botId != bot.id;
        const ChatBot& coming = comes ? command : *taker;
        const ChatBot& other = comes ? *taker : command;
        // Across projects the message names only the workflow that arrives, not the one it meets.
        if (other.project != coming.project)
            base::ThrowInvalid(fmt::format("another project's workflow has the command of \"{}\"", coming.name),
                               base::OnPages("credentials.same_command_elsewhere").With("name", coming.name));
        base::ThrowInvalid(
            fmt::format("the workflows \"{}\" and \"{}\" would have the same command", other.name, coming.name),
            base::OnPages("credentials.same_command").With("first", other.name).With("second", coming.name));
    }
}

void BotCommands::Follow(const accounts::Credential* before, const accounts::Credential* after) {
    // One of the two must be there: before is null for a new credential, after for a deleted one.
    Platform* const platform = bots_.OfCredential((after ? after : before)->template_);
    if (!platform) return;
    const auto read = [&](const accounts::Credential* credential) {
        return credential ? bots_.Read(*platform, *credential) : std::nullopt;
    };
    const auto old = read(before);
    const auto now = read(after);
    // Comes ahead of the other notices; it needs both states and a bot whose id really differs.
    if (old && now && old->id != now->id) platform->IdChanged(*old, *now);
    broadcast_.Publish(kBotsChannel, "");
    std::vector<Bot> concerned;
    // The commands of workflows that name no credential leave the last default one.
    if (now && after->default_ && !(before && before->default_)) concerned = bots_.OfProject(*platform, now->project);
    else if (now) concerned.push_back(*now);
    // A bot that is gone or has got another id must hear of it too: when A becomes B, the line
    // above adds B and this one adds A.
    if (old && !(now && now->id == old->id)) concerned.push_back(*old);
    for (Bot& bot : concerned) TellOfCommands(*platform, std::move(bot));
    // The pointers lead to local variables and are valid only during this call; null stands for a
    // side without a bot.
    platform->BotChanged(old ? &*old : nullptr, now ? &*now : nullptr);
}

}  // namespace chat
