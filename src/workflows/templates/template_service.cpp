/*
 * Asks the template service for lists and details of templates by POST with JSON. Both public
 * calls go through Ask, which looks for a kept answer first, then refuses at once if the service
 * failed lately or is too busy, and only then sends. Answers are kept as text and parsed anew for
 * each caller.
 */
#include "workflows/templates/template_service.h"

#include "base/log/log.h"
#include "base/reason.h"

namespace workflows {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeout = 5s;
// Starts when a request can't be sent or answered; a status other than 200 doesn't start it.
constexpr auto kPause = 10s;
// 8 << 20 is 8 MiB.
constexpr std::size_t kMaxAnswerBytes = 8 << 20;

struct ListAnswer {
    std::int64_t total = 0;
    std::vector<WorkflowTemplateDesc> list;
};
BOOST_DESCRIBE_STRUCT(ListAnswer, (), (total, list))

[[noreturn]] void ThrowAway(std::string message) {
    base::ThrowInternal(std::move(message), base::OnPages("templates.away"));
}

// An error answer is an object, too, but names no template.
bool IsComplete(const json::Object& answer, const ListAnswer&) {
    // A null list passes as well as an array, but a missing one doesn't.
    const json::Value* list = answer.if_contains("list");
    return list && (list->is_array() || list->is_null());
}
bool IsComplete(const json::Object&, const WorkflowTemplate& found) { return !found.apps.empty(); }

}  // namespace

template <class T>
T TemplateService::Ask(const std::string& path, const json::Value& question) {
    const std::string body = json::Text(question);
    // The path is part of the key, so a list and a detail question can't share an answer.
    const std::string key = path + body;
    const auto read = [](const std::string& text) {
        const json::Value answer = json::Parse(text);
        const json::Value* response = answer.is_object() ? answer.get_object().if_contains("response") : nullptr;
        T result;
        if (response) json::Read(*response, result);
        if (!response || !response->is_object() || !IsComplete(response->get_object(), result))
            base::ThrowInternal("the template service gave no template");
        return result;
    };
    // Comes before the checks below, so kept answers are still given during a pause or when all
    // calls are taken.
    if (const auto known = answers_.Find(key)) return read(*known);
    if (Clock::now() < unreachable_until_.load()) ThrowAway("the template service was unreachable just now");
    // Doesn't wait: with 16 calls under way, the 17th fails at once.
    if (!calls_.try_acquire()) ThrowAway("the template service has too many questions to answer");
    // Holds no object of its own; its deleter gives the place back on every way out, exceptions
    // included.
    const std::shared_ptr<void> call(&calls_, [this](void*) { calls_.release(); });

    http::Outgoing request{
        .method = "POST", .url = address_ + path, .body = body, .timeLimit = kTimeout, .sizeLimit = kMaxAnswerBytes};
    request.headers.Add("Content-Type", "application/json");
    http::Response response;
    try {
        response = client_.Send(request);
    } catch (const base::Error& error) {
        base::log::Error("get {} from the template service: {}", path, error.what());
        unreachable_until_ = Clock::now() + kPause;
        ThrowAway(error.what());
    }
    if (response.status != 200) ThrowAway(fmt::format("the template service answered with status {}", response.status));
    // Reading comes before keeping, as it throws on an incomplete answer, which thus is never
    // kept, and as the body is moved away afterwards.
    T result = read(response.body);
    answers_.Keep(key, std::move(response.body));
    return result;
}

accounts::Page<WorkflowTemplateDesc> TemplateService::List(const TemplateQuery& query) {
    ListAnswer answer = Ask<ListAnswer>("/v1/workflow_template/list", json::ToValue(query));
    return {.total = answer.total, .list = std::move(answer.list)};
}

WorkflowTemplate TemplateService::Detail(std::int64_t template_id) {
    return Ask<WorkflowTemplate>("/v1/workflow_template/detail", json::Object{{"templateId", template_id}});
}

}  // namespace workflows
