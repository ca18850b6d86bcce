#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace triggers {

// What a workflow gets of a syslog message. A part that isn't there is empty.
struct SyslogMessage {
    std::string facility;
    std::string severity;
    std::string timestamp;  // as it was sent
    std::string hostname;
    std::string program;
    std::string message;
    std::string rawMessage;
    std::string sourceIp;  // with the port

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(SyslogMessage, (),
                      (facility, severity, timestamp, hostname, program, message, rawMessage, sourceIp))

// Splits a message of RFC 5424, or of RFC 3164, also with a time stamp of RFC 3339. Any other text is read as far as it
// fits, and is always whole in `rawMessage`.
SyslogMessage ParseSyslogMessage(std::string_view text, std::string_view source);

// What messages call it: "err" for "error" or "ERR". "" for a name that none bears.
std::string FacilityNamed(std::string_view name);
std::string SeverityNamed(std::string_view name);

}  // namespace triggers
