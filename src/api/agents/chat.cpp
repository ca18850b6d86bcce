/*
 * Answers two chat routes by streaming events to the browser. Each handler checks the question and
 * finds the model before it posts a job to the workers, so a refusal up to then is thrown to the
 * router, while a later failure can only be told as an event. The simple route sends the messages
 * it was given straight to the model. The agent route finds or creates a session, picks its agent,
 * runs it and passes each event on through one callback. That callback also gathers the start of
 * the answer, from which a second job names the session.
 */
#include "api/agents/chat.h"

#include "accounts/projects/projects.h"
#include "agents/cards/agent_cards.h"
#include "agents/goal/goal_agents.h"
#include "agents/hosts/web_chat.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/message_meta.h"
#include "agents/sessions/session_titles.h"
#include "agents/transcripts/failure_text.h"
#include "ai/bundle.h"
#include "ai/models/completions.h"
#include "ai/models/llm_settings.h"
#include "ai/models/window.h"
#include "api/agents/client_views.h"
#include "api/agents/event_stream.h"
#include "api/frame/authentication/cross_origin.h"
#include "api/frame/routes.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "base/workers.h"

namespace api {

// What a person says in a session, or to begin one.
struct AgentChatRequest {
    // Empty begins a new session. Otherwise it has to be a session of this user in this project.
    std::string sessionId;
    std::string message;
    std::vector<std::string> images;
    // Read only when sessionId is empty, since an existing session brings its own agent.
    std::string agentUid;     // of a new session
    std::int64_t fromId = 0;  // of an earlier message, whose place this one takes with all that came after it
    std::int64_t lastId = 0;  // then the last message that the page shows: newer ones aren't taken away unseen
    std::string timeZone;     // "Europe/Berlin", as the browser names it
};
// A member that is missing from this list stays invisible to code that goes through the struct by
// reflection.
BOOST_DESCRIBE_STRUCT(AgentChatRequest, (), (sessionId, message, images, agentUid, fromId, lastId, timeZone))

namespace {

constexpr std::size_t kMaxFirstTitle = 20;
constexpr std::size_t kMaxForTitle = 4000;  // of the answer, by which a session is named
constexpr double kSimpleTemperature = 0.3;

struct SimpleMessage {
    std::string role;
    std::string content;
};
BOOST_DESCRIBE_STRUCT(SimpleMessage, (), (role, content))

struct SimpleQuestion {
    std::string message;
    std::string systemPrompt;
    std::vector<SimpleMessage> history;
};
BOOST_DESCRIBE_STRUCT(SimpleQuestion, (), (message, systemPrompt, history))

ai::ResolvedLLM ModelOf(ai::LLMSettings& settings, const Caller& caller) {
    try {
        return settings.ResolveProjectLLM(caller.project);
    } catch (const base::Error& error) {
        // Whatever kept the model from being resolved, the person reads this one message, and the
        // text of the first error goes along as the cause.
        throw base::Failure(base::codes::kInvalidParams,
                            "LLM credential not found. Please go to '凭据管理' and add an LLM Api Key credential.",
                            base::OnPages("models.empty"), error.what());
    }
}

// A provisional title, which stands until the session is named from its answer. A question of
// images alone has no text to cut, so it gets a fixed phrase in the caller's language.
std::string FirstTitle(const Caller& caller, const std::string& message) {
    if (message.empty()) return caller.Text("agent_image_question");
    const std::string_view first = base::FirstCharacters(message, kMaxFirstTitle);
    // The sizes differ only if something was cut: 25 plain letters give the first 20 and "...",
    // while exactly 20 stay as they are.
    return std::string(first) + (first.size() < message.size() ? "..." : "");
}

// Tells the browser of a failure as an event, once its stream has begun.
void Tell(const EventStream& events, const base::Error& error) {
    // The cause goes to the log only, and the browser gets what() and the text made for people.
    base::log::Error("Agent run error: {} {}", error.what(), error.Cause());
    json::Object event{{"content", std::string("AI response failed: ") + error.what()}};
    event.emplace("text", agents::FailureText(error));
    events.Write("error", std::move(event));
}

}  // namespace

void AgentChatApi::Register(Routes& routes) {
    // Readers of a project may talk, too: their agents can do no more than they can.
    routes.Post("/agent/chat", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const AgentChatRequest& question, const http::Request& request,
                       const Reply& reply) { Chat(caller, question, ReachedAt(request, caller.secure), reply); });

    // Keeps no session: the caller sends the history along with each question.
    routes.Post("/agent/simple-chat", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const SimpleQuestion& question, const Reply& reply) {
                    if (base::Trim(question.message).empty()) base::ThrowInvalid("message is required");
                    const ai::ResolvedLLM llm = ModelOf(ai_.llmSettings, caller);
                    ai::Request request{.project = caller.project,
                                        .provider = llm.product,
                                        .model = llm.model,
                                        .apiKey = llm.apiKey,
                                        .temperature = kSimpleTemperature,
                                        .stop = agents_.ending.get_token()};
                    if (!question.systemPrompt.empty()) request.messages.push_back({"system", question.systemPrompt});
                    // Other roles are dropped, so the history can't bring in a system message
                    // beside the one above.
                    for (const SimpleMessage& each : question.history)
                        if (each.role == "user" || each.role == "assistant")
                            request.messages.push_back({each.role, each.content});
                    request.messages.push_back({"user", question.message});
                    // Has to follow the last push_back, so that the new question is counted along
                    // with the history.
                    ai::LeaveOutOldest(request.messages, ai::Window().Room());
                    agents_.workers.Post([this, request = std::move(request), events = EventStream(reply)]() mutable {
                        // Throwing is how a failed write ends Complete early, instead of letting
                        // the model go on for nobody.
                        request.onText = [&](std::string_view text) {
                            if (!events.Write("content", {{"content", text}}))
                                base::ThrowInternal("the browser has gone");
                        };
                        try {
                            if (ai_.completions.Complete(request).IsCutOff())
                                events.Write("stopped", {{"status", agents::MessageMeta::kCutOff}});
                        } catch (const base::Error& error) {
                            Tell(events, error);
                        }
                        // Sent after a failure or a cut-off answer, too, so that the page sees the
                        // end in every case.
                        events.Write("done");
                    });
                });
}

void AgentChatApi::Chat(const Caller& caller, const AgentChatRequest& question, std::string address,
                        const Reply& reply) {
    if (base::Trim(question.message).empty() && question.images.empty()) base::ThrowInvalid("message is required");
    const bool is_new = question.sessionId.empty();
    std::optional<agents::AgentSession> session;
    if (is_new) {
        // An agent that isn't found passes here, and the job falls back to the default one.
        if (const auto card = agents_.cards.GetAgentByUid(question.agentUid); card && !card->parentAgentUid.empty())
            throw base::Error(base::codes::kPermissionDenied, "an embedded sub-agent cannot start a conversation");
        session = agents_.sessions.CreateAgentSessionWithSource({.user = caller.user,
                                                                 .project = caller.project,
                                                                 .title = FirstTitle(caller, question.message),
                                                                 .isUnnamed = true,
                                                                 .agentUid = question.agentUid});
    } else {
        // Asking with user and project makes another person's session look the same as one that
        // doesn't exist.
        session = agents_.sessions.GetAgentSessionByUid(question.sessionId, caller.user, caller.project);
        if (!session) base::ThrowInvalid("session not found", base::OnPages("agent.session_gone"));
        // Looked at before the stream begins, though the messages are replaced only in the run,
        // through config.replaces.
        if (question.fromId > 0) agents_.messages.CheckUserMessage(session->uid, question.fromId, question.lastId);
    }
    const ai::ResolvedLLM llm = ModelOf(ai_.llmSettings, caller);
    const auto project = projects_.GetProjectByUuid(caller.project);
    // Gathers what the job needs of the caller, because that reference needn't last until a worker
    // gets to it.
    agents::Asker asker{.user = caller.user,
                        .project = caller.project,
                        .projectName = project ? project->name : caller.project,
                        .lang = caller.lang,
                        .address = std::move(address),
                        .timeZone = question.timeZone,
                        .mayWrite = caller.MayWrite(),
                        .sessionUid = session->uid,
                        .product = llm.product,
                        .model = llm.model,
                        .apiKey = llm.apiKey};

    // The text for a missing agent is looked up now for the same reason, and the session and the
    // question are captured as copies.
    agents_.workers.Post([this, is_new, asker = std::move(asker), session = *session, question,
                          no_agent = caller.Text("agent_load_failed"), events = EventStream(reply)] {
        // Comes first, so that the page knows the id of a new session even if the run fails.
        events.Write("session", {{"sessionId", session.uid}});
        std::string answer;
        // ShowEvent changes the payload in place and so must come before the write, and the answer
        // is read before the payload is moved away. The result of the write is ignored here, so a
        // closed page doesn't end the run.
        const auto tell = [&](std::string_view event, json::Object payload) {
            ShowEvent(event, payload);
            // The limit is tested before adding, so the last piece goes in whole: 3990 bytes and a
            // piece of 50 make 4040.
            if (event == "content" && answer.size() < kMaxForTitle) answer += payload["content"].as_string();
            events.Write(event, std::move(payload));
        };
        if (is_new) agents_.goalAgents.EnsureGoalAgents(asker.user, asker.project, asker.lang);
        std::optional<agents::AgentCard> card;
        try {
            // Empty if the session names no agent that this person has in the project, and then
            // the default one steps in.
            card = agents_.cards.FindOwn(session.agentUid, asker.user, asker.project);
            if (!card) {
                card = agents_.cards.EnsureDefaultAgent(asker.user, asker.project, asker.lang);
                // The page has said that the session's own agent is gone, and needn't do so again.
                if (!session.agentUid.empty()) agents_.sessions.UpdateAgentSessionAgent(session.uid, card->uid);
            }
        } catch (const base::Error& error) {
            base::log::Error("[agent] ensure default agent failed: {} {}", error.what(), error.Cause());
            events.Write("error", {{"content", no_agent}});
            return;
        }
        bool has_failed = false;
        try {
            agents::WebChatConfig config =
                BuildWebChatConfig(asker, question.images, *card, agents_.cards.CallableSubAgentUids(*card));
            // What people add to a scheduled task's conversation belongs to that task.
            config.origin.source = session.source;
            config.origin.sourceUid = session.sourceUid;
            config.replaces = question.fromId;
            config.lastSeen = question.lastId;
            // The callback refers to locals of this job, so it must not be kept beyond this call.
            agents_.chats.RunWebChat(question.message, tell, config);
        } catch (const base::Error& error) {
            has_failed = true;
            Tell(events, error);
        }
        // The page looks for the name soon.
        const bool is_naming = session.isUnnamed && !has_failed;
        // A failed run isn't named. Its session is still marked as unnamed, so a later message can
        // bring the name.
        events.Write("done", is_naming ? json::Object{{"isNaming", true}} : json::Object());
        try {
            // The answer has already been sent, so a failure here is worth no more than a warning.
            agents_.sessions.UpdateAgentSessionTime(session.uid);
        } catch (const base::Error& error) {
            base::log::Warning("[agent] can't note the use of the session {}: {}", session.uid, error.what());
        }
        if (!is_naming) return;
        // As a job of its own, since this one keeps the answer open, and the person waits for its end.
        agents_.workers.Post([this, asker, answer] {
            // ShownAnswer puts a short remark in place of workflow data, which would otherwise
            // crowd out the words that a title can be drawn from.
            agents_.titles.NameSession(asker, ShownAnswer(answer), agents_.ending.get_token());
        });
    });
}

}  // namespace api
