#include "accounts/projects/configs.h"

namespace accounts {
namespace {

constexpr std::string_view kKeyboard = "keyboard_rpa";
constexpr std::string_view kSystem = "system";  // the user of the server's own marks

}  // namespace

void Configs::Set(storage::Connection& connection, const Config& config) {
    if (connection.Update<Config>("`value`=?, enabled=? where project=? and `user`=? and `key`=?", config.value,
                                  config.enabled, config.project, config.user, config.key) > 0)
        return;
    Config row = config;
    connection.Insert(row);
}

bool Configs::GetKeyboardRPAConfig() {
    return databases_.Main().Read([](storage::Connection& connection) {
        return connection.Count<Config>("where project='' and `user`=? and `key`=? and enabled=?", kSystem, kKeyboard,
                                        true) > 0;
    });
}

void Configs::AddOrUpdateKeyboardRPAConfig(bool enabled) {
    databases_.Main().Write([&](storage::Connection& connection) {
        Set(connection, {.user = std::string(kSystem), .key = std::string(kKeyboard), .enabled = enabled});
    });
}

bool Configs::HasExamplesImported() {
    return databases_.Main().Read([](storage::Connection& connection) {
        return connection.Count<Config>("where `key`=?", "import_examples") > 0;
    });
}

std::string Configs::GetMark(storage::Connection& connection, std::string_view key) {
    const auto mark = connection.Find<Config>("where project='' and `user`=? and `key`=?", kSystem, key);
    return mark ? mark->value : "";
}

void Configs::SetMark(storage::Connection& connection, const std::string& key, const std::string& value) {
    Set(connection, {.user = std::string(kSystem), .key = key, .value = value, .enabled = true});
}

}  // namespace accounts
