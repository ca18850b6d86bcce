#include "agents/traces/trace_export.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "agents/tracing/payload.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMaxText = 20'000;    // characters of a request or a response
constexpr std::size_t kMaxTexts = 614'400;  // bytes of all of them
constexpr std::size_t kMaxFiles = 20;
constexpr auto kMaxAge = std::chrono::hours(7 * 24);
const fs::path kFolder = "agent_traces";

bool Clip(std::string& text) {
    const std::string_view first = base::FirstCharacters(text, kMaxText);
    if (first.size() == text.size()) return false;
    text = fmt::format("{}\n… [clipped at {} chars]", first, kMaxText);
    return true;
}

void AddIndented(std::string& text, const json::Value& value, std::size_t depth) {
    const std::string margin(2 * (depth + 1), ' ');
    const auto list = [&](char open, const auto& items, char close, const auto& add) {
        text += open;
        for (std::string_view before = "\n"; const auto& item : items) {
            text.append(std::exchange(before, ",\n")).append(margin);
            add(item);
        }
        text.append("\n").append(2 * depth, ' ') += close;
    };
    if (const auto* object = value.if_object(); object && !object->empty()) {
        list('{', *object, '}', [&](const auto& member) {
            text += json::Text(json::Value(member.key()), json::Escape::Html) + ": ";
            AddIndented(text, member.value(), depth + 1);
        });
    } else if (const auto* array = value.if_array(); array && !array->empty()) {
        list('[', *array, ']', [&](const json::Value& item) { AddIndented(text, item, depth + 1); });
    } else {
        text += json::Text(value, json::Escape::Html);
    }
}

std::string Document(const std::vector<AgentTraceSpan>& spans, std::vector<TraceExportPayload>& payloads,
                     const AgentTrace& trace) {
    std::size_t room = kMaxTexts;
    json::Array notes;
    for (TraceExportPayload& payload : payloads) {
        if (!payload.note.empty()) notes.emplace_back(payload.note);
        const std::size_t bytes = payload.request.size() + payload.response.size();
        if (bytes <= room) {
            room -= bytes;
            continue;
        }
        payload.omitted = true;
        payload.request.clear();
        payload.response.clear();
        notes.emplace_back(fmt::format("payload of span {} omitted: export budget reached", payload.spanUid));
    }
    json::Array all;
    for (const AgentTraceSpan& span : spans) all.push_back(TraceView(span));
    std::string now = base::Rfc3339(base::Now());
    now.erase(std::size("2026-03-02T09:05:07") - 1, std::size(".123") - 1);
    json::Object document{{"exportedAt", now},
                          {"trace", TraceView(trace)},
                          {"spans", std::move(all)},
                          {"llmCalls", json::ToValue(payloads)}};
    if (!notes.empty()) document.emplace("notes", std::move(notes));
    std::string text;
    AddIndented(text, document, 0);
    return text;
}

fs::path FileOf(std::string trace) {
    static const RE2 unsafe("[^A-Za-z0-9._-]");
    RE2::GlobalReplace(&trace, unsafe, "_");
    return kFolder / fmt::format("agent-trace-{}.json", trace);
}

}  // namespace

void RemoveTraceExport(const base::Folder& space, const std::string& trace) { space.Remove(FileOf(trace)); }

std::int64_t PruneTraceExports(const base::Folder& space) {
    auto files = space.List(kFolder).value_or(std::vector<base::Folder::Entry>());
    std::erase_if(files, [](const base::Folder::Entry& entry) {
        return entry.isFolder || !entry.name.starts_with("agent-trace-") || !entry.name.ends_with(".json");
    });
    std::ranges::sort(files, std::greater(), &base::Folder::Entry::changedAt);
    std::int64_t removed = 0;
    for (std::size_t at = 0; at < files.size(); ++at) {
        if (at < kMaxFiles && files[at].changedAt >= base::Now() - kMaxAge) continue;
        space.Remove(kFolder / files[at].name);
        ++removed;
    }
    return removed;
}

std::vector<TraceExportPayload> CollectTracePayloads(AgentTraces& traces, const std::vector<AgentTraceSpan>& spans) {
    std::vector<TraceExportPayload> payloads;
    for (const AgentTraceSpan& span : spans) {
        if (span.type != "llm") continue;
        const auto call = traces.GetAgentTraceLLMCallBySpan(span.uid);
        if (!call) continue;
        TraceExportPayload payload{.spanUid = span.uid,
                                   .turn = span.turn,
                                   .status = span.status,
                                   .requestBytes = call->requestBytes,
                                   .responseBytes = call->responseBytes,
                                   .truncated = call->truncated};
        const auto decode = [&](const std::string& stored, std::string_view name) -> std::string {
            try {
                return DecodeTracePayload(stored, call->encoding);
            } catch (const base::Error& error) {
                payload.note = fmt::format("span {} {} payload is unreadable: {}", span.uid, name, error.what());
                return {};
            }
        };
        payload.request = decode(call->requestJson, "request");
        payload.response = decode(call->responseJson, "response");
        const bool is_request_clipped = Clip(payload.request);
        payload.clipped = Clip(payload.response) || is_request_clipped;
        payloads.push_back(std::move(payload));
    }
    return payloads;
}

TraceExportFile ExportTraceFile(const std::string& space, const std::vector<AgentTraceSpan>& spans,
                                std::vector<TraceExportPayload> payloads, const AgentTrace& trace) {
    if (base::Trim(space).empty()) base::ThrowInternal("project workspace directory is not available");
    if (base::Trim(trace.uid).empty()) base::ThrowInternal("trace uid is empty");
    const fs::path file = FileOf(trace.uid);
    const std::string text = Document(spans, payloads, trace);
    const base::Folder folder{fs::path(space)};
    try {
        folder.Write(file, text, 0644);
    } catch (const base::Error& error) {
        throw base::Error(error.Code(), fmt::format("write trace export: {}", error.what()), error.Cause());
    }
    return {.path = fs::absolute(fs::path(space) / file),
            .relPath = file,
            .size = std::ssize(text),
            .spans = std::ssize(spans),
            .payloads = std::ssize(payloads),
            .clipped = std::ranges::count(payloads, true, &TraceExportPayload::clipped),
            .pruned = PruneTraceExports(folder)};
}

}  // namespace agents
