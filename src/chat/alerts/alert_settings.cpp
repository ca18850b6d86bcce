/*
 * Reads and writes the alert row of a project, keeping its secrets encrypted in the database and
 * readable in memory. A save goes through the same Read as a query, lays the sent values over the
 * result, encrypts the secrets and stores the row. All of it happens within one Write, so a masked
 * secret is compared with the one that is stored at that moment.
 */
#include "chat/alerts/alert_settings.h"

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/text/values.h"

namespace chat {
namespace {

// Gives 1 or 0 whatever was sent: 2 becomes 1, while -1, null and the text "true" become 0.
void Take(const json::Value& value, std::int64_t& target) {
    target = (value.is_bool() && value.get_bool()) || (value.is_number() && value.to_number<double>() > 0);
}

void Take(const json::Value& value, std::string& target) {
    std::string text(value.get_string());
    // An empty text clears the field, and the mask of the present text leaves it alone.
    if (text.empty() || text != base::MaskApiKey(target)) target = std::move(text);
}

}  // namespace

void AlertSettings::Apply(const SentAlertOptions& sent, AlertOptions& options) {
    const json::Value values = json::ToValue(sent);
    // at() throws for a missing key, so both kinds of options must keep the same members.
    json::ForEachMember<AlertOptions>(
        [&](auto member) { Take(values.at(json::KeyOf<AlertOptions>(member.name)), options.*member.pointer); });
}

AlertSetting AlertSettings::GetAlertSetting(const std::string& project) {
    return databases_.OfProject(project).Read(
        [&](storage::Connection& connection) { return Read(connection, project); });
}

void AlertSettings::SetAlertSetting(const std::string& project, const SentAlertOptions& sent) {
    databases_.OfProject(project).Write([&](storage::Connection& connection) {
        AlertSetting row = Read(connection, project);
        Apply(sent, row);
        // Must follow Apply, which compares masks with readable secrets.
        for (const auto secret : AlertOptions::kSecrets) row.*secret = Encrypt(row.*secret);
        // An id of 0 marks the defaults that Read makes up for a project without a row.
        if (row.id == 0) connection.Insert(row);
        else connection.Save(row, "where id=?", row.id);
    });
}

AlertSetting AlertSettings::Read(storage::Connection& connection, const std::string& project) const {
    auto row = connection.Find<AlertSetting>("where project=?", project);
    if (!row) {
        AlertSetting setting;
        setting.project = project;
        setting.eventExecutionError = 1;
        return setting;
    }
    for (const auto secret : AlertOptions::kSecrets) Decrypt(project, (*row).*secret);
    return *std::move(row);
}

void AlertSettings::Decrypt(const std::string& project, std::string& secret) const {
    if (secret.empty()) return;
    try {
        secret = base::AesDecrypt(flag_.credentialKey, secret);
    } catch (const base::Error&) {
        // The secret becomes empty instead of failing the read, so the other settings can still be
        // used.
        base::log::Error("A secret in the alert settings of project {} can't be decrypted", project);
        secret.clear();
    }
}

std::string AlertSettings::Encrypt(const std::string& secret) const {
    return secret.empty() ? "" : base::AesEncrypt(flag_.credentialKey, secret);
}

}  // namespace chat
