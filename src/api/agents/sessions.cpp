#include "api/agents/sessions.h"

#include <ctime>

#include "agents/cards/agent_cards.h"
#include "agents/hosts/images.h"
#include "agents/hosts/work_places.h"
#include "agents/sessions/agent_messages.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/session_folders.h"
#include "agents/sessions/session_runs.h"
#include "api/agents/client_views.h"
#include "api/frame/routes.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace api {

namespace {

using agents::AgentSession;

constexpr std::size_t kMaxTitle = 100;
constexpr std::size_t kMaxFolderName = 50;

struct SessionId {
    std::string sessionId;
};
BOOST_DESCRIBE_STRUCT(SessionId, (), (sessionId))

struct SessionList {
    std::int64_t page = 1;
    std::int64_t pageSize = 20;
    std::string scope;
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
    std::int64_t limit = 0;
    std::int64_t beforeId = 0;
};
BOOST_DESCRIBE_STRUCT(MessagePage, (SessionId), (limit, beforeId))

struct MessagesFrom : SessionId {
    std::int64_t fromId = 0;
};
BOOST_DESCRIBE_STRUCT(MessagesFrom, (SessionId), (fromId))

struct ImagePath {
    std::string path;
};
BOOST_DESCRIBE_STRUCT(ImagePath, (), (path))

struct FolderId {
    std::string folderUid;
};
BOOST_DESCRIBE_STRUCT(FolderId, (), (folderUid))

struct FolderName : FolderId {
    std::string name;
};
BOOST_DESCRIBE_STRUCT(FolderName, (FolderId), (name))

// People reach all that is theirs, whatever project is open. A project's key opens no other project.
template <class T>
bool Owns(const Caller& caller, const std::optional<T>& thing) {
    return thing && thing->user == caller.user && (!caller.byApiKey || thing->project == caller.project);
}

AgentSession Need(agents::Bundle& agents, const Caller& caller, const SessionId& request) {
    auto session = agents.sessions.GetAgentSessionByUid(request.sessionId, caller.user, caller.project);
    if (!session) base::ThrowInvalid("session not found");
    return *std::move(session);
}

agents::AgentSessionFolder Need(agents::Bundle& agents, const Caller& caller, const FolderId& request) {
    auto folder = agents.folders.GetAgentSessionFolderByUid(request.folderUid, caller.user);
    if (!Owns(caller, folder)) base::ThrowInvalid("session folder not found");
    return *std::move(folder);
}

// Keeps runs out while the session changes. Refuses, in the caller's language, while there is one.
state::LockHandle Hold(agents::Bundle& agents, const Caller& caller, const std::string& session,
                       std::string_view refusal) {
    auto held = agents.runs.TryLock(session);
    if (!held) throw caller.Refusal(base::codes::kInvalidParams, refusal);
    return held;
}

std::string UsualTitle() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    ::localtime_r(&now, &local);
    char text[32];
    std::strftime(text, sizeof text, "New Chat %m-%d %H:%M", &local);
    return text;
}

std::string NameOf(const FolderName& request) {
    std::string name(base::FirstCharacters(base::Trim(request.name), kMaxFolderName));
    if (name.empty()) base::ThrowInvalid("name is required");
    return name;
}

}  // namespace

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
                   if (base::Trim(title).empty()) base::ThrowInvalid("title is required");
                   const AgentSession session = Need(agents_, caller, request);
                   agents_.sessions.UpdateAgentSessionTitle(session.uid, title);
                   return Ok(json::Object{{"uid", session.uid}, {"title", title}});
               });

    routes.Put("/agent/sessions/:sessionId/folder", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const SessionPlace& request) {
                   const AgentSession session = Need(agents_, caller, request);
                   const std::string folder(base::Trim(request.folderUid));
                   if (!folder.empty() && Need(agents_, caller, FolderId{folder}).project != caller.project)
                       base::ThrowInvalid("session folder not found");
                   agents_.sessions.UpdateAgentSessionFolder(session.uid, folder);
                   return Ok(json::Object{{"uid", session.uid}, {"folderUid", folder}});
               });

    routes.Put("/agent/sessions/:sessionId/archive", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const SessionArchive& request) {
                   const AgentSession session = Need(agents_, caller, request);
                   if (session.archived != request.archived) {
                       state::LockHandle held;
                       if (request.archived) held = Hold(agents_, caller, session.uid, "agent_session_running_archive");
                       agents_.sessions.SetAgentSessionArchived(session.uid, request.archived);
                   }
                   return Ok(json::Object{{"uid", session.uid}, {"archived", request.archived}});
               });

    routes.Delete("/agent/sessions/:sessionId", Right::Read, [this](const Caller& caller, const SessionId& request) {
        const auto session = agents_.sessions.GetAgentSession(request.sessionId);
        if (Owns(caller, session)) {
            const auto held = Hold(agents_, caller, session->uid, "agent_session_running_delete");
            agents_.sessions.DeleteAgentSession(session->uid);
        }
        return Ok();
    });

    routes.Post("/agent/sessions/:sessionId/stop", {Right::Read, Body::FormOrJson},
                [this](const Caller& caller, const SessionId& request) {
                    agents_.runs.RequestSessionStop(Need(agents_, caller, request).uid);
                    return Ok(json::Object{{"success", true}});
                });

    RegisterMessages(routes);
    RegisterFolders(routes);
}

void AgentSessionApi::RegisterMessages(Routes& routes) {
    routes.Get("/agent/sessions/:sessionId/messages", Right::Read,
               [this](const Caller& caller, const MessagePage& request) {
                   const std::string uid = Need(agents_, caller, request).uid;
                   // Asked first, so that a run which ends meanwhile has all its rows in the list.
                   const bool is_running = agents_.runs.IsSessionRunning(uid);
                   agents::AgentMessages::Page page;
                   if (request.limit > 0)
                       page = agents_.messages.GetAgentMessagesPage(uid, request.beforeId, request.limit);
                   else page.list = agents_.messages.GetAllAgentMessages(uid);
                   for (agents::AgentMessage& message : page.list) ShowMessage(message);
                   json::Object answer{{"list", json::ToValue(page.list)}};
                   if (request.limit > 0) answer.emplace("hasMore", page.hasMore);
                   answer.emplace("isRunning", is_running);
                   return Ok(answer);
               });

    routes.Delete(
        "/agent/sessions/:sessionId/messages", Right::Read, [this](const Caller& caller, const MessagesFrom& request) {
            const std::string uid = Need(agents_, caller, request).uid;
            const auto held = Hold(agents_, caller, uid, "agent_session_running");
            if (request.fromId <= 0) return Ok(json::Object{{"deleted", agents_.messages.ClearAgentMessages(uid)}});
            agents_.messages.CheckUserMessage(uid, request.fromId);
            return Ok(json::Object{{"deleted", agents_.messages.DeleteAgentMessagesFrom(uid, request.fromId)}});
        });

    routes.Post("/agent/image", Right::Read, [this](const Caller& caller, const ImagePath& request) {
        if (base::Trim(request.path).empty())
            throw caller.Refusal(base::codes::kInvalidParams, "invalid_request_param");
        agents::ImageRoots roots{.project = agents_.places.ProjectSpaceDir(caller.project)};
        for (const agents::AgentCard& card : agents_.cards.GetAgentList(caller.user, caller.project))
            if (auto folder = agents_.places.FindWorkDir(caller.user, caller.project, card.workDir))
                roots.more.push_back(*std::move(folder));
        try {
            const agents::ImageData image = agents::ReadImage(roots, request.path);
            return Ok(json::Object{{"src", image.src}, {"name", image.name}});
        } catch (const base::Error& error) {
            throw base::Error(base::codes::kInvalidParams, "image not found", error.what());
        }
    });
}

void AgentSessionApi::RegisterFolders(Routes& routes) {
    routes.Get("/agent/session-folders", Right::Read, [this](const Caller& caller) {
        const auto folders = agents_.folders.GetAgentSessionFolders(caller.user, caller.project);
        return List(std::ssize(folders), folders);
    });

    routes.Post("/agent/session-folders", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const FolderName& request) {
                    return Ok(agents_.folders.CreateAgentSessionFolderWithSource(
                        {.user = caller.user, .project = caller.project, .name = NameOf(request)}));
                });

    routes.Put("/agent/session-folders/:folderUid", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const FolderName& request) {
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

    routes.Delete("/agent/session-folders/:folderUid/sessions", Right::Read,
                  [this](const Caller& caller, const FolderId& request) {
                      const std::string uid = Need(agents_, caller, request).uid;
                      std::int64_t deleted = 0;
                      json::Array skipped;
                      for (const std::string& session : agents_.folders.SessionsIn(uid)) {
                          if (const auto held = agents_.runs.TryLock(session)) {
                              agents_.sessions.DeleteAgentSession(session);
                              ++deleted;
                          } else {
                              skipped.emplace_back(session);
                          }
                      }
                      return Ok(json::Object{{"folderUid", uid},
                                             {"deleted", deleted},
                                             {"skipped", skipped.size()},
                                             {"skippedUids", skipped.empty() ? json::Value() : json::Value(skipped)}});
                  });
}

}  // namespace api
