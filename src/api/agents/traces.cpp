/*
 * Answers requests about agent traces: lists, sessions, figures, single traces with their spans
 * and payloads, export to a file and deletion. Traces are looked up within the caller's project,
 * so the uid of another project's trace reads as not found. Where the caller may not read a
 * trace's content, Items still shows its row but blanks the prompt and the error, while the routes
 * for spans and payloads refuse. OrFail puts a plain message in place of errors from the work it
 * runs.
 */
#include "api/agents/traces.h"

#include "accounts/users.h"
#include "agents/cards/agent_cards.h"
#include "agents/places/work_places.h"
#include "agents/traces/trace_export.h"
#include "agents/traces/trace_figures.h"
#include "agents/tracing/payload.h"
#include "api/frame/routes.h"
#include "base/text/values.h"

namespace api {
namespace {

using agents::AgentTrace;
using agents::AgentTraceSpan;

// The filter's own fields sit beside two texts: from and to keep the bounds as they were sent
// until FilterOf turns them into times.
struct TraceList : agents::AgentTraceFilter {
    std::string from;
    std::string to;

    static constexpr json::KeyName kJsonNames[] = {{"from", "startFrom"}, {"to", "startTo"}};
    // Conversations are searched by whole messages, too.
    static constexpr TextMember kTexts[] = {{"keyword", TextKind::Any}};
};
BOOST_DESCRIBE_STRUCT(TraceList, (agents::AgentTraceFilter), (from, to))

struct TraceId {
    std::string traceUid;
};
BOOST_DESCRIBE_STRUCT(TraceId, (), (traceUid))

struct SpanId {
    std::string spanUid;
};
BOOST_DESCRIBE_STRUCT(SpanId, (), (spanUid))

struct OfSession {
    std::string sessionId;
};
BOOST_DESCRIBE_STRUCT(OfSession, (), (sessionId))

struct OfRun {
    std::string executionUid;
    std::string nodeKey;
};
BOOST_DESCRIBE_STRUCT(OfRun, (), (executionUid, nodeKey))

struct Payload {
    std::string spanUid;
    std::int64_t turn = 0;
    std::string request;
    std::string response;
    std::string encoding;
    bool truncated = false;
    std::int64_t requestBytes = 0;
    std::int64_t responseBytes = 0;
    std::int64_t ttftMs = 0;
    std::int64_t durationMs = 0;
    std::int64_t promptTokens = 0;
    std::int64_t completionTokens = 0;
    std::int64_t cachedTokens = 0;
    std::string finishReason;
};
BOOST_DESCRIBE_STRUCT(Payload, (),
                      (spanUid, turn, request, response, encoding, truncated, requestBytes, responseBytes, ttftMs,
                       durationMs, promptTokens, completionTokens, cachedTokens, finishReason))

// By the server's clock, with or without the time of day, or with a zone of its own. What can't be read sets no bound.
base::Time TraceTime(std::string_view given) {
    const std::string text(base::Trim(given));
    // A default base::Time means that the text wasn't understood, so the next reading is tried.
    if (const base::Time time = base::TimeFromText(text); time != base::Time()) return time;
    // A bare date gets the start of its day: 2024-05-01 is read again as 2024-05-01 00:00:00.
    if (const base::Time midnight = base::TimeFromText(text + " 00:00:00"); midnight != base::Time()) return midnight;
    return base::TimeFromRfc3339(text);
}

// The only user whose words the caller may read; "" for all of the project.
std::string WordsOf(const Caller& caller) { return caller.MayWrite() ? "" : caller.user; }

agents::AgentTraceFilter FilterOf(const Caller& caller, const TraceList& request) {
    // Copies only the filter part of the request. The assignments have to follow this copy: they
    // replace whatever project, promptsOf and bounds came with it by values from the caller and
    // from TraceTime.
    agents::AgentTraceFilter filter = request;
    filter.project = caller.project;
    filter.promptsOf = WordsOf(caller);
    filter.startFrom = TraceTime(request.from);
    filter.startTo = TraceTime(request.to);
    return filter;
}

// People learn what has failed; why is for the log.
template <class Work>
auto OrFail(std::string_view message, const Work& work) {
    // Only base::Error is caught; other exceptions pass through. The error's own code is lost, as
    // the new one is kInvalidParams, so Need and CheckContent must be called outside the work:
    // otherwise "not found" and "permission denied" would look like bad parameters.
    try {
        // This also serves work that returns nothing, such as the deletion of a trace.
        return work();
    } catch (const base::Error& error) {
        // The old message and its cause travel together as the new error's cause.
        throw base::Error(base::codes::kInvalidParams, std::string(message),
                          std::string(error.what()) + " " + error.Cause());
    }
}

// An agent calls another one by a tool that is named after its uid.
void NameAgents(agents::AgentCards& cards, std::vector<agents::AgentTraceToolRank>& tools) {
    // For the key "agent_ab12" the card with the uid "ab12" is looked up and its name is shown.
    // Keys without the prefix, and uids that have no card, keep the name they had.
    constexpr std::string_view kAgent = "agent_";
    for (agents::AgentTraceToolRank& tool : tools)
        if (tool.toolKey.starts_with(kAgent))
            if (const auto card = cards.GetAgentByUid(tool.toolKey.substr(kAgent.size()))) tool.name = card->name;
}

// A trace that doesn't exist and one of another project get the same answer, so callers can't tell
// them apart.
AgentTrace Need(agents::AgentTraces& traces, const Caller& caller, const std::string& uid) {
    auto trace = traces.GetAgentTraceByUid(uid, caller.project);
    if (!trace) throw base::Error(base::codes::kNotExist, "trace not found");
    return *std::move(trace);
}

// What an agent has read may hold secrets, which a member who may only read doesn't get. Agents in workflows see them
// whoever has drawn the workflow, perhaps before losing the right to write.
bool MayReadContent(const Caller& caller, const AgentTrace& trace) {
    return caller.MayWrite() || (trace.user == caller.user && trace.source != "workflow");
}

// For routes that hand out whole content, where blanking a field or two as Items does wouldn't be
// enough.
void CheckContent(const Caller& caller, const AgentTrace& trace) {
    if (!MayReadContent(caller, trace)) throw base::Error(base::codes::kPermissionDenied, "permission_denied");
}

// Turns traces into rows for a page, one for each trace and in the same order. The list is taken
// by value because prompts are filled in and blanked in place.
json::Array Items(agents::AgentTraces& traces, const Caller& caller, std::vector<AgentTrace> list) {
    // Must come before the blanking below; the other way round, a derived prompt could get back
    // into a row that was just cleared.
    traces.FillDerivedTracePrompts(list);
    for (AgentTrace& trace : list)
        if (!MayReadContent(caller, trace)) trace.prompt = trace.error = "";
    // Traces without a session are left out of the lookup. An id appears as often as the list has
    // traces of that session.
    std::vector<std::string> sessions;
    for (const AgentTrace& trace : list)
        if (!trace.sessionId.empty()) sessions.push_back(trace.sessionId);
    // Titles are asked for with the same limit as prompts: those who may write get them for the
    // whole project, others only for their own user.
    const auto titles = traces.GetAgentSessionTitles(sessions, WordsOf(caller));
    json::Array items;
    for (const AgentTrace& trace : list) {
        json::Object item = agents::TraceView(trace);
        const auto title = titles.find(trace.sessionId);
        // The key is there even when no title was found, with an empty text.
        item.emplace("sessionTitle", title == titles.end() ? "" : title->second);
        items.push_back(std::move(item));
    }
    return items;
}

// Page and size are those of the request, not figures taken from the list.
Result PageOf(const TraceList& request, std::int64_t total, json::Value list) {
    return Ok(
        json::Object{{"list", std::move(list)}, {"total", total}, {"page", request.page}, {"size", request.size}});
}

}  // namespace

void AgentTraceApi::Register(Routes& routes) {
    // This registers fixed paths such as /agent_trace/list before /agent_trace/:traceUid, whose
    // pattern fits them as well. Keep the order unless the router is known to prefer fixed paths.
    RegisterLists(routes);

    routes.Get("/agent_trace/:traceUid", Right::Read, [this](const Caller& caller, const TraceId& request) {
        // Sending a single trace through Items gives it the same blanking and session title as in
        // lists. The result has a front because Items returns one row per trace, and Need has
        // thrown if there is none.
        return Ok(Items(agents_.traces, caller, {Need(agents_.traces, caller, request.traceUid)}).front());
    });

    routes.Get("/agent_trace/:traceUid/spans", Right::Read, [this](const Caller& caller, const TraceId& request) {
        const AgentTrace trace = Need(agents_.traces, caller, request.traceUid);
        // Stands before the spans are read, and outside OrFail so that the refusal keeps its code.
        CheckContent(caller, trace);
        json::Array spans;
        // Used as a set: a span's uid is a key, with the value true, if the span has a stored
        // model call. A page can tell from it which spans to ask a payload for.
        json::Object with_payload;
        OrFail("list spans failed", [&] {
            for (const AgentTraceSpan& span : agents_.traces.ListAgentTraceSpans(trace.uid))
                spans.push_back(agents::TraceView(span));
            for (const std::string& uid : agents_.traces.ListAgentTraceLLMSpanUids(trace.uid))
                with_payload.emplace(uid, true);
        });
        // The trace goes out as stored, without the derived prompt and the session title that
        // Items adds. Nothing needs blanking here, since CheckContent has passed.
        return Ok(json::Object{{"trace", agents::TraceView(trace)},
                               {"list", std::move(spans)},
                               {"hasPayloadMap", std::move(with_payload)}});
    });

    routes.Get("/agent_trace/span/:spanUid/payload", Right::Read, [this](const Caller& caller, const SpanId& request) {
        // The call is found by the span's uid alone, without a project. Only loading its trace
        // ties it to the caller's project, so nothing of the call may be used before that. A
        // missing call and a foreign trace end in the same error.
        const auto call = agents_.traces.GetAgentTraceLLMCallBySpan(request.spanUid);
        const auto trace = call ? agents_.traces.GetAgentTraceByUid(call->traceUid, caller.project) : std::nullopt;
        if (!trace) throw base::Error(base::codes::kNotExist, "trace payload not found");
        CheckContent(caller, *trace);
        // Both texts were stored in the call's one encoding. The message says which of the two
        // couldn't be decoded.
        const auto decode = [&](const std::string& text, std::string_view failure) {
            return OrFail(failure, [&] { return agents::DecodeTracePayload(text, call->encoding); });
        };
        return Ok(Payload{.spanUid = call->spanUid,
                          .turn = call->turn,
                          .request = decode(call->requestJson, "decode request failed"),
                          .response = decode(call->responseJson, "decode response failed"),
                          .encoding = call->encoding,
                          .truncated = call->truncated,
                          .requestBytes = call->requestBytes,
                          .responseBytes = call->responseBytes,
                          .ttftMs = call->ttftMs,
                          .durationMs = call->durationMs,
                          .promptTokens = call->promptTokens,
                          .completionTokens = call->completionTokens,
                          .cachedTokens = call->cachedTokens,
                          .finishReason = call->finishReason});
    });

    // Takes the raw request and parses the body itself, so that a broken body is reported as
    // "invalid export request". There is no CheckContent: the route asks for the right to write,
    // and MayReadContent lets those who may write read any trace.
    routes.Post("/agent_trace/export", Right::Write, [this](const Caller& caller, const http::Request& request) {
        TraceId wanted;
        OrFail("invalid export request", [&] { json::Read(json::Parse(request.body), wanted); });
        const std::string uid(base::Trim(wanted.traceUid));
        if (uid.empty()) base::ThrowInvalid("traceUid is required");
        const AgentTrace trace = Need(agents_.traces, caller, uid);
        // The spans are read once and serve twice below: to collect the payloads and to write the
        // file.
        const auto spans =
            OrFail("load trace spans failed", [&] { return agents_.traces.ListAgentTraceSpans(trace.uid); });
        return Ok(OrFail("export trace failed", [&] {
            return agents::ExportTraceFile(agents_.places.ProjectSpaceDir(caller.project), spans,
                                           agents::CollectTracePayloads(agents_.traces, spans), trace);
        }));
    });

    // The right to read is enough to get here, because the handler decides by itself: the trace's
    // own user or an administrator may delete it. Being allowed to write in the project doesn't
    // suffice.
    routes.Delete("/agent_trace/:traceUid", Right::Read, [this](const Caller& caller, const TraceId& request) {
        const AgentTrace trace = Need(agents_.traces, caller, request.traceUid);
        if (trace.user != caller.user && !users_.IsAdministrator(caller.user))
            throw base::Error(base::codes::kPermissionDenied, "permission_denied");
        OrFail("delete trace failed", [&] { agents_.traces.DeleteAgentTraceCascade(trace.uid); });
        return Ok(json::Object{{"uid", trace.uid}});
    });
}

// These handlers run their lookups inside OrFail, so a failure in any step, from the query to the
// session titles, gives the route's one message.
void AgentTraceApi::RegisterLists(Routes& routes) {
    routes.Get("/agent_trace/list", Right::Read, [this](const Caller& caller, const TraceList& request) {
        return OrFail("list traces failed", [&] {
            auto page = agents_.traces.ListAgentTraces(FilterOf(caller, request));
            return PageOf(request, page.total, Items(agents_.traces, caller, std::move(page.list)));
        });
    });

    routes.Get("/agent_trace/sessions", Right::Read, [this](const Caller& caller, const TraceList& request) {
        return OrFail("list trace sessions failed", [&] {
            // Session rows don't pass through Items, so nothing is blanked here. The limit on
            // whose words are shown rests on promptsOf, which FilterOf puts into the filter.
            const auto page = agents_.traces.ListAgentTraceSessions(FilterOf(caller, request));
            return PageOf(request, page.total, json::ToValue(page.list));
        });
    });

    // There are no pages here: the answer has a list, without total, page or size.
    routes.Get("/agent_trace/session/:sessionId", Right::Read, [this](const Caller& caller, const OfSession& request) {
        return OrFail("list traces failed", [&] {
            return Ok(json::Object{
                {"list", Items(agents_.traces, caller,
                               agents_.traces.ListAgentTracesBySession(request.sessionId, caller.project))}});
        });
    });

    // The node key goes to the lookup as it came, and is empty if the request has none.
    routes.Get("/agent_trace/execution/:executionUid", Right::Read, [this](const Caller& caller, const OfRun& request) {
        return OrFail("list traces failed", [&] {
            return Ok(json::Object{{"list", Items(agents_.traces, caller,
                                                  agents_.traces.ListAgentTracesByExecution(
                                                      request.executionUid, request.nodeKey, caller.project))}});
        });
    });

    routes.Get("/agent_trace/stats", Right::Read, [this](const Caller& caller, const TraceList& request) {
        agents::TraceFigures figures =
            OrFail("trace stats failed", [&] { return agents_.traces.CountTraces(FilterOf(caller, request)); });
        // Has to run before the copy below, so that the failing tools carry the agents' names too.
        NameAgents(agents_.cards, figures.topTools);
        // A copy, so that topTools keeps its own order. Tools without failures are dropped and the
        // rest is put in order by failures, most first. Equal ones may change places: A 2, B 2, C
        // 3 becomes C, B, A, because C is swapped with A, where a stable sort would give C, A, B.
        auto failing = figures.topTools;
        std::erase_if(failing, [](const agents::AgentTraceToolRank& tool) { return tool.fails == 0; });
        // Swapping puts equal ones into an order that callers know.
        for (std::size_t first = 0; first < failing.size(); ++first)
            for (std::size_t next = first + 1; next < failing.size(); ++next)
                if (failing[next].fails > failing[first].fails) std::swap(failing[first], failing[next]);
        return Ok(json::Object{{"stats", json::ToValue(figures.stats)},
                               {"topTools", json::ToValue(figures.topTools)},
                               {"failTools", json::ToValue(failing)},
                               {"errorReasons", json::ToValue(figures.errorReasons)},
                               {"sourceStats", json::ToValue(figures.sourceStats)}});
    });
}

}  // namespace api
