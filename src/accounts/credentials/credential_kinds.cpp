/*
 * Reads the kinds of credentials from an embedded JSON file and checks what somebody enters for
 * one of them. CheckedParameters copies the parameters, looks up the kind and runs the kind's own
 * check from kChecks, or else CheckRequired. The checks get the copy through Entered and may trim,
 * convert or fill in values there, so callers must go on with the returned object and not with
 * their own. The first failure throws, and then nothing is returned.
 */
#include "accounts/credentials/credential_kinds.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <re2/re2.h>

#include <algorithm>
#include <span>

#include "accounts/credentials/parameters.h"
#include "base/embedded.h"
#include "base/network/addresses.h"
#include "base/reason.h"
#include "base/text/values.h"

std::span<const base::EmbeddedFile> CredentialKindFile();

namespace accounts {
namespace {

void Require(bool condition, std::string_view otherwise) {
    if (!condition) throw base::Error(base::codes::kInvalidParams, std::string(otherwise));
}

// What somebody has entered for a credential.
struct Entered {
    const CredentialKind& kind;
    // A reference to the copy in CheckedParameters, so even the const Trim changes what is
    // returned.
    json::Object& parameters;
    const bool isHosted;

    template <class T>
    T Get(std::string_view key) const {
        // An absent key gives the empty value, "", 0 or false, so the checks needn't tell absent
        // from empty.
        T target{};
        if (const json::Value* const value = parameters.if_contains(key)) Take(*value, target);
        return target;
    }
    std::string Text(std::string_view key) const { return Get<std::string>(key); }
    std::int64_t Integer(std::string_view key) const { return Get<std::int64_t>(key); }
    // Also adds the key, as "", where it was absent.
    void Trim(std::string_view key) const { parameters[key] = base::Trim(Text(key)); }
};

void CheckRequired(const Entered& entered) {
    std::vector<std::string_view> required;
    for (const CredentialField& field : entered.kind.fields)
        if (field.IsRequired()) required.push_back(field.key);
    // One empty value is enough to fail, but the message names all the required keys: without a
    // host, smtp says "Host/Password should be set". A kind that requires nothing passes.
    if (std::ranges::none_of(required, [&](std::string_view key) { return entered.Text(key).empty(); })) return;
    const std::string& missing = entered.kind.missing;
    Require(false, missing.empty() ? fmt::format("{} should be set", fmt::join(required, "/")) : missing);
}

// A missing port reads as 0 and fails. The comparison is made in 64 bits, so 68842 isn't cut down
// to a valid port first.
void CheckPort(const Entered& entered, std::string_view otherwise = "invalid port") {
    const std::int64_t port = entered.Integer("port");
    Require(port > 0 && port <= 65535, otherwise);
}

void CheckSmtp(const Entered& entered) {
    static const re2::RE2 kAddress(R"([a-zA-Z0-9_.+-]+@[a-zA-Z0-9-]+\.[a-zA-Z0-9-.]+)");
    // Some servers, such as those of a company's own network, take mail without a login.
    Require(entered.Text("username").empty() || !entered.Text("password").empty(), entered.kind.missing);
    CheckRequired(entered);
    CheckPort(entered);
    const std::string from = entered.Text("from");
    if (!from.empty() && !re2::RE2::FullMatch(from, kAddress))
        base::ThrowInvalid("invalid smtp credential sender mail format:" + from,
                           base::OnPages("credentials.no_mail").With("value", from));
}

void CheckDatabase(const Entered& entered) {
    for (const char* key : {"connect-timeout", "read-timeout"}) {
        const json::Value* const value = entered.parameters.if_contains(key);
        // A timeout that is absent, no number or at most 0.1 becomes 60 instead of failing. So 0
        // and "5" both turn into 60.
        if (!value || !value->is_number() || value->to_number<double>() <= 0.1) entered.parameters[key] = 60;
    }
    CheckRequired(entered);
    CheckPort(entered);
    // Catches what the loop lets through: 0.5 is above 0.1 and stays, but is 0 as an integer.
    Require(entered.Integer("connect-timeout") > 0, "connect timeout should > 0");
    Require(entered.Integer("read-timeout") > 0, "read timeout should > 0");
}

void CheckSsh(const Entered& entered) {
    // Comes first, so that a host of nothing but blanks counts as missing and the address check
    // sees the bare text.
    entered.Trim("host");
    CheckRequired(entered);
    CheckPort(entered, "Port is invalid");
    const std::string host = entered.Text("host");
    Require(!entered.isHosted || (base::Ip2Long(host) != 0 && base::IsPublicAddress(host)), "Host is not public ip");
}

void CheckRedis(const Entered& entered) {
    // Counts the parameters, whatever their names. An empty "auth" is enough for the third, while
    // host and port alone get this message.
    Require(entered.parameters.size() >= 3, "invalid parameter, host/port/auth is required");
    CheckRequired(entered);
    CheckPort(entered);
}

// Checks key by key instead of calling CheckRequired, so the message names just the first one
// missing.
void CheckKafka(const Entered& entered) {
    Require(!entered.Text("brokers").empty(), "Brokers should be set");
    Require(!entered.Text("topic").empty(), "Topic should be set");
    Require(!entered.Text("group_id").empty(), "GroupId should be set");
}

void CheckDropbox(const Entered& entered) {
    // An extra parameter is refused, not ignored. A single one with the wrong name gets past the
    // count and fails in CheckRequired.
    Require(entered.parameters.size() == 1, "invalid parameters, access token is required");
    CheckRequired(entered);
}

void CheckTencentCloud(const Entered& entered) {
    Require(entered.parameters.size() == 2, "invalid parameter,SecretId/SecretKey is required");
    CheckRequired(entered);
}

void CheckOfficialAccount(const Entered& entered) {
    CheckRequired(entered);
    // What follows concerns the automatic reply, so without one its fields may be empty.
    if (!entered.Get<bool>("enable_reply_msg")) return;
    const std::string kind = entered.Text("msg_type");
    Require(kind != "text" || !entered.Text("text").empty(), "text is required");
    Require(kind != "image" || !entered.Text("image").empty(), "image is required");
    constexpr const char* kArticle[] = {"article_title", "article_description", "article_picurl", "article_url"};
    // One filled field of the four is enough for an article.
    Require(kind != "text+image" || std::ranges::any_of(kArticle, [&](auto key) { return !entered.Text(key).empty(); }),
            "article is required");
}

void CheckSearchKey(const Entered& entered) {
    entered.Trim("api_key");
    CheckRequired(entered);
}

void CheckLlmKey(const Entered& entered) {
    for (const char* name : {"api_key", "product"}) {
        json::Value* const value = entered.parameters.if_contains(name);
        // Absent, null and text values stay as they are, and a number becomes text, 42 to "42".
        // Others, such as true, are refused. A missing key is no error here.
        if (!value || value->is_null() || value->is_string()) continue;
        Require(value->is_number(), "invalid data");
        *value = json::Text(*value);
    }
}

// Their keys may be missing.
void CheckNothing(const Entered&) {}

// What the description of a kind doesn't tell. For all others, its required parameters must be there.
struct Check {
    std::string_view kind;
    void (*check)(const Entered&);
};
// A row replaces CheckRequired and doesn't add to it, so a check that needs the required
// parameters has to call it itself. Kinds without a row get CheckRequired.
constexpr Check kChecks[] = {
    {"smtp", CheckSmtp},
    {"mysql-config", CheckDatabase},
    {"database-config", CheckDatabase},
    {"ssh", CheckSsh},
    {"redis-auth", CheckRedis},
    {"kafka-auth", CheckKafka},
    {"dropbox-access-token", CheckDropbox},
    {"tencent-cloud-api-key", CheckTencentCloud},
    {"weixin-official-account", CheckOfficialAccount},
    {"yuanbao-apikey", CheckSearchKey},
    {"deepseek-apikey", CheckSearchKey},
    {"llm-apikey", CheckLlmKey},
    {"kimi-apikey", CheckNothing},
    {"qwen-apikey", CheckNothing},
    {"doubao-apikey", CheckNothing},
    {"openai-apikey", CheckNothing},
};

const CredentialKind* FindKind(std::string_view key) {
    // The pointer leads into the static list of CredentialKinds, so it stays valid after the
    // return.
    const auto kind = std::ranges::find(CredentialKinds(), key, &CredentialKind::key);
    return kind == CredentialKinds().end() ? nullptr : &*kind;
}

// Adds these fields to `all`. A name stands for those that several kinds share.
void Resolve(const json::Value& fields, const json::Object& shared, json::Array& all) {
    // Calls itself for a name, so a shared list may name others. The order is kept: a shared name
    // followed by a field gives the shared fields first. An unknown name throws.
    for (const json::Value& field : fields.as_array()) {
        if (field.is_string()) Resolve(shared.at(field.get_string()), shared, all);
        else all.push_back(field);
    }
}

}  // namespace

const std::vector<CredentialKind>& CredentialKinds() {
    // Parsed at the first call and kept; C++ lets only one thread do it while others wait. The
    // names are resolved before the conversion, since CredentialField is made from objects and not
    // from texts.
    static const auto kinds = [] {
        json::Value file = json::Parse(CredentialKindFile().front().bytes);
        for (json::Value& kind : file.at("kinds").as_array()) {
            json::Array fields;
            Resolve(kind.at("fields"), file.at("shared").as_object(), fields);
            kind.as_object()["fields"] = std::move(fields);
        }
        return json::To<std::vector<CredentialKind>>(file.at("kinds"));
    }();
    return kinds;
}

std::string_view CredentialTitle(std::string_view key) {
    const CredentialKind* const kind = FindKind(key);
    return kind ? kind->title : std::string_view();
}

json::Object CheckedParameters(std::string_view key, const json::Value& parameters, bool is_hosted) {
    // The order decides the message: null is "invalid input", 42 is "invalid data", and only an
    // object gets as far as the unknown kind.
    Require(!parameters.is_null(), "invalid input");
    Require(parameters.is_object(), "invalid data");
    const CredentialKind* const kind = FindKind(key);
    Require(kind != nullptr, "invalid credential template");
    json::Object checked = parameters.get_object();
    const auto* const own = std::ranges::find(kChecks, key, &Check::kind);
    (own == std::end(kChecks) ? CheckRequired : own->check)({*kind, checked, is_hosted});
    return checked;
}

}  // namespace accounts
