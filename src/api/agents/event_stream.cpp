/*
 * Opens the reply with the head of an event stream, then sends each event as a data field that a
 * blank line closes.
 */
#include "api/agents/event_stream.h"

#include <fmt/format.h>

#include "base/json/sort_keys.h"

namespace api {
namespace {

http::Response Head() {
    http::Response head;
    head.headers.Add("Content-Type", "text/event-stream");
    head.headers.Add("Cache-Control", "no-cache");
    head.headers.Add("X-Accel-Buffering", "no");  // a proxy hands on each event at once
    return head;
}

}  // namespace

EventStream::EventStream(const Reply& reply) : stream_(reply.Begin(Head())) {}

bool EventStream::Write(std::string_view type, json::Object event) const {
    // Replaces a "type" that the event may already have.
    event["type"] = type;
    json::Value sorted = std::move(event);
    // Sorted last, so that "type" takes its place, too.
    json::SortKeys(sorted);
    return stream_->Write(fmt::format("data: {}\n\n", json::Text(sorted, json::Escape::Html)));
}

}  // namespace api
