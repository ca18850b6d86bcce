/*
 * Removes what chats leave behind once their runs are deleted: files that came with messages, rows
 * in several tables, and the folders in which agents worked. Files of single runs go while the run
 * can still be loaded, since its record tells which they are. Rows are emptied or deleted on the
 * connection that the caller provides. A later sweep over all databases catches rows left over and
 * then compares the chat folders on disk with the conversations still stored. That last step is
 * slow, so it paces itself by the time it took before.
 */
#include "chat/messages/old_messages.h"

#include <algorithm>
#include <set>
#include <tuple>
#include <utility>

#include "agents/places/chat_folders.h"
#include "ai/history/llm_chat_history.h"
#include "base/log/log.h"
#include "base/uid.h"
#include "chat/bots/bots.h"
#include "chat/bots/chat_files.h"
#include "chat/messages/message_log.h"
#include "chat/messages/run_chats.h"
#include "runs/records/run_tables.h"
#include "runs/runs.h"
#include "scripts/runner.h"
#include "workspace/files/uploads.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using storage::Connection;

// A run's files may be there some time before its first words are.
constexpr auto kNew = 10min;
// WeChat repeats a message within seconds.
constexpr auto kKeepNumbers = 72h;
// So many times as long as it takes, the cleaning of folders rests.
constexpr int kRest = 100;
// A run at work may have no row, however soon its project deletes old ones.
constexpr auto kAtWork = 24h;

// Empties the row instead of deleting it, so that a repeated message is still recognized.
// `ForgetRest` deletes the emptied rows when they are older than `kKeepNumbers`.
void ForgetOfficial(Connection& connection, std::span<const storage::Bound> uids) {
    connection.Change(
        "update weixin_official_account_msg set execution_uid='', receive_msg='', response_msg='', "
        "from_user_name='' where execution_uid " +
            runs::In(uids.size()),
        uids);
}

}  // namespace

// Each run has its own try block: one whose files can't be removed is logged, and the next ones
// still get their turn.
void OldMessages::ForgetElsewhere(const std::string& project, std::span<const accounts::OldRun> runs) {
    for (const accounts::OldRun& old : runs) try {
            // No platform belongs to a trigger that isn't a chat's. Such a run isn't even loaded.
            const Platform* const platform = services_.bots.OfTrigger(old.trigger);
            const runs::RunPtr run = platform ? services_.runs.Reader().Load(project, old.uid) : nullptr;
            if (!run) continue;
            if (!platform->HasFolder()) {
                ForgetUpload(project, *platform, *run, runs);
                continue;
            }
            // By their names, since the server's folder may have been moved.
            for (const fs::path file : RunChats::FilesAtStartOf(*run))
                spaces_.Inner(project).Remove(ChatFiles::FolderOf(platform->key) / file.filename());
        } catch (const base::Error& error) {
            base::log::Warning("the files that came with {} stay: {} {}", old.uid, error.what(), error.Cause());
        }
}

// Those who send the same picture share it until the last of their runs goes, which may be at once.
void OldMessages::ForgetUpload(const std::string& project, const Platform& platform, const runs::Run& run,
                               std::span<const accounts::OldRun> going) {
    // The name of the upload isn't stored by itself, so the message is read anew from the data
    // that triggered the run.
    const ChatMessage message = platform.Read({}, json::To<json::Object>(json::Parse(run.Record().triggerData)));
    if (message.upload.empty() || run.IsTest()) return;
    // The upload's name stands somewhere inside the message as the platform delivered it, hence a
    // search for a part of the text.
    const std::string naming = "%" + message.upload + "%";
    // The values follow the order of the question marks in the query below: bot, pattern, then the
    // uids of the runs that are going.
    std::vector<storage::Bound> values{std::string_view(message.chat.bot.id), std::string_view(naming)};
    for (const accounts::OldRun& old : going) values.emplace_back(std::string_view(old.uid));
    // Runs deleted together don't count as users of the picture, or each would keep it for the
    // other. If A and B go while C has the same picture, C's row is found and the file stays; when
    // C goes too, nothing is found and the file is removed.
    const std::string others =
        "select 1 from telegram_msg where bot_id=? and msg like ? and execution_uid>'' and "
        "execution_uid not " +
        runs::In(going.size());
    const auto is_shared = [&](Connection& connection) { return connection.Run(others, values)->Next(); };
    if (!services_.databases.OfProject(project).Read(is_shared)) services_.uploads.Remove(project, message.upload);
}

// Everything happens on the one connection, so a failure can't leave a run half forgotten if the
// caller has a transaction open. The two message tables keep emptied rows, while the two below
// lose theirs altogether.
void OldMessages::ForgetRuns(Connection& connection, std::span<const storage::Bound> uids) {
    services_.log.Forget(connection, uids);
    ForgetOfficial(connection, uids);
    for (const char* table : {"inline_keyboard_app_inst", "wait_for_reply_app_inst"})
        connection.Change(std::string("delete from ") + table + " where execution_uid " + runs::In(uids.size()), uids);
}

void OldMessages::ForgetRest(const std::stop_token& stop) {
    // Nobody sees these rows, so they needn't wait until their project cleans up.
    const runs::ExpiredRuns all{.before = base::Now()};
    accounts::OnEach(services_.databases, [&](storage::Database& database) {
        messages_without_rows_.ForgetIn(
            database, all, [this](Connection& connection, auto uids) { services_.log.Forget(connection, uids); }, stop);
        official_without_rows_.ForgetIn(database, all, ForgetOfficial, stop);
        // Only emptied rows match, so a message whose run still exists stays however old it is.
        database.Write([](Connection& connection) {
            connection.Execute("delete from weixin_official_account_msg where execution_uid='' and create_at<?",
                               base::Now() - kKeepNumbers);
        });
    });
    // The flag is cleared as it is read, so the next call passes this by.
    if (std::exchange(has_left_people_, false)) services_.log.ForgetLeftPeople(stop);
    // The steady clock is used because a change of the system's time must neither hasten nor delay
    // the next cleaning.
    const auto begin = std::chrono::steady_clock::now();
    if (begin < next_cleaning_ || stop.stop_requested()) return;
    CleanFolders(stop);
    const auto end = std::chrono::steady_clock::now();
    // Counted from the end of the cleaning: after one of 3 seconds, the next begins 300 seconds
    // later at the earliest, so this takes about a hundredth of the time at most.
    next_cleaning_ = end + kRest * (end - begin);
}

// Maps the name of each folder that a stored conversation may use to the time of its oldest words.
// `CleanFolder` takes a name that is missing here as a sign that nothing of the chat is stored.
OldMessages::Conversations OldMessages::ReadConversations(storage::Database& database) const {
    Conversations left;
    // Several tables, or several chats, may lead to the same folder. The earliest time wins, so
    // that no file is removed that belongs to the older words.
    const auto note = [&](const fs::path& folder, base::Time time) {
        const auto [known, is_new] = left.emplace(folder.filename(), time);
        if (!is_new) known->second = std::min(known->second, time);
    };
    // Gathers the rows by bot, sender and chat first, so that the folders below are worked out
    // once for each chat and not for each message.
    std::map<std::tuple<std::string, std::string, std::string>, base::Time> chats;
    database.Read([&](Connection& connection) {
        for (const auto rows = connection.Run("select bot_type, user_id, min(create_at) from llm_chat_history "
                                              "group by user_id, bot_type",
                                              {});
             rows->Next();) {
            std::string place = rows->Text(0);
            // Tests carry a mark at the end of their place. Without it, they count for the folder
            // of the same name as other talks do.
            if (place.ends_with(ai::kTestMark)) place.resize(place.size() - ai::kTestMark.size());
            note(agents::ChatFolder(place, rows->Text(1)), rows->Time(2));
        }
        for (const auto rows = connection.Run(
                 "select bot_id, user_id, chat_id, create_at from telegram_msg where execution_uid>''", {});
             rows->Next();)
            if (const auto [chat, is_new] =
                    chats.try_emplace({rows->Text(0), rows->Text(1), rows->Text(2)}, rows->Time(3));
                !is_new)
                chat->second = std::min(chat->second, rows->Time(3));
        // Emptied rows have lost the sender's name and would all lead to one meaningless folder.
        for (const auto rows = connection.Run("select from_user_name, min(create_at) from weixin_official_account_msg "
                                              "where execution_uid>'' group by from_user_name",
                                              {});
             rows->Next();)
            note(agents::ChatFolder("weixin-official-account", rows->Text(0)), rows->Time(1));
    });
    // The rows don't tell the platform, nor whether the chat is a group.
    for (const auto& [chat, time] : chats)
        for (const auto& platform : services_.bots.Platforms())
            for (const bool is_group : {false, true}) {
                // So each possibility is noted: with three platforms, one chat gives six messages
                // to derive folders from. A name too many does little, as it either matches no
                // folder or keeps one longer.
                const auto& [bot, sender, id] = chat;
                const ChatMessage message{.chat = {.bot = {.id = bot}, .id = id, .isGroup = is_group},
                                          .sender = sender};
                for (const fs::path& folder : ChatFoldersOf(platform->key, message)) note(folder, time);
            }
    return left;
}

// Projects may share a database, so its conversations are read once and kept in `left` for the
// others. A project that fails is logged and passed over.
void OldMessages::CleanFolders(const std::stop_token& stop) {
    std::map<storage::Database*, Conversations> left;
    for (const runs::ExpiredRuns& expired : retention_.GetAllExpired()) try {
            const base::Folder space = spaces_.Inner(expired.project);
            const auto chats = space.List(agents::kChats);
            if (!chats) continue;
            storage::Database& database = services_.databases.OfProject(expired.project);
            if (!left.contains(&database)) left[&database] = ReadConversations(database);
            for (const base::Folder::Entry& chat : *chats) {
                if (stop.stop_requested()) return;
                // Links and folders with other names aren't chats of agents and stay untouched.
                if (chat.isFolder && !chat.isLink && agents::IsChatFolder(chat.name))
                    CleanFolder(expired, space, chat, left[&database]);
            }
        } catch (const base::Error& error) {
            base::log::Warning("old chats in the project {} stay: {} {}", expired.project, error.what(), error.Cause());
        }
}

// Either the whole folder goes, or only the files at its top that are older than the conversation
// still stored.
void OldMessages::CleanFolder(const runs::ExpiredRuns& expired, const base::Folder& space,
                              const base::Folder::Entry& chat, const Conversations& left) {
    const fs::path path = fs::path(agents::kChats) / chat.name;
    // The earlier of the two times counts: a project that keeps runs for an hour still spares what
    // changed within the last day, while one that keeps them for 30 days spares those 30.
    const base::Time before = std::min(expired.before, base::Now() - kAtWork);
    const auto since = left.find(chat.name);
    const auto run = agents::RunOfChatFolder(chat.name);
    // Reads `*run`, so it may be called only where the name of the folder has told a run, as the
    // condition below makes sure.
    const auto is_stored = [&](Connection& connection) {
        return runs::LocateRun(connection, expired.project, *run).has_value();
    };
    // Three things must hold: no words are stored, nothing has changed lately, and the run after
    // which the folder may be named has no row. The database is asked last, only if the rest
    // holds.
    if (since == left.end() && chat.changedAt < before &&
        !(run && services_.databases.OfProject(expired.project).Read(is_stored)))
        return RemoveFolder(expired.project, space, path);
    // The folder of a single run goes as a whole or not at all.
    if (run) return;
    // If the oldest words are from 12:00, files from before 11:50 may go, unless `before` is
    // earlier still and sets the limit. Without stored words, `before` alone decides.
    const base::Time oldest = since == left.end() ? before : std::min(before, since->second - kNew);
    for (const auto& file : space.List(path).value_or(std::vector<base::Folder::Entry>()))
        if (!file.isFolder && file.changedAt < oldest) space.Remove(path / file.name);
}

// The script runner has to forget the folders while they can still be listed, so the removal comes
// last.
void OldMessages::RemoveFolder(const std::string& project, const base::Folder& space, const fs::path& chat) {
    // Programs that ran there have homes elsewhere.
    const auto folders_in = [&](const fs::path& path) {
        // Leaves out links, so that the walk doesn't leave the chat. A path that can't be listed
        // gives no folders, so a chat without "work" is simply removed.
        std::vector<fs::path> folders;
        for (const auto& entry : space.List(path).value_or(std::vector<base::Folder::Entry>()))
            if (entry.isFolder && !entry.isLink) folders.push_back(path / entry.name);
        return folders;
    };
    const auto forget = [&](const fs::path& folder) {
        if (const auto whole = space.Find(folder)) services_.scripts.ForgetFolder(project, *whole);
    };
    // Agents that people have described work in the workflow's folder, others in that of their node.
    for (const fs::path& workflow : folders_in(chat / "work")) {
        // Both levels are forgotten, for example "work/12" and "work/12/3", since either may be
        // where an agent has worked.
        forget(workflow);
        for (const fs::path& node : folders_in(workflow)) forget(node);
    }
    space.RemoveAll(chat);
}

}  // namespace chat
