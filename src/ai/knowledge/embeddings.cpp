/*
 * Gets vectors for texts from a model's server, in the OpenAI form or that of Ollama, and scales
 * each to length 1. ModelOf and OllamaModel describe the model; Embed cuts the texts into batches,
 * which up to four threads send with Ask. Ask tries again after passing refusals and has
 * ReadVectors check the answer and put it in order. The threads share the place of the next batch,
 * the first failure and a stop source that ends the others' requests. The result is one flat array
 * in the order of the texts.
 */
#include "ai/knowledge/embeddings.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>
#include <span>
#include <thread>

#include "ai/models/providers.h"
#include "ai/models/refused.h"
#include "base/backoff.h"
#include "base/sleep.h"
#include "config/settings.h"
#include "http/client/client.h"

namespace ai {
namespace {

using namespace std::chrono_literals;
using Texts = std::span<const std::string>;

constexpr std::size_t kMaxParallel = 4;
// The first request counts, so there are at most two pauses.
constexpr int kMaxTries = 3;
constexpr auto kTimeout = 120s;
constexpr auto kMaxPause = 60s;

struct Embedding {
    std::int64_t index = 0;
    json::Value embedding;
};
BOOST_DESCRIBE_STRUCT(Embedding, (), (index, embedding))

struct Answer {
    std::vector<Embedding> data;          // of the OpenAI form, in any order
    std::vector<json::Value> embeddings;  // of Ollama
};
BOOST_DESCRIBE_STRUCT(Answer, (), (data, embeddings))

[[noreturn]] void ThrowUnusable(const EmbeddingModel& model) {
    base::ThrowInternal(fmt::format("{} gave no usable vectors for the texts", model.name),
                        base::Because("model_broken"));
}

// Divides by the length, which makes [3, 4] with its length 5 into [0.6, 0.8]. A vector of zeros
// has no direction and one that isn't finite can't be scaled, so both are refused, as is an empty
// one.
std::vector<float> ReadVector(const json::Value& value, const EmbeddingModel& model) {
    if (!value.is_array() || value.get_array().empty()) ThrowUnusable(model);
    std::vector<float> vector;
    double square = 0;
    for (const json::Value& number : value.get_array()) {
        if (!number.is_number()) ThrowUnusable(model);
        vector.push_back(number.to_number<float>());
        square += double(vector.back()) * vector.back();
    }
    const double length = std::sqrt(square);
    if (!std::isfinite(length) || length == 0) ThrowUnusable(model);
    for (float& number : vector) number = static_cast<float>(number / length);
    return vector;
}

Answer ReadAnswer(std::string_view body, const EmbeddingModel& model) {
    try {
        return json::To<Answer>(json::Parse(body));
    } catch (const base::Error&) {
        ThrowUnusable(model);
    }
}

std::vector<std::vector<float>> ReadVectors(std::string_view body, std::size_t count, const EmbeddingModel& model) {
    Answer answer = ReadAnswer(body, model);
    // After sorting, each index must equal the number of vectors placed so far. Indexes 1, 0 are
    // thus put in order, while 0, 0 or 0, 2 are refused. An answer of Ollama's form has no data
    // and skips the loop. The count then shows whether a text was left without its vector.
    std::ranges::sort(answer.data, {}, &Embedding::index);
    for (Embedding& one : answer.data) {
        if (one.index != std::ssize(answer.embeddings)) ThrowUnusable(model);
        answer.embeddings.push_back(std::move(one.embedding));
    }
    if (answer.embeddings.size() != count) ThrowUnusable(model);
    std::vector<std::vector<float>> vectors;
    for (const json::Value& one : answer.embeddings) vectors.push_back(ReadVector(one, model));
    return vectors;
}

std::vector<std::vector<float>> Ask(http::Client& client, const EmbeddingModel& model, Texts texts,
                                    const std::stop_token& stop) {
    const bool is_ollama = model.provider == "ollama";
    json::Object body{{"model", model.name}, {"input", json::ToValue(std::vector(texts.begin(), texts.end()))}};
    // ReadVector needs arrays of numbers, so the OpenAI form is asked for them expressly.
    if (!is_ollama) body.emplace("encoding_format", "float");
    http::Outgoing request{.method = "POST",
                           .url = model.url + (is_ollama ? "/api/embed" : "/embeddings"),
                           .body = json::Text(body),
                           .timeLimit = kTimeout,
                           .redirects = 0,
                           .stop = stop};
    request.headers.Add("Content-Type", "application/json");
    if (!model.apiKey.empty()) request.headers.Add("Authorization", "Bearer " + model.apiKey);
    base::Backoff backoff(1s, kMaxPause);
    for (int tries = 1;; ++tries) {
        const http::Response response = client.Send(request);
        if (response.status == 200) return ReadVectors(response.body, texts.size(), model);
        const ModelError refusal = Refused(request.url, response.status, response.body, model.apiKey, model.name);
        // The longer of the own pause and the one the server asks for. When it asks for more than
        // kMaxPause, such as 90 seconds, the refusal is thrown at once instead of waiting for less
        // than was asked.
        const auto pause = std::max<base::Backoff::Pause>(backoff.Next(), http::RetryAfter(response));
        if (!refusal.MayPass() || tries == kMaxTries || pause > kMaxPause || stop.stop_requested()) {
            // A refused key keeps its kind, text and status and only gains the page to show.
            if (refusal.Why().code != "model_key") throw refusal;
            throw ModelError(refusal.GetKind(), refusal.what(), base::Reason(refusal.Why()).OnPages("mend.model_key"),
                             refusal.Status());
        }
        base::Sleep(pause, stop);
    }
}

}  // namespace

EmbeddingModel Embeddings::ModelOf(const std::string& provider, const std::string& api_key) const {
    const Provider* const found = FindProvider(provider);
    if (!found || found->embeddingModel.empty()) {
        std::vector<std::string> able;
        for (const std::string& key : EmbeddingProviders()) able.push_back(FindProvider(key)->name);
        // The last name is joined with "or": three names become "A, B or C". This needs at least
        // one able provider, as the range ends one before the end.
        base::ThrowInternal(fmt::format("{} has no model for knowledge bases: choose a credential for {} or {}",
                                        provider, fmt::join(able.begin(), able.end() - 1, ", "), able.back()),
                            base::OnPages("knowledge.no_key"));
    }
    return {.provider = provider,
            .name = found->embeddingModel,
            .url = flag_.modelApiUrls.at(provider),
            .apiKey = api_key,
            .batch = static_cast<std::size_t>(found->embeddingBatch)};
}

// Slashes at the end go, because Ask appends "/api/embed" to the address.
EmbeddingModel Embeddings::OllamaModel(std::string server_url) {
    while (server_url.ends_with('/')) server_url.pop_back();
    return {.provider = "ollama", .name = "nomic-embed-text:latest", .url = std::move(server_url)};
}

Vectors Embeddings::Embed(const EmbeddingModel& model, const std::vector<std::string>& texts,
                          const std::stop_token& stop) {
    std::vector<std::vector<float>> rows(texts.size());
    std::atomic<std::size_t> next = 0;
    std::mutex mutex;
    std::exception_ptr failure;
    // The first failure ends the other requests, too.
    std::stop_source failed;
    // Passes the caller's stop on to the requests, at once if it came before. It refers to failed
    // and so must be declared after it, to be destroyed first.
    const std::stop_callback stopped(stop, [&] { failed.request_stop(); });
    const auto work = [&] {
        try {
            // Each thread takes the next batch until none is left. With 250 texts and a batch of
            // 100, the beginnings are 0, 100 and 200, and the last batch has 50. No two threads
            // get the same beginning, so they write to different rows and need no lock for them.
            for (std::size_t begin = 0;
                 !failed.stop_requested() && (begin = next.fetch_add(model.batch)) < texts.size();) {
                const Texts some = Texts(texts).subspan(begin, std::min(model.batch, texts.size() - begin));
                std::ranges::move(Ask(client_, model, some, failed.get_token()),
                                  rows.begin() + static_cast<std::ptrdiff_t>(begin));
            }
        } catch (...) {
            const std::lock_guard lock(mutex);
            // Only the first is kept: those that follow may merely come from the stop that it
            // caused.
            if (!failure) failure = std::current_exception();
            failed.request_stop();
        }
    };
    {
        // The threads are joined where this block ends, so that failure and rows are complete when
        // they are read below.
        std::vector<std::jthread> threads;
        // Counts from 1, as the calling thread works too: three batches need two more threads.
        // Without texts there are none, and work returns at once.
        for (std::size_t at = 1; at < std::min(kMaxParallel, (texts.size() + model.batch - 1) / model.batch); ++at)
            threads.emplace_back(work);
        work();
    }
    if (failure) std::rethrow_exception(failure);
    // A stop between two batches leaves no failure but rows without vectors, which must not be
    // returned.
    if (stop.stop_requested()) base::ThrowInternal("the indexing was stopped");

    Vectors vectors{.dimension = rows.empty() ? 0 : rows.front().size(), .numbers = {}};
    vectors.numbers.reserve(rows.size() * vectors.dimension);
    for (const std::vector<float>& row : rows) {
        // The numbers stand in one array without separators, so a row is found only if all have
        // the same dimension: row 2 begins at 2 * dimension.
        if (row.size() != vectors.dimension) ThrowUnusable(model);
        vectors.numbers.insert(vectors.numbers.end(), row.begin(), row.end());
    }
    return vectors;
}

}  // namespace ai
