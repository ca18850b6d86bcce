#include "chat/wecom_kefu/kefu_binding.h"

#include <fmt/format.h>

#include "base/reason.h"
#include "chat/bots/bots.h"
#include "chat/commands/chat_bot.h"
#include "chat/wecom_kefu/kefu_accounts.h"
#include "chat/wecom_kefu/wecom_kefu.h"
#include "engine/node.h"
#include "workflows/document/live_start.h"

namespace chat {
namespace {

constexpr const char* kAccount = "open_kfid";
constexpr const char* kNewAccount = "create_new_open_kfid";

// The parameters of the node that starts the workflow; null when the document has none.
template <class Document>
auto* StartOf(Document& document, std::string_view kind) {
    const workflows::AppData* const start = workflows::LiveStart(document, kind);
    return start ? &document.apps[static_cast<std::size_t>(start - document.apps.data())].parameters : nullptr;
}

// Nothing but the switch has changed.
bool IsSwitched(const workflows::Change& change) { return change.before && change.before->md5 == change.after->md5; }

}  // namespace

bool KefuBinding::Concerns(const workflows::Change& change) const {
    return change.after && change.document && change.after->triggerApp == platform_.trigger;
}

Bot KefuBinding::BotOf(const workflows::Change& change) const {
    const json::Object* const start = StartOf(*change.document, platform_.trigger);
    if (!start) base::ThrowInvalid(fmt::format("{} app not exist", platform_.trigger));
    const std::int64_t wanted = engine::Settings(*start).Integer("cred");
    const auto bot = bots_.Find(platform_, change.after->project, wanted);
    if (!bot)
        base::ThrowInternal(fmt::format("invalid credential id:{} of {}", wanted, platform_.trigger),
                            base::Because("no_credential").At("cred").OnPages("mend.incomplete"));
    return *bot;
}

// The account's id goes into this copy of the document, where the other functions find it.
void KefuBinding::Prepare(workflows::Change& change) {
    if (!Concerns(change) || IsSwitched(change)) return;
    const Bot bot = BotOf(change);
    json::Object& start = *StartOf(*change.document, platform_.trigger);
    if (engine::Settings(start).Flag(kNewAccount)) start[kAccount] = PrepareAccount(bot, change);
}

void KefuBinding::Check(workflows::Change& change) {
    if (!Concerns(change)) return;
    BotOf(change);
    if (IsSwitched(change)) {
        const auto row = databases_.Main().Read([&](storage::Connection& connection) {
            return connection.Find<ChatBot>("where workflow_id=? and bot=?", change.Id(), platform_.key);
        });
        if (row) RefuseUsed(row->botId, change.Id());
        return;
    }
    const std::string account = engine::Settings(*StartOf(*change.document, platform_.trigger)).Trimmed(kAccount);
    if (account.empty()) base::ThrowInvalid("open_kfid is required", base::Because("empty").At(kAccount));
    RefuseUsed(account, change.Id());
}

// The account that is made for the workflow keeps its place when the workflow is saved again.
std::string KefuBinding::PrepareAccount(const Bot& bot, const workflows::Change& change) const {
    const engine::Settings settings(*StartOf(*change.document, platform_.trigger));
    const std::string name = settings.Trimmed("open_kf_name");
    const std::string avatar = settings.Trimmed("open_kf_avatar");
    const json::Object* const old = change.oldDocument ? StartOf(*change.oldDocument, platform_.trigger) : nullptr;
    const auto row = !old || !engine::Settings(*old).Flag(kNewAccount)
                         ? std::nullopt
                         : databases_.Main().Read([&](storage::Connection& connection) {
                               return connection.Find<ChatBot>("where workflow_id=? and bot=? and cred_id=?",
                                                               change.Id(), platform_.key, bot.credentialId);
                           });
    if (!row) return accounts_.AddWeiXinKeFu(bot, change.user, name, avatar);
    if (row->name != name || row->avatar != avatar) accounts_.UpdateWeiXinKeFu(bot, row->botId, name, avatar);
    return row->botId;
}

// Otherwise nobody could tell which workflow a message would start.
void KefuBinding::RefuseUsed(const std::string& open_kfid, std::int64_t workflow_id) const {
    const auto other = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<ChatBot>("where bot=? and bot_id=? and enabled=? and workflow_id<>?", platform_.key,
                                        open_kfid, true, workflow_id);
    });
    if (other)
        base::ThrowInvalid(fmt::format("OpenKfId is already used by:{}, do not duplicated", other->name),
                           base::Because("other").At(kAccount));
}

void KefuBinding::Write(storage::Connection& connection, const workflows::Change& change) {
    if (!Concerns(change) || IsSwitched(change)) return;
    const engine::Settings settings(*StartOf(*change.document, platform_.trigger));
    const Bot bot = BotOf(change);
    ChatBot row{.project = change.after->project,
                .workflowId = change.Id(),
                .bot = std::string(platform_.key),
                .botId = settings.Trimmed(kAccount),
                .name = settings.Trimmed("open_kf_name"),
                .avatar = settings.Trimmed("open_kf_avatar"),
                .msgType = json::Text(json::ToValue(settings.Texts("msg_type"))),
                .targets = "[]",
                .keyword = std::string(kAnyText),
                .parameters = "[]",
                .credId = bot.credentialId,
                .isDefaultCred = settings.Integer("cred") <= 0,
                .enabled = change.after->enabled};
    if (row.name.empty()) row.name = change.after->name;
    if (const auto account = connection.Find<WeiXinKeFu>("where open_kfid=?", row.botId)) row.link = account->link;
    const auto old = connection.Find<ChatBot>("where workflow_id=? and bot=?", row.workflowId, row.bot);
    connection.Delete<ChatBot>("where workflow_id=? and bot=?", row.workflowId, row.bot);
    if (old) row.id = old->id;
    connection.Insert(row);
    if (old && old->botId == row.botId) connection.Update<ChatBot>("create_at=? where id=?", old->createAt, row.id);
}

void KefuBinding::Follow(const workflows::Change& change) {
    if (Concerns(change) && !IsSwitched(change)) accounts_.SyncLater(change.after->project, change.user);
}

}  // namespace chat
