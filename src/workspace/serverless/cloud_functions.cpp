/*
 * Manages and invokes functions at the cloud service by sending named actions through one API
 * client, with the installation's namespace added to the requests. A function is created or given
 * new code, then polled until the service reports it as active, and only then invoked. Refusals by
 * the service are told apart by their reason: some mean that the wanted state already exists,
 * others that something has to be created first. No state is kept here about which functions
 * exist, so such questions go to the service.
 */
#include "workspace/serverless/cloud_functions.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/sleep.h"
#include "config/settings.h"

namespace workspace {
namespace {

// The field names are the keys in the service's JSON, so renaming one breaks the reading of
// answers.
struct Result {
    std::string retMsg;
    std::string errMsg;
};
BOOST_DESCRIBE_STRUCT(Result, (), (retMsg, errMsg))

struct Answer {
    std::optional<Result> result;
};
BOOST_DESCRIBE_STRUCT(Answer, (), (result))

// The service gives a text within quotes, with its escapes.
std::string WithoutQuotes(std::string text) {
    // Parsing comes first because it resolves escapes: "a\nb" within quotes becomes two lines.
    // JSON that isn't a string, such as 12 or {"a":1}, falls through to the trimming below.
    try {
        const json::Value value = json::Parse(text);
        if (value.is_string()) return std::string(value.get_string());
    } catch (const base::Error&) {
        // No JSON: taken as it is.
    }
    // Trims quotes at both ends and leaves those in between. For a text of nothing but quotes the
    // search gives npos, and npos + 1 wraps to 0, so everything is erased; the second search then
    // finds npos again, which min turns into 0.
    text.erase(std::min(text.find_last_not_of('"') + 1, text.size()));
    text.erase(0, std::min(text.find_first_not_of('"'), text.size()));
    return text;
}

}  // namespace

// The settings are held by reference and have to outlive this object.
CloudFunctions::CloudFunctions(http::Client& client, const config::CmdFlag& settings)
    : settings_(settings),
      api_(client, {.name = "scf", .version = "2018-04-16", .url = settings.scfApiUrl, .region = "ap-hongkong"},
           {.id = settings.qcloudSecretId, .secret = settings.qcloudSecretKey}) {}

bool CloudFunctions::AreOn() const { return settings_.enableServerless; }

// Replaces a "Namespace" that the parameters may already hold.
json::Object CloudFunctions::WithNamespace(json::Object parameters) const {
    parameters["Namespace"] = settings_.scfNameSpace;
    return parameters;
}

void CloudFunctions::CreateScfNameSpace(std::stop_token stop) const {
    if (!AreOn()) return;
    const std::string& name = settings_.scfNameSpace;
    try {
        api_.Send("CreateNamespace", {{"Namespace", name}}, std::chrono::seconds(60), std::move(stop));
        base::log::Info("create scf namespace:{} success", name);
    } catch (const http::CloudRefusal& refusal) {
        // This reason means that the namespace is there already, which is the state wanted, so it
        // isn't logged as an error.
        if (refusal.Reason() != "ResourceInUse.Namespace")
            base::log::Error("create scf namespace:{} error:{}", name, refusal.what());
    } catch (const base::Error& error) {
        base::log::Error("create scf namespace:{} error:{}", name, error.what());
    }
}

// The archive travels as Base64 within the JSON request, which makes it about a third larger: 3
// bytes become 4 characters.
bool CloudFunctions::CreateFunction(const std::string& name, std::string_view archive, const std::string& runtime,
                                    std::int64_t timeout, const std::stop_token& stop) const {
    const json::Object request = WithNamespace({{"FunctionName", name},
                                                {"Code", {{"ZipFile", base::Base64(archive)}}},
                                                {"AutoCreateClsTopic", "FALSE"},
                                                {"Runtime", runtime},
                                                {"Timeout", timeout}});
    const auto send = [&] { api_.Send("CreateFunction", request, std::chrono::seconds(60), stop); };
    try {
        send();
    } catch (const http::CloudRefusal& refusal) {
        // An existing function is an answer and not a failure: the caller decides whether to
        // update its code.
        if (refusal.Reason() == "ResourceInUse.Function") return false;
        if (refusal.Reason() != "ResourceNotFound.Namespace") throw;
        // The service may have been out of reach when this server started.
        CreateScfNameSpace(stop);
        // Sent once more only. A refusal now goes to the caller whatever its reason, because the
        // handler above doesn't cover its own body.
        send();
    }
    return true;
}

void CloudFunctions::UpdatePython36Function(const std::string& name, std::string_view archive,
                                            const std::stop_token& stop) const {
    api_.Send("UpdateFunctionCode",
              WithNamespace(
                  {{"FunctionName", name}, {"Code", {{"ZipFile", base::Base64(archive)}}}, {"CodeSource", "ZipFile"}}),
              std::chrono::seconds(60), stop);
}

CloudFunctions::Info CloudFunctions::GetFunctionInfo(const std::string& name, const std::stop_token& stop) const {
    return json::To<Info>(api_.Send("GetFunction", WithNamespace({{"FunctionName", name}, {"ShowCode", "FALSE"}}),
                                    std::chrono::seconds(60), stop));
}

// Any refusal counts as absence, while other errors, such as a service out of reach, go to the
// caller.
bool CloudFunctions::Has(const std::string& name, const std::stop_token& stop) const {
    try {
        GetFunctionInfo(name, stop);
        return true;
    } catch (const http::CloudRefusal&) {
        return false;
    }
}

bool CloudFunctions::IsActive(const std::string& name, const std::stop_token& stop) const {
    try {
        return GetFunctionInfo(name, stop).status == "Active";
    } catch (const base::Error& error) {
        // An error counts as "not yet", so that one failed question doesn't end the polling in
        // WaitUntilActive.
        base::log::Debug("the state of the cloud function {}: {}", name, error.what());
        return false;
    }
}

void CloudFunctions::WaitUntilActive(const std::string& name, const std::stop_token& stop) const {
    // By the clock: a silent service takes a minute for each answer.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    // Sleeps before the first question, and looks at the stop first so that a canceled deployment
    // sends no more requests. With quick answers there are at most about 60 questions in 30
    // seconds; when the first answer takes a minute, there is just that one.
    do base::Sleep(std::chrono::milliseconds(500), stop);
    while (!stop.stop_requested() && !IsActive(name, stop) && std::chrono::steady_clock::now() < end);
    // Running out of time returns normally, but a stop has to throw, or callers would go on to
    // record a deployment that was cut off.
    if (stop.stop_requested()) base::ThrowInternal("the deployment was canceled");
}

CloudFunctions::Invocation CloudFunctions::InvokeFunction(const std::string& name, const json::Object& event,
                                                          std::chrono::seconds timeout,
                                                          const std::stop_token& stop) const {
    // The event is sent as JSON text within the JSON request, not as a nested object.
    const auto answer = json::To<Answer>(
        api_.Send("InvokeFunction",
                  WithNamespace({{"FunctionName", name}, {"Qualifier", "$LATEST"}, {"Event", json::Text(event)}}),
                  timeout, stop));
    if (!answer.result) base::ThrowInternal("the cloud function's answer holds no result");
    return {.returned = WithoutQuotes(answer.result->retMsg), .error = answer.result->errMsg};
}

CloudFunctions::Invocation CloudFunctions::InvokeFunction(const std::string& name, const json::Object& event,
                                                          std::chrono::seconds timeout, const std::stop_token& stop,
                                                          const std::function<void()>& create) const {
    try {
        return InvokeFunction(name, event, timeout, stop);
    } catch (const http::CloudRefusal& refusal) {
        // One that another run has just created may have become ready since.
        if (refusal.Reason() != "FailedOperation.FunctionStatusError" && IsActive(name, stop)) throw;
    }
    create();
    // A failure of this second attempt goes to the caller, so `create` runs at most once per call.
    return InvokeFunction(name, event, timeout, stop);
}

// 2 to 60 letters, digits, "-" and "_", with a letter in front and none of the marks at the end.
std::string CloudFunctions::NameOf(const std::string& wanted) {
    const auto is_letter = [](unsigned char c) { return c < 0x80 && std::isalpha(c); };
    const auto fits = [&](unsigned char c) { return is_letter(c) || std::isdigit(c) || c == '-' || c == '_'; };
    // The size is tested first because front() and back() need a text that isn't empty. A name
    // like "demo_7_run" passes and is kept, while "7_demo" starts with a digit and becomes "f_"
    // and its MD5, which fits the rule and is the same for the same name.
    const bool is_valid = wanted.size() >= 2 && wanted.size() <= 60 && is_letter(wanted.front()) &&
                          wanted.back() != '-' && wanted.back() != '_' && std::ranges::all_of(wanted, fits);
    return is_valid ? wanted : "f_" + base::MD5(wanted);
}

}  // namespace workspace
