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

    // Without a row: no channel is on.
    AlertSetting GetAlertSetting(const std::string& project);
    // `values` by their JSON keys, of which absent ones change nothing; see Apply.
    void SetAlertSetting(const std::string& project, const json::Object& values);

    // Takes over what people sent. Switches are on for `true` and for numbers above 0. A masked secret stands for the
    // one that is there.
    static void Apply(const json::Object& values, AlertOptions& options);

private:
    AlertSetting Read(storage::Connection& connection, const std::string& project) const;
    void Decrypt(const std::string& project, std::string& secret) const;
    std::string Encrypt(const std::string& secret) const;

    storage::Databases& databases_;
    const config::CmdFlag& flag_;
};

}  // namespace chat
