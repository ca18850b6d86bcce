/*
 * Answers the routes for conversations: sessions, their messages and pictures, and the folders
 * they lie in. A handler first turns the id it got into a row that belongs to the caller, then
 * works with that row's uid. Archiving and deleting also take the session's run lock and keep its
 * handle until the change is done, so that no run writes meanwhile. Reading messages has two
 * paths: without a run the answer is sent at once, with one the draft is fetched first and
 * readers_ builds the answer. Rows pass through ShowMessage before they leave.
 */
#include "api/agents/sessions.h"

#include <ctime>

#include "agents/cards/agent_cards.h"
#include "agents/places/work_places.h"
#include "agents/sessions/agent_messages.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/message_meta.h"
#include "agents/sessions/session_folders.h"
#include "agents/sessions/session_runs.h"
#include "agents/transcripts/images.h"
#include "api/agents/client_views.h"
#include "api/frame/routes.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace api {

namespace {

using agents::AgentSession;

// A longer title is cut to this on renaming, not refused; the same goes for the names of folders
// below.
constexpr std::size_t kMaxTitle = 100;
constexpr std::size_t kMaxFolderName = 50;

// Requests about one session derive from this and those about a folder from FolderId, so that a
// handler hands its request to Need as it is and the base picks the overload.
struct SessionId {
    std::string sessionId;
};
BOOST_DESCRIBE_STRUCT(SessionId, (), (sessionId))

struct SessionList {
    std::int64_t page = 1;
    std::int64_t pageSize = 20;
    std::string scope;
    // A number and not a bool: 1 means yes, and any other value counts as no. The same goes for
    // eachFolder and for the folder's sessions below.
    std::int64_t archived = 0;
    std::int64_t eachFolder = 0;
};
BOOST_DESCRIBE_STRUCT(SessionList, (), (page, pageSize, scope, archived, eachFolder))

struct NewSession {
    std::string title;
    std::string agentUid;
};
BOOST_DESCRIBE_STRUCT(NewSession, (), (title, agentUid))

struct SessionTitle : SessionId {
    std::string title;
};
BOOST_DESCRIBE_STRUCT(SessionTitle, (SessionId), (title))

struct SessionPlace : SessionId {
    std::string folderUid;
};
BOOST_DESCRIBE_STRUCT(SessionPlace, (SessionId), (folderUid))

struct SessionArchive : SessionId {
    bool archived = false;
};
BOOST_DESCRIBE_STRUCT(SessionArchive, (SessionId), (archived))

struct MessagePage : SessionId {
    // 0 asks for all rows. beforeId counts only together with a limit, and sinceId goes before
    // both.
    std::int64_t limit = 0;
    std::int64_t beforeId = 0;
    std::int64_t sinceId = 0;  // all rows from this one on, for who follows a run
};
BOOST_DESCRIBE_STRUCT(MessagePage, (SessionId), (limit, beforeId, sinceId))

struct MessagesFrom : SessionId {
    // Zero or less stands for the whole conversation.
    std::int64_t fromId = 0;
};
BOOST_DESCRIBE_STRUCT(MessagesFrom, (SessionId), (fromId))

struct ImagePath {
    std::string path;
    std::string copy;  // of an answer's picture, which stays while the file may change
};
BOOST_DESCRIBE_STRUCT(ImagePath, (), (path, copy))

struct FolderId {
    std::string folderUid;
};
BOOST_DESCRIBE_STRUCT(FolderId, (), (folderUid))

// Which of the folder's sessions: the same as in a list.
struct FolderSessions : FolderId {
    std::string scope;
    std::int64_t archived = 0;
};
BOOST_DESCRIBE_STRUCT(FolderSessions, (FolderId), (scope, archived))

struct FolderName : FolderId {
    std::string name;
};
BOOST_DESCRIBE_STRUCT(FolderName, (FolderId), (name))

// People reach all that is theirs, whatever project is open. A project's key opens no other project.
template <class T>
bool Owns(const Caller& caller, const std::optional<T>& thing) {
    // With a key for project A, a thing of the same user in project B is refused; without a key it
    // is reached. Nothing found is never owned, so callers may pass on a lookup's result
    // unchecked.
    return thing && thing->user == caller.user && (!caller.byApiKey || thing->project == caller.project);
}

AgentSession Need(agents::Bundle& agents, const Caller& caller, const SessionId& request) {
    // User and project are part of the lookup, and one refusal covers each lookup without a
    // result.
    auto session = agents.sessions.GetAgentSessionByUid(request.sessionId, caller.user, caller.project);
    if (!session) base::ThrowInvalid("session not found", base::OnPages("agent.session_gone"));
    return *std::move(session);
}

agents::AgentSessionFolder Need(agents::Bundle& agents, const Caller& caller, const FolderId& request) {
    auto folder = agents.folders.GetAgentSessionFolderByUid(request.folderUid, caller.user);
    // The lookup knows only the user, so Owns adds the limit for keys. A folder beyond that limit
    // is refused in the same words as a missing one. Without a key the folder may belong to
    // another project, which callers have to mind.
    if (!Owns(caller, folder)) base::ThrowInvalid("session folder not found", base::OnPages("error.not_exist"));
    return *std::move(folder);
}

// Keeps runs out while the session changes. Refuses, in the caller's language, while there is one.
state::LockHandle Hold(agents::Bundle& agents, const Caller& caller, const std::string& session,
                       std::string_view refusal) {
    // Does not wait for a run to end. The caller must store the handle for as long as the change
    // takes: a handle dropped at once would let a run in.
    auto held = agents.runs.TryLock(session);
    if (!held) throw caller.Refusal(base::codes::kInvalidParams, refusal);
    return held;
}

// By the server's local time: on 5 March at 14:07 it gives "New Chat 03-05 14:07".
std::string UsualTitle() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    ::localtime_r(&now, &local);
    // The text takes 20 characters and the closing zero, so it fits.
    char text[32];
    std::strftime(text, sizeof text, "New Chat %m-%d %H:%M", &local);
    return text;
}

std::string NameOf(const FolderName& request) {
    // Trimmed before it is cut, so that blanks in front do not use up the 50 characters.
    std::string name(base::FirstCharacters(base::Trim(request.name), kMaxFolderName));
    if (name.empty()) base::ThrowInvalid("name is required");
    return name;
}

Result MessagesOf(agents::AgentMessages& messages, const AgentSession& session, const MessagePage& request,
                  bool is_agent_gone, bool is_running, const std::optional<agents::Draft::Content>& draft) {
    agents::AgentMessages::Page page;
    // The first that is set decides: sinceId, then limit, then all rows. Only the page with a
    // limit finds out whether there are more.
    if (request.sinceId > 0) page.list = messages.GetAgentMessagesFrom(session.uid, request.sinceId);
    else if (request.limit > 0) page = messages.GetAgentMessagesPage(session.uid, request.beforeId, request.limit);
    else page.list = messages.GetAllAgentMessages(session.uid);
    // Its latest text comes beside the rows.
    if (draft && !page.list.empty() &&
        agents::MessageMeta::Read(page.list.back().metadata).status == agents::MessageMeta::kDraft)
        page.list.pop_back();
    // Taken after the draft's row is gone, so it is the newest finished row. With draft->after =
    // 40, a last row of 40 lets the draft go along, while 41 means that its text has become a row
    // since. An empty list gives 0.
    const std::int64_t last = page.list.empty() ? 0 : page.list.back().id;
    // Must follow the look for the draft's row above, since ShowMessage may rewrite the metadata
    // which that check reads.
    for (agents::AgentMessage& message : page.list) ShowMessage(message);
    json::Object answer{{"list", json::ToValue(page.list)}};
    if (request.limit > 0) answer.emplace("hasMore", page.hasMore);
    answer.emplace("isRunning", is_running);
    answer.emplace("agentUid", session.agentUid);
    // Present only when true; pages take its absence for no.
    if (is_agent_gone) answer.emplace("isAgentGone", true);
    // A newer row has it already.
    if (draft && last <= draft->after && !(draft->text.empty() && draft->thinking.empty()))
        answer.emplace("draft", json::ToValue(*draft));
    return Ok(answer);
}

}  // namespace

// Right::Read is enough for each route here, also for those that change something. What keeps
// people apart is the check of the owner within the handlers, so a new route needs one as well.
void AgentSessionApi::Register(Routes& routes) {
    routes.Get("/agent/sessions", Right::Read, [this](const Caller& caller, const SessionList& request) {
        const auto page = agents_.sessions.GetAgentSessions(caller.user, caller.project,
                                                            {.scope = std::string(base::Trim(request.scope)),
                                                             .archived = request.archived == 1,
                                                             .page = request.page,
                                                             .pageSize = request.pageSize,
                                                             .eachFolder = request.eachFolder == 1});
        return List(page.total, page.list);
    });

    routes.Post(
        "/agent/sessions", {Right::Read, Body::JsonWithCause}, [this](const Caller& caller, const NewSession& request) {
            const auto card = agents_.cards.GetAgentByUid(request.agentUid);
            // Only a card that is found and has a parent is refused; an empty or unknown agentUid
            // gets past this check.
            if (card && !card->parentAgentUid.empty())
                throw base::Error(base::codes::kPermissionDenied, "an embedded sub-agent cannot start a conversation");
            return Ok(agents_.sessions.CreateAgentSessionWithSource(
                {.user = caller.user,
                 .project = caller.project,
                 .title = request.title.empty() ? UsualTitle() : request.title,
                 .agentUid = request.agentUid}));
        });

    routes.Put("/agent/sessions/:sessionId", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const SessionTitle& request) {
                   const std::string title(base::FirstCharacters(request.title, kMaxTitle));
                   // Trimmed for this check alone: the title is stored with its blanks. As it was
                   // cut before, one that starts with 100 blanks is refused, too.
                   if (base::Trim(title).empty()) base::ThrowInvalid("title is required");
                   const AgentSession session = Need(agents_, caller, request);
                   agents_.sessions.UpdateAgentSessionTitle(session.uid, title);
                   // Sends back the title as stored, which may be shorter than the one that came
                   // in.
                   return Ok(json::Object{{"uid", session.uid}, {"title", title}});
               });

    routes.Put("/agent/sessions/:sessionId/folder", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const SessionPlace& request) {
                   const AgentSession session = Need(agents_, caller, request);
                   const std::string folder(base::Trim(request.folderUid));
                   // An empty folder takes the session out of its folder. Need also accepts the
                   // user's folders of other projects, so the project is compared here, and
                   // refused in the same words.
                   if (!folder.empty() && Need(agents_, caller, FolderId{folder}).project != caller.project)
                       base::ThrowInvalid("session folder not found", base::OnPages("error.not_exist"));
                   agents_.sessions.UpdateAgentSessionFolder(session.uid, folder);
                   return Ok(json::Object{{"uid", session.uid}, {"folderUid", folder}});
               });

    routes.Put("/agent/sessions/:sessionId/archive", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const SessionArchive& request) {
                   const AgentSession session = Need(agents_, caller, request);
                   // Asking for the state that it already has changes nothing, and is therefore
                   // not refused during a run either.
                   if (session.archived != request.archived) {
                       // Declared out here so that the lock outlives the inner `if` and still
                       // holds during the write. Bringing a session back needs none.
                       state::LockHandle held;
                       if (request.archived) held = Hold(agents_, caller, session.uid, "agent_session_running_archive");
                       agents_.sessions.SetAgentSessionArchived(session.uid, request.archived);
                   }
                   return Ok(json::Object{{"uid", session.uid}, {"archived", request.archived}});
               });

    routes.Delete("/agent/sessions/:sessionId", Right::Read, [this](const Caller& caller, const SessionId& request) {
        // Looks in all projects and lets Owns decide, so people can delete a session while another
        // project is open. A missing or foreign one is answered with Ok as well, which makes a
        // repeated delete harmless.
        const auto session = agents_.sessions.GetAgentSession(request.sessionId);
        if (Owns(caller, session)) {
            const auto held = Hold(agents_, caller, session->uid, "agent_session_running_delete");
            agents_.sessions.DeleteAgentSession(session->uid);
        }
        return Ok();
    });

    routes.Post("/agent/sessions/:sessionId/stop", {Right::Read, Body::FormOrJson},
                [this](const Caller& caller, const SessionId& request) {
                    // Takes no lock: a session with a run would refuse it, and that is the very
                    // one to stop.
                    agents_.runs.RequestSessionStop(Need(agents_, caller, request).uid);
                    return Ok(json::Object{{"success", true}});
                });

    RegisterMessages(routes);
    RegisterFolders(routes);
}

void AgentSessionApi::RegisterMessages(Routes& routes) {
    routes.Get("/agent/sessions/:sessionId/messages", Right::Read,
               [this](const Caller& caller, const MessagePage& request, const Reply& reply) {
                   const AgentSession session = Need(agents_, caller, request);
                   // A session that names no agent has none to lose, so it does not count as gone.
                   const bool is_agent_gone = !session.agentUid.empty() &&
                                              !agents_.cards.FindOwn(session.agentUid, caller.user, caller.project);
                   // Asked first, so that a run which ends meanwhile has all its rows in the list.
                   if (!agents_.runs.IsSessionRunning(session.uid))
                       return reply.Send(MessagesOf(agents_.messages, session, request, is_agent_gone, false, {}));
                   // The callbacks may run when this handler has long returned. They therefore
                   // hold copies of session, request and reply, and nothing by reference.
                   agents_.runs.ReadDraft(session.uid, [=, this](const std::optional<agents::Draft::Content>& draft) {
                       // The rows are read in a job of readers_, so the callback that brings the
                       // draft does not wait for them.
                       readers_.Post([=, this] {
                           try {
                               reply.Send(MessagesOf(agents_.messages, session, request, is_agent_gone, true, draft));
                           } catch (...) {
                               // No handler is left to turn an exception into an answer here.
                               // Without this the browser would wait in vain.
                               reply.Fail(std::current_exception());
                           }
                       });
                   });
               });

    routes.Delete(
        "/agent/sessions/:sessionId/messages", Right::Read, [this](const Caller& caller, const MessagesFrom& request) {
            const std::string uid = Need(agents_, caller, request).uid;
            // Held over both the check and the deletion, so that no run adds rows in between.
            const auto held = Hold(agents_, caller, uid, "agent_session_running");
            if (request.fromId <= 0) return Ok(json::Object{{"deleted", agents_.messages.ClearAgentMessages(uid)}});
            // Can refuse only by throwing, as it returns nothing that is used. It therefore has to
            // come before the deletion.
            agents_.messages.CheckUserMessage(uid, request.fromId);
            return Ok(json::Object{{"deleted", agents_.messages.DeleteAgentMessagesFrom(uid, request.fromId)}});
        });

    routes.Post("/agent/image", Right::Read, [this](const Caller& caller, const ImagePath& request) {
        // Needed even when a copy is asked for, because the name in the answer comes from the
        // path.
        if (base::Trim(request.path).empty())
            throw caller.Refusal(base::codes::kInvalidParams, "invalid_request_param");
        const auto kept = request.copy.empty() ? std::nullopt : agents_.messages.GetPicture(request.copy);
        // A copy is shown only if its session can be reached by the caller. If not, or if there is
        // no such copy, the file itself is tried below.
        if (kept && agents_.sessions.GetAgentSessionByUid(kept->sessionId, caller.user, caller.project))
            return Ok(
                json::Object{{"src", kept->src}, {"name", std::filesystem::path(request.path).filename().string()}});
        // The roots are the project's space and the work folders of the agents that the caller has
        // here. A card whose folder is not found adds none.
        agents::ImageRoots roots{.project = agents_.places.ProjectSpaceDir(caller.project)};
        for (const agents::AgentCard& card : agents_.cards.GetAgentList(caller.user, caller.project))
            if (auto folder = agents_.places.FindWorkDir(caller.user, caller.project, card.workDir))
                roots.more.push_back(*std::move(folder));
        try {
            const agents::ImageData image = agents::ReadImage(roots, request.path);
            return Ok(json::Object{{"src", image.src}, {"name", image.name}});
        } catch (const base::Error& error) {
            // Whatever went wrong, the message is the same; the actual reason is passed on as the
            // cause.
            throw base::Error(base::codes::kInvalidParams, "image not found", error.what());
        }
    });
}

void AgentSessionApi::RegisterFolders(Routes& routes) {
    routes.Get("/agent/session-folders", Right::Read, [this](const Caller& caller) {
        const auto folders = agents_.folders.GetAgentSessionFolders(caller.user, caller.project);
        // The list is complete, without pages, so its length is the total.
        return List(std::ssize(folders), folders);
    });

    routes.Post("/agent/session-folders", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const FolderName& request) {
                    return Ok(agents_.folders.CreateAgentSessionFolderWithSource(
                        {.user = caller.user, .project = caller.project, .name = NameOf(request)}));
                });

    routes.Put("/agent/session-folders/:folderUid", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const FolderName& request) {
                   // The name is checked before the folder is looked up, so a blank one is refused
                   // first.
                   const std::string name = NameOf(request);
                   const std::string uid = Need(agents_, caller, request).uid;
                   agents_.folders.UpdateAgentSessionFolderName(uid, name);
                   return Ok(json::Object{{"uid", uid}, {"name", name}});
               });

    routes.Delete("/agent/session-folders/:folderUid", Right::Read,
                  [this](const Caller& caller, const FolderId& request) {
                      agents_.folders.DeleteAgentSessionFolder(Need(agents_, caller, request).uid);
                      return Ok();
                  });

    routes.Delete(
        "/agent/session-folders/:folderUid/sessions", Right::Read,
        [this](const Caller& caller, const FolderSessions& request) {
            const agents::AgentSessionFolder folder = Need(agents_, caller, request);
            // Uses the folder's project, not the caller's: people may empty a folder while another
            // project is open.
            const auto sessions = agents_.sessions.GetAgentSessions(
                caller.user, folder.project,
                {.scope = request.scope, .archived = request.archived == 1, .folder = folder.uid, .pageSize = 0});
            std::int64_t deleted = 0;
            json::Array skipped;
            for (const AgentSession& session : sessions.list) {
                // Not Hold, which would throw: a session with a run is skipped and the rest still
                // go. Each handle ends with its turn of the loop, so only one session is locked at
                // a time.
                if (const auto held = agents_.runs.TryLock(session.uid)) {
                    agents_.sessions.DeleteAgentSession(session.uid);
                    ++deleted;
                } else {
                    skipped.emplace_back(session.uid);
                }
            }
            // With three sessions, one of them running, deleted is 2, skipped is 1 and skippedUids
            // holds that one uid. If none was skipped, skippedUids is null and not an empty list.
            return Ok(json::Object{{"folderUid", folder.uid},
                                   {"deleted", deleted},
                                   {"skipped", skipped.size()},
                                   {"skippedUids", skipped.empty() ? json::Value() : json::Value(skipped)}});
        });
}

}  // namespace api
