/*
 * Keeps vectors in a Qdrant collection and searches them through JSON requests. Everything goes
 * through Send, which turns a refusal into an Error, so callers only see answers that succeeded.
 * Write drops the collection, creates it again for the dimension at hand and fills it in batches.
 * Find posts a query, and ReadPoints turns the answer into Nearest entries, in the order the
 * server gave them.
 */
#include "ai/knowledge/qdrant.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/json/json.h"
#include "base/text/utf8.h"
#include "http/client/client.h"

namespace ai {
namespace {

constexpr std::size_t kPointsPerRequest = 256;
constexpr std::size_t kMaxQuoted = 1000;

struct Point {
    std::int64_t id = 0;
    double score = 0;
};
BOOST_DESCRIBE_STRUCT(Point, (), (id, score))
struct Points {
    std::vector<Point> points;
};
// The member names are the JSON keys, so they have to stay as the server spells them: {"result":
// {"points": [{"id": 3, "score": 0.8}]}}.
BOOST_DESCRIBE_STRUCT(Points, (), (points))
struct Answer {
    Points result;
};
BOOST_DESCRIBE_STRUCT(Answer, (), (result))

json::Value ToList(std::span<const float> vector) {
    return json::ToValue(std::vector<double>(vector.begin(), vector.end()));
}

Points ReadPoints(std::string_view body) {
    try {
        return json::To<Answer>(json::Parse(body)).result;
    } catch (const base::Error&) {
        base::ThrowInternal("the Qdrant server gave no usable answer");
    }
}

std::string CollectionUrl(std::string server, const std::string& name) {
    while (server.ends_with('/')) server.pop_back();
    // Encoded, so that a slash or question mark in the name can't change the path.
    return server + "/collections/" + http::EncodePercent(name);
}

}  // namespace

QdrantCollection::QdrantCollection(http::Client& client, std::string server_url, const std::string& name,
                                   std::stop_token stop)
    : client_(client), url_(CollectionUrl(std::move(server_url), name)), stop_(std::move(stop)) {}

void QdrantCollection::Write(const Vectors& vectors) {
    Delete();
    // A dot product is the cosine only when both vectors have length 1.
    Send("PUT", "", json::Text({{"vectors", {{"size", vectors.dimension}, {"distance", "Dot"}}}}));
    // The inner loop advances the row, so 600 rows go out as 256, 256 and 88. The row number
    // becomes the point's id, and wait=true holds back each answer until the points are stored.
    for (std::size_t row = 0; row < vectors.Rows();) {
        json::Array points;
        for (; points.size() < kPointsPerRequest && row < vectors.Rows(); ++row)
            points.push_back({{"id", row}, {"vector", ToList(vectors.Row(row))}});
        Send("PUT", "/points?wait=true", json::Text({{"points", std::move(points)}}));
    }
}

// A missing collection counts as deleted, which lets Write start with this on a new name.
void QdrantCollection::Delete() { Send("DELETE", "", "", true); }

std::vector<Nearest> QdrantCollection::Find(std::span<const float> wanted, std::size_t count,
                                            const std::vector<std::int64_t>& only) {
    json::Object query{{"query", ToList(wanted)}, {"limit", count}};
    if (!only.empty()) query.emplace("filter", json::Value{{"must", {{{"has_id", json::ToValue(only)}}}}});
    const Points found = ReadPoints(Send("POST", "/points/query", json::Text(query)));
    std::vector<Nearest> nearest;
    for (const Point& point : found.points) nearest.push_back({point.id, point.score});
    return nearest;
}

std::string QdrantCollection::Send(const char* method, const std::string& path, const std::string& body,
                                   bool may_be_missing) {
    http::Outgoing request{.method = method, .url = url_ + path, .body = body, .redirects = 0, .stop = stop_};
    if (!body.empty()) request.headers.Add("Content-Type", "application/json");
    http::Response response = client_.Send(request);
    if (response.status / 100 != 2 && !(may_be_missing && response.status == 404))
        base::ThrowInternal(fmt::format("{} \"{}\": {} {}", method, http::WithoutSecrets(request.url), response.status,
                                        base::FirstBytes(response.body, kMaxQuoted)));
    // A member isn't moved by a plain return, so without std::move the body would be copied.
    return std::move(response.body);
}

}  // namespace ai
