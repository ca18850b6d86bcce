#include "ai/history/old_history.h"

#include <fmt/format.h>

#include "accounts/projects/project.h"
#include "ai/history/llm_chat_history.h"
#include "runs/records/where_clause.h"
#include "workflows/definitions.h"
#include "workflows/workflows.h"

namespace ai {
namespace {

using storage::Connection;

constexpr std::int64_t kAtOnce = 500;

// All rows of the same conversation.
constexpr std::string_view kOthers =
    "from llm_chat_history as other where other.workflow_id=said.workflow_id and "
    "other.app_inst_id=said.app_inst_id and other.user_id=said.user_id and other.bot_type=said.bot_type and";

// What a node remembers no more: what a summary stands for, if it reads these, sessions that are over, as ChatHistory
// counts them, and what is older than a moment. While somebody has a day to answer a question, only the first counts:
// the answer needs all that was said in its session, even where each row ends it since nothing else is remembered. The
// end of a session stays as long as there are words before it, which would be remembered again without it.
std::string Forgotten() {
    return fmt::format(
        "(said.summarized=? or ((said.create_at<? or exists (select 1 from llm_chat_history as other where "
        "other.session_id=said.session_id and other.is_session_finish=1) "
        "or exists (select 1 {0} other.is_session_finish=1 and other.id>said.id)) "
        "and not exists (select 1 from llm_chat_history as newest where "
        "newest.id=(select other.id {0} other.summarized=0 order by other.id desc limit 1) and newest.msg_type='{1}' "
        "and newest.is_session_finish=0 and newest.create_at>? and newest.session_id=said.session_id))) "
        "and (said.is_session_finish=0 or not exists (select 1 {0} other.is_session_finish=0 and "
        "other.create_at<=said.create_at))",
        kOthers, kQuestion);
}

}  // namespace

void OldHistory::ForgetRuns(Connection& connection, std::span<const storage::Bound> uids) {
    // Earlier versions kept each prompt in the log of its answer. In other rows it names a tool.
    connection.Change(
        "update llm_chat_history set execution_uid='', sub_execution_uid='', "
        "log=case when role='assistant' then '' else log end where execution_uid " +
            runs::In(uids.size()),
        uids);
}

// An unreachable database doesn't hold up the projects of others.
void OldHistory::ForgetExpired(const std::stop_token& stop) {
    for (const runs::ExpiredRuns& expired : retention_.GetAllExpired()) try {
            without_rows_.ForgetIn(
                databases_.OfProject(expired.project), expired,
                [this](Connection& connection, auto uids) { ForgetRuns(connection, uids); }, stop);
        } catch (const storage::Unavailable&) {
            // until the next time
        }
}

void OldHistory::ForgetRest(const std::stop_token& stop) {
    ForgetExpired(stop);
    accounts::OnEach(databases_, [&](storage::Database& database) {
        for (const Talker& talker : database.Read(TalkersWithoutRun)) ForgetRest(database, talker, stop);
    });
}

std::vector<OldHistory::Talker> OldHistory::TalkersWithoutRun(Connection& connection) {
    std::vector<Talker> talkers;
    for (const auto rows = connection.Run("select distinct project, workflow_id, app_inst_id from llm_chat_history "
                                          "where execution_uid=''",
                                          {});
         rows->Next();)
        talkers.push_back({rows->Text(0), rows->Integer(1), rows->Text(2)});
    return talkers;
}

// Nothing when there is no such node any more. Workflows outlive their project, but never run again.
std::optional<MemorySettings> OldHistory::SettingsOf(const Talker& talker) {
    const auto workflow = workflows_.GetWorkflowByProject(talker.workflowId, talker.project);
    const auto has_project = [&](Connection& connection) {
        return connection.Count<accounts::Project>("where uuid=?", talker.project) > 0;
    };
    if (!workflow || !databases_.Main().Read(has_project)) return std::nullopt;
    const auto definition = definitions_.Get(std::string(workflows::kByDigest) + workflow->md5);
    const int node = definition->Find(talker.node);
    if (node == workflows::Definition::kUnknown) return std::nullopt;
    return MemorySettings(engine::Settings(definition->At(node).parameters));
}

void OldHistory::ForgetRest(storage::Database& database, const Talker& talker, const std::stop_token& stop) {
    if (stop.stop_requested()) return;
    const auto settings = SettingsOf(talker);
    // The end of a session can go only after the words before it.
    while (Forget(database, talker, settings, stop)) {
    }
}

bool OldHistory::Forget(storage::Database& database, const Talker& talker,
                        const std::optional<MemorySettings>& settings, const std::stop_token& stop) {
    static const std::string sql =
        "select id from llm_chat_history as said where execution_uid='' and project=? and workflow_id=? and "
        "app_inst_id=? and id>? and (?=1 or (" +
        Forgotten() + ")) order by id limit ?";
    constexpr int kNone = 2;
    const base::Time now = base::Now();
    int summarized = kNone;
    base::Time oldest = now;
    if (settings && settings->isKept) {
        oldest = settings->sumsUp ? base::Time() : now - settings->age;
        if (settings->sumsUp) summarized = 1;
    }
    for (std::int64_t passed = 0; !stop.stop_requested();) {
        const auto ids = database.Read([&](Connection& connection) {
            return connection.List<std::int64_t>(sql, talker.project, talker.workflowId, talker.node, passed, !settings,
                                                 summarized, oldest, now - kAnswerTime, kAtOnce);
        });
        if (ids.empty()) return passed > 0;
        passed = ids.back();
        database.Write([&](Connection& connection) {
            const std::vector<storage::Bound> rows(ids.begin(), ids.end());
            connection.Change("delete from llm_chat_history where id " + runs::In(rows.size()), rows);
        });
    }
    return false;
}

}  // namespace ai
