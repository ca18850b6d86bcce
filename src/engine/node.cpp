/*
 * Reads a node's settings leniently and gives a node's step locked access to the run it works in.
 * `Settings` turns one JSON value into text, number, flag or list, and its other readings build on
 * `Find` and `Text`. The `BaseApp` members that read or change what branches share take the run's
 * mutex for the length of the call, so a node must not hold that lock when it calls them. Text
 * from outside, such as trigger data, becomes JSON through `StrToJsonObj`.
 */
#include "engine/node.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>

#include "base/crypto/crypto.h"
#include "base/json/json_structure.h"
#include "base/log/log.h"
#include "base/network/addresses.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "engine/number.h"
#include "engine/parameters/parameters.h"
#include "engine/parameters/path.h"
#include "runs/records/week.h"

namespace engine {
namespace {

// An expression gives a list as its text.
void AddTexts(const json::Value& value, std::vector<std::string>& texts) {
    // Nested lists are flattened: the text `["a", [" b "]]` gives "a" and "b". A text that holds
    // an object is no list, so it stays one element, trimmed but otherwise as written.
    const auto given = value.is_string() ? json::ParseStructure(value.get_string()) : std::nullopt;
    if (const json::Array* list = (given ? *given : value).if_array())
        for (const json::Value& element : *list) AddTexts(element, texts);
    else texts.emplace_back(base::Trim(TextOf(value)));
}

std::optional<json::Value> Filled(std::string_view key, const Scope& scope) {
    // The lock covers only the parsing. The function it returns is called after the unlock, when
    // other branches may already be changing the run.
    std::unique_lock lock(scope.run.mutex);
    const auto fill = ParseAppParameter(key, scope);
    lock.unlock();
    return fill ? std::optional(fill()) : std::nullopt;
}

}  // namespace

// Absent and null both give "". A string comes without its JSON quotes, anything else as JSON
// text, so 5 gives "5" and true gives "true".
std::string Settings::Text(std::string_view key) const {
    const json::Value* value = Find(key);
    if (!value || value->is_null()) return {};
    return value->is_string() ? std::string(value->get_string()) : json::Text(*value);
}

std::string Settings::Trimmed(std::string_view key) const { return std::string(base::Trim(Text(key))); }

double Settings::Number(std::string_view key) const {
    const json::Value* value = Find(key);
    if (value && value->is_number()) return value->to_number<double>();
    const std::string text = Trimmed(key);
    const auto number = ToNumber(text);
    // While expressions are still unfilled, a text that is no number counts as 0 instead of
    // throwing. The message cuts a long text to 1000 characters.
    if (!number && !text.empty() && are_filled_)
        base::ThrowInvalid(fmt::format("{} is no number: {:.1000}", key, text),
                           base::Because("no_number").At(key).With("value", text));
    return number.value_or(0);
}

std::int64_t Settings::Integer(std::string_view key) const {
    const json::Value* value = Find(key);
    // Whole numbers skip the way through double, which is exact only up to 2^53: 9007199254740993
    // would come back as 9007199254740992.
    if (value && value->is_int64()) return value->get_int64();
    const double number = std::trunc(Number(key));
    if (std::isnan(number)) return 0;
    // Casting a double outside the range of int64 is undefined, so values from 9.2e18 on, just
    // below 2^63, are set to the limit. Fractions are cut towards zero before: "2.9" gives 2 and
    // "-2.9" gives -2.
    if (number >= 9.2e18) return std::numeric_limits<std::int64_t>::max();
    if (number <= -9.2e18) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(number);
}

bool Settings::Flag(std::string_view key) const {
    const json::Value* value = Find(key);
    // The comparison is exact: "True", " true" and the number 1 all count as false.
    return value && (value->is_bool() ? value->get_bool() : Text(key) == "true");
}

std::vector<std::string> Settings::Texts(std::string_view key) const {
    std::vector<std::string> texts;
    const json::Value* value = Find(key);
    if (const json::Array* list = value ? value->if_array() : nullptr)
        for (const json::Value& element : *list) texts.push_back(TextOf(element));
    return texts;
}

std::vector<std::string> Settings::AllTexts(std::string_view key) const {
    std::vector<std::string> texts;
    // A text that isn't empty also proves that the key exists and isn't null, so the result of
    // `Find` can be dereferenced here.
    if (!Text(key).empty()) AddTexts(*Find(key), texts);
    return texts;
}

json::Value BaseApp::TriggerData() const {
    return StrToJsonObj(Execution().IsTest() ? Settings().Text("debug_data") : Execution().Record().triggerData);
}

std::stop_token BaseApp::StopToken() const {
    // A token given in the setup needs no lock; the run's own is fetched under it.
    if (setup_.stop.stop_possible()) return setup_.stop;
    const std::lock_guard lock(setup_.run.mutex);
    return setup_.run.StopToken();
}

std::vector<std::string> BaseApp::ValuesOf(const workflows::Template& text) const {
    const std::lock_guard lock(setup_.run.mutex);
    // The namespace is needed, since the member of the same name hides the free function.
    return engine::ValuesOf(text, {.run = setup_.run, .instance = setup_.instance, .environment = setup_.environment});
}

std::vector<Found> BaseApp::FoundValuesOf(const workflows::Template& text) const {
    const std::lock_guard lock(setup_.run.mutex);
    return engine::FoundValuesOf(text,
                                 {.run = setup_.run, .instance = setup_.instance, .environment = setup_.environment});
}

std::vector<FilledText> BaseApp::FileNames(std::string_view key) const {
    const std::lock_guard lock(setup_.run.mutex);
    return FilledTextsOf(key, {.run = setup_.run, .instance = setup_.instance, .environment = setup_.environment});
}

FilledText BaseApp::FileName(std::string_view key) const {
    std::vector<FilledText> names = FileNames(key);
    // No name is no error here: the result still carries the key of its setting, but no text.
    if (names.empty()) return {.setting = std::string(key)};
    if (names.size() > 1)
        base::ThrowInvalid(fmt::format("this is a list of {} files, and only one can be taken", names.size()),
                           base::Because("several_files").At(key).With("count", std::to_string(names.size())));
    return std::move(names.front());
}

std::optional<json::Value> BaseApp::WithOffsets(std::string_view key) const {
    // `Filled` locks the run itself, so no lock is taken here, nor in `WithMissingMarked`.
    return Filled(
        key, {.run = setup_.run, .instance = setup_.instance, .environment = setup_.environment, .withOffsets = true});
}

std::optional<json::Value> BaseApp::WithMissingMarked(std::string_view key, std::string_view mark) const {
    return Filled(key,
                  {.run = setup_.run, .instance = setup_.instance, .environment = setup_.environment, .missing = mark});
}

void BaseApp::SetRunOutput(std::string output) const {
    const std::lock_guard lock(setup_.run.mutex);
    // A later call replaces the output of an earlier one.
    setup_.run.output = std::move(output);
    setup_.run.hasAnswered = true;
    setup_.run.MarkDirty();
}

void BaseApp::SetVariable(runs::LocalVariableInst variable) const {
    const std::lock_guard lock(setup_.run.mutex);
    setup_.run.SetVariable(std::move(variable));
}

void BaseApp::SetParameter(std::string_view key, json::Value value) const {
    const std::lock_guard lock(setup_.run.mutex);
    std::optional<json::Object>& parameters = setup_.instance.parameters;
    // The first change copies all of the node's parameters into the instance. Without that, the
    // instance would show only the changed key; the definition's own stay as they are.
    if (!parameters) parameters = Node().parameters;
    (*parameters)[key] = std::move(value);
}

std::string BaseApp::Token() const {
    const std::lock_guard lock(setup_.run.mutex);
    std::string& token = setup_.instance.triggerToken;
    // The week says which table holds the instance; the rest is a secret that only the node gives out.
    if (token.empty()) token = runs::Week::OfRun(Execution().Uid()).Text() + base::RandomHex(13);
    // Later calls give the same token, so one that was already handed out still fits. The copy is
    // made before the lock is released.
    return token;
}

std::optional<std::string> BaseApp::Answer() const {
    const std::lock_guard lock(setup_.run.mutex);
    // An empty answer is still an answer: only `answered` tells it from none.
    return setup_.instance.answered ? std::optional(setup_.instance.triggerData) : std::nullopt;
}

void BaseApp::Refuse(std::string_view message, base::Reason reason) const {
    // Without a reason of its own, the refusal quotes its message as the reason.
    if (reason.empty()) reason = base::Because("other").Quoting(message);
    base::ThrowInvalid(fmt::format("App Name:{},Template: {},error:{}", App().name, App().template_, message),
                       std::move(reason));
}

void BaseApp::Log(base::log::Level level, std::string_view message) const {
    static const std::string local_ip = base::GetLocalIpV4();
    // Checked before formatting, so a message below the level costs little.
    if (!base::log::Enabled(level)) return;
    base::log::Write(level,
                     fmt::format("[{}] [Template:{},Index:{},InstId:{},Name:{}] {} ## [{}]", Execution().Uid(),
                                 App().template_, Instance().index, App().instId, App().name, local_ip, message));
}

void BaseApp::Debug(std::string_view message) const { Log(base::log::Level::Debug, message); }
void BaseApp::Info(std::string_view message) const { Log(base::log::Level::Info, message); }
void BaseApp::Warn(std::string_view message) const { Log(base::log::Level::Warning, message); }
void BaseApp::Error(std::string_view message) const { Log(base::log::Level::Error, message); }

json::Value StrToJsonObj(std::string_view text) {
    // Handled before parsing, because the fallback at the end would give the text "null" instead
    // of the JSON value.
    if (base::Trim(text) == "null") return nullptr;
    auto structure = json::ParseStructure(text);
    // A program may print letters in another encoding: only these are lost.
    if (!structure && !base::IsUtf8(text)) structure = json::ParseStructure(base::ToUtf8(text));
    // What is no structure comes back as the original text, not as its UTF-8 conversion.
    return structure ? *std::move(structure) : json::Value(text);
}

}  // namespace engine
