/*
 * Carries a tool's call to the server's API and brings the answer into a shape for the model. A
 * PlatformCall turns the declared arguments into trimmed text once, and its accessors then check
 * and convert that text, raising an error the model can act on. Post goes through Send, which
 * requires an enabled key of the project and adds headers that tell where the call came from.
 * Answers stay text in a "response" envelope; ResultIn opens it, and the With functions rewrite it
 * or return it unchanged.
 */
#include "agents/tools/platform/platform_call.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "accounts/projects/api_keys.h"
#include "agents/loop/call_check.h"
#include "agents/tools/platform/secrets.h"
#include "agents/tools/server_api.h"
#include "base/sleep.h"
#include "base/text/values.h"
#include "config/links.h"

namespace agents {
namespace {

// The shortest text that reads back to the same number; large and tiny ones get an exponent.
std::string FractionText(double number) {
    // The buffer is ample: scientific text is short, and fixed is used only for exponents from -4
    // to 5. So 0.25 stays "0.25", while 1234567.5, with exponent 6, becomes "1.2345675e+06".
    const auto print = [&](std::chars_format format) {
        std::array<char, 64> text{};
        return std::string(text.data(), std::to_chars(text.data(), text.data() + text.size(), number, format).ptr);
    };
    std::string text = print(std::chars_format::scientific);
    const int exponent = std::stoi(text.substr(text.find('e') + 1));
    return exponent < -4 || exponent >= 6 ? text : print(std::chars_format::fixed);
}

std::string ArgumentText(const ToolCall& call, const std::string& name) {
    constexpr double kWhole = 0x1p63;
    const json::Value* const value = call.args.if_contains(name);
    const double* const number = value ? value->if_double() : nullptr;
    // Only fractions and numbers of 2^63 or more in size, which a signed 64-bit integer can't hold
    // as positive values, are printed here; 1e19 gives "1e+19". Everything else goes through Str
    // and is trimmed.
    if (number && (std::trunc(*number) != *number || std::abs(*number) >= kWhole)) return FractionText(*number);
    return std::string(base::Trim(call.Str(name)));
}

}  // namespace

std::string ErrorText(std::string_view message) {
    return fmt::format("{{\"error\": {}}}", json::Text(json::Value(message), json::Escape::Html));
}

// Reads the number at the start and ignores what follows: "20 rows" gives 20. from_chars takes no
// plus sign, so it is removed first, but "+-5" is left alone to fail rather than read as -5. Empty
// text and numbers beyond 64 bits give nothing.
std::optional<std::int64_t> LeadingNumber(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    std::int64_t number = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
    return read.ec == std::errc() ? std::optional(number) : std::nullopt;
}

// Stricter than LeadingNumber: after one optional sign only digits may follow, so "20 rows" gives
// nothing. Empty text or a lone sign passes the digit test but fails in LeadingNumber.
std::optional<std::int64_t> WholeNumber(std::string_view text) {
    const std::size_t digits = text.starts_with('+') || text.starts_with('-') ? 1 : 0;
    return text.find_first_not_of("0123456789", digits) == text.npos ? LeadingNumber(text) : std::nullopt;
}

json::Value ListOrNull(const std::vector<std::string>& texts) {
    return texts.empty() ? json::Value(nullptr) : json::ToValue(texts);
}

ServerApi::Member MemberOf(const ToolContext& context) {
    return {.user = context.user,
            .project = context.project,
            .forWorkflow = !context.node.executionUid.empty(),
            .byStranger = context.node.byStranger};
}

void AddSource(const HostNode& caller, http::Headers& headers) {
    // The depth grows by one with each agent in the chain: a caller at depth 2 sends 3. It is sent
    // even outside a workflow run, unlike the headers below.
    headers.Add("X-Source-Agent-Depth", std::to_string(caller.depth + 1));
    if (caller.executionUid.empty()) return;
    headers.Add("X-Source-Execution-Uid", caller.executionUid);
    headers.Add("X-Source-Node-Id", caller.appInstId);
    headers.Add("X-Source-Node-Name", caller.name);
}

// Null stands for every failure: text that isn't JSON, no "response", or a response whose "error"
// is an object. Callers take it as a sign to pass the original answer on. An "error" member of
// another type doesn't count as a failure.
json::Value ResultIn(const std::string& answer) {
    try {
        const json::Value envelope = json::Parse(answer);
        const json::Object* const members = envelope.if_object();
        const json::Value* const result = members ? members->if_contains("response") : nullptr;
        if (!result) return nullptr;
        const json::Object* const fields = result->if_object();
        const json::Value* const error = fields ? fields->if_contains("error") : nullptr;
        return error && error->is_object() ? json::Value(nullptr) : *result;
    } catch (const base::Error&) {
        return nullptr;
    }
}

std::string WithNotExist(const std::string& answer, std::string_view code) {
    // Compares raw text, so the envelope must have no spaces and "code" must come first, with
    // another member after it. Anything else is returned unchanged.
    if (!answer.starts_with(fmt::format(R"({{"response":{{"error":{{"code":"{}",)", code))) return answer;
    return json::Text({{"response", {{"error", {{"code", code}, {"message", base::codes::kNotExist}}}}}});
}

// The change works on a parsed copy, which is then written out anew. Entries that aren't objects
// are skipped, and an answer without a list comes back as it was.
std::string WithEachEntry(const std::string& answer, const std::function<void(json::Object&)>& change) {
    json::Value result = ResultIn(answer);
    json::Value* const list = result.is_object() ? result.get_object().if_contains("list") : nullptr;
    if (!list || !list->is_array()) return answer;
    for (json::Value& entry : list->get_array())
        if (json::Object* const members = entry.if_object()) change(*members);
    return json::Text({{"response", std::move(result)}});
}

std::string WithVersionOf(const std::string& answer, std::string_view member, const json::Value& id) {
    const json::Value result = ResultIn(answer);
    if (!result.is_object()) return answer;
    constexpr std::string_view kVersion = "currentVersion";
    // The order is deliberate: the id first, the version last. emplace keeps an existing key, so
    // the id passed in wins over one in the result. With "uid" and "u1",
    // {"currentVersion":"v2","name":"A"} becomes {"uid":"u1","name":"A","currentVersion":"v2"}.
    json::Object ordered{{member, id}};
    for (const auto& [key, value] : result.get_object())
        if (key != kVersion) ordered.emplace(key, value);
    if (const json::Value* const version = result.get_object().if_contains(kVersion))
        ordered.emplace(kVersion, *version);
    return json::Text({{"response", std::move(ordered)}});
}

PlatformCall::PlatformCall(const PlatformServices& services, const ToolContext& context, const ToolCall& call,
                           const std::vector<Param>& params)
    : services_(services), context_(context) {
    // Only declared parameters get an entry, and each gets one even if the model left it out.
    for (const Param& param : params) arguments_.emplace(param.name, ArgumentText(call, param.name));
}

// The name must be one of the tool's declared parameters, as the lookup isn't checked. The
// reference stays valid as long as this call object.
const std::string& PlatformCall::Text(std::string_view name) const { return arguments_.find(name)->second; }

const std::string& PlatformCall::Secret(std::string_view name) const {
    const std::string& text = Text(name);
    // Refuses the placeholder anywhere in the text, so that it is never stored in place of the
    // real secret.
    if (text.find(kRedacted) != text.npos)
        base::ThrowInvalid(
            fmt::format("{} stands for a secret that is not shown again: ask the user for the real value", kRedacted));
    return text;
}

const std::string& PlatformCall::Required(std::string_view name, const char* error) const {
    const std::string& text = Text(name);
    // Arguments are already trimmed, so one made of blanks counts as missing too.
    if (text.empty()) base::ThrowInvalid(error ? error : fmt::format("{} is required", name));
    return text;
}

// Validates the text but returns it exactly as the model wrote it, not as parsed and printed
// again.
const std::string& PlatformCall::Document(std::string_view name, std::initializer_list<const char*> members) const {
    const std::string& text = Required(name);
    json::Object document;
    try {
        const json::Value value = json::Parse(text);
        // Text such as [1, 2] is valid JSON but no object; the error thrown here is caught below,
        // where the parameter's name is added.
        if (!value.is_object()) base::ThrowInvalid("an object is needed");
        document = value.get_object();
    } catch (const base::Error& error) {
        base::ThrowInvalid(fmt::format("{} is not a valid JSON object: {}", name, error.what()));
    }
    for (const char* const member : members) {
        const json::Value* const value = document.if_contains(member);
        if (!value || !value->is_string() || base::Trim(value->get_string()).empty())
            base::ThrowInvalid(fmt::format("{} must contain a non-empty {}", name, member));
    }
    return text;
}

std::int64_t PlatformCall::Id(std::string_view name, const char* error) const {
    const auto id = WholeNumber(Text(name));
    if (!id) base::ThrowInvalid(error);
    return *id;
}

bool PlatformCall::Flag(std::string_view name) const {
    const auto flag = YesOrNo(Text(name));
    // There is no default: empty or unreadable text is an error instead of counting as false.
    if (!flag) base::ThrowInvalid(fmt::format("{} is required, must be true or false", name));
    return *flag;
}

std::int64_t PlatformCall::Limit(std::int64_t usual) const {
    // The tool must declare "limit". Missing, unreadable, zero and negative values all give the
    // usual number.
    const std::int64_t limit = WholeNumber(Text("limit")).value_or(0);
    return limit < 1 ? usual : limit;
}

std::vector<std::string> PlatformCall::Pieces(std::string_view name) const {
    std::vector<std::string> pieces;
    const std::string_view text = Text(name);
    // Empty pieces are kept: "a, b,,c" gives "a", "b", "" and "c", and "a," gives "a" and "".
    // Empty text gives no pieces, because of the test in the loop's condition.
    for (std::size_t begin = 0; !text.empty() && begin <= text.size();) {
        const std::size_t end = std::min(text.find(',', begin), text.size());
        pieces.emplace_back(base::Trim(text.substr(begin, end - begin)));
        begin = end + 1;
    }
    return pieces;
}

std::string PlatformCall::ArgsJson() const {
    json::Object all;
    // Every value is written as a JSON string, numbers and flags included.
    for (const auto& [name, text] : arguments_) all.emplace(name, text);
    return json::Text(all, json::Escape::Html);
}

// Who disables the keys of a project closes it to programs, and agents are among them.
void PlatformCall::CheckApiKey() const {
    std::string reason = "there is no enabled key";
    try {
        if (services_.keys.GetFirstEnabledApiKey(context_.project)) return;
    } catch (const base::Error& error) {
        // A failed lookup replaces the default reason, so the message tells a missing key from a
        // lookup that went wrong.
        reason = error.what();
    }
    base::ThrowInternal(fmt::format("failed to get api key for project {}: {}", context_.project, reason));
}

std::string PlatformCall::Send(const Request& wanted) const {
    CheckApiKey();
    if (!services_.api) base::ThrowInternal("api request failed: the server is not ready yet");
    http::Request request{.method = wanted.method, .rawPath = wanted.path, .path = wanted.path, .body = wanted.body};
    for (const auto& [name, value] : wanted.query) {
        // Blank values are left out, so callers may pass optional parameters without a test.
        // Values are percent-encoded but names are not, so names must already be fit for a query.
        if (base::Trim(value).empty()) continue;
        request.rawQuery += (request.rawQuery.empty() ? "" : "&") + name + "=" + http::EncodePercent(value);
    }
    request.query = http::Parameters::Parse(request.rawQuery);
    request.headers.Add("Content-Type", "application/json");
    if (!context_.lang.empty()) request.headers.Add("Lang", context_.lang);
    AddSource(context_.node, request.headers);
    request.peer = "127.0.0.1";
    const ServerApi::Member member = MemberOf(context_);
    const auto response = services_.api->Call(&member, std::move(request),
                                              std::chrono::steady_clock::now() + wanted.timeout, context_.stop);
    // No response means either a stop or a passed deadline; the stop token tells which to report.
    if (!response)
        base::ThrowInternal(context_.stop.stop_requested()
                                ? "api request failed: the agent was stopped"
                                : fmt::format("api request failed: no answer within {} s", wanted.timeout.count()));
    // An error status with a body is returned like a success, since the body explains it. Callers
    // must use ResultIn to tell the two apart.
    if (response->body.empty() && response->status >= 400)
        base::ThrowInternal(fmt::format("api request failed: status {}", response->status));
    return response->body;
}

std::string PlatformCall::Post(const char* path, const json::Object& body) const {
    return Send({.method = "POST", .path = path, .body = json::Text(body)});
}

// Replaces the server's public address with the one in the context, in the record itself and in
// each entry of its "list". Links that start otherwise are left alone, and without an address in
// the context nothing changes.
std::string PlatformCall::WithLinks(const std::string& answer, std::string_view member) const {
    json::Value result = ResultIn(answer);
    if (context_.address.empty() || !result.is_object()) return answer;
    // This is the link for "/", and mend cuts one character before its end, so the slash stays
    // with the path that follows the new address.
    const std::string own = config::PublicLink(services_.settings, "/");
    const auto mend = [&](json::Value& record) {
        json::Value* const link = record.is_object() ? record.get_object().if_contains(member) : nullptr;
        if (!link || !link->is_string() || !link->get_string().starts_with(own)) return;
        *link = context_.address + std::string(link->get_string().subview(own.size() - 1));
    };
    mend(result);
    json::Value* const list = result.get_object().if_contains("list");
    if (list && list->is_array())
        for (json::Value& record : list->get_array()) mend(record);
    return json::Text({{"response", std::move(result)}});
}

void PlatformCall::Sleep(std::chrono::nanoseconds duration) const {
    base::Sleep(duration, context_.stop);
    // Turns a stop into an error, so that a caller waiting in a loop ends instead of going on to
    // its next step.
    if (context_.stop.stop_requested()) base::ThrowInternal("the agent was stopped");
}

}  // namespace agents
