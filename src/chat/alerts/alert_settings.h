#pragma once

#include <string>

#include "chat/alerts/alert_setting.h"
#include "config/settings.h"
#include "storage/database.h"

namespace chat {

// The alert settings of the projects. What goes in and out has readable secrets.
class AlertSettings {
public:
    AlertSettings(storage::Databases& databases, const config::CmdFlag& flag) : databases_(databases), flag_(flag) {}

    // Without a row, failed runs are to be told, but no channel is on.
    AlertSetting GetAlertSetting(const std::string& project);
    void SetAlertSetting(const std::string& project, const SentAlertOptions& sent);

    // Takes over what people have sent. A masked secret stands for the one that is there.
    static void Apply(const SentAlertOptions& sent, AlertOptions& options);

private:
    AlertSetting Read(storage::Connection& connection, const std::string& project) const;
    void Decrypt(const std::string& project, std::string& secret) const;
    std::string Encrypt(const std::string& secret) const;

    storage::Databases& databases_;
    const config::CmdFlag& flag_;
};

}  // namespace chat
