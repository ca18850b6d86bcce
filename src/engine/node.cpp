#include "engine/node.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>

#include "base/json_structure.h"
#include "base/log.h"
#include "base/values.h"
#include "engine/number.h"

namespace engine {

std::string Settings::Text(std::string_view key) const {
    const json::Value* value = Find(key);
    if (!value || value->is_null()) return {};
    return value->is_string() ? std::string(value->get_string()) : json::Text(*value);
}

std::string Settings::Trimmed(std::string_view key) const { return std::string(base::Trim(Text(key))); }

double Settings::Number(std::string_view key) const {
    const json::Value* value = Find(key);
    if (!value) return 0;
    if (value->is_number()) return value->to_number<double>();
    return value->is_string() ? ToNumber(value->get_string()).value_or(0) : 0;
}

std::int64_t Settings::Integer(std::string_view key) const {
    const json::Value* value = Find(key);
    if (value && value->is_int64()) return value->get_int64();
    const double number = std::trunc(Number(key));
    if (std::isnan(number)) return 0;
    if (number >= 9.2e18) return std::numeric_limits<std::int64_t>::max();
    if (number <= -9.2e18) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(number);
}

bool Settings::Flag(std::string_view key) const {
    const json::Value* value = Find(key);
    return value && (value->is_bool() ? value->get_bool() : Text(key) == "true");
}

json::Value BaseApp::TriggerData() const {
    return StrToJsonObj(Execution().IsTest() ? Settings().Text("debug_data") : Execution().Record().triggerData);
}

std::stop_token BaseApp::StopToken() const {
    const std::lock_guard lock(Execution().mutex);
    return Execution().StopToken();
}

void BaseApp::Refuse(std::string_view reason) const {
    throw base::Error(base::codes::kInvalidParams,
                      fmt::format("App Name:{},Template: {},error:{}", App().name, App().template_, reason));
}

std::string BaseApp::Tagged(std::string_view message) const {
    return fmt::format("[{}] [Template:{},Index:{},InstId:{},Name:{}] {}", Execution().Uid(), App().template_,
                       Instance().index, App().instId, App().name, message);
}

void BaseApp::Debug(std::string_view message) const {
    if (base::log::Enabled(base::log::Level::Debug)) base::log::Write(base::log::Level::Debug, Tagged(message));
}
void BaseApp::Info(std::string_view message) const {
    if (base::log::Enabled(base::log::Level::Info)) base::log::Write(base::log::Level::Info, Tagged(message));
}
void BaseApp::Warn(std::string_view message) const { base::log::Write(base::log::Level::Warning, Tagged(message)); }
void BaseApp::Error(std::string_view message) const { base::log::Write(base::log::Level::Error, Tagged(message)); }

json::Value StrToJsonObj(std::string text) {
    auto structure = json::ParseStructure(text);
    return structure ? *std::move(structure) : json::Value(text);
}

}  // namespace engine
