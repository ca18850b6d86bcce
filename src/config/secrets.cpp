/*
 * Settles the settings that a server may have to decide for itself at its first start, and keeps
 * them in conf/app.conf. Both public functions look first at what the flags hold, then at that
 * file, and only then decide something new. What is new goes through AddSettings, which rewrites
 * the file with the new lines on top and the unusable old ones commented out, so that the next
 * start reads the same values back.
 */
#include "config/secrets.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/files/files.h"
#include "config/ini.h"

namespace config {
namespace {

struct Secret {
    const char* key;
    std::string CmdFlag::*member;
    std::size_t length;
    bool guards_stored_data;  // a new value would make the stored data unreadable
};

constexpr Secret kSecrets[] = {
    {"InitPassword", &CmdFlag::initPassword, 12, false},
    {"Salt", &CmdFlag::salt, 11, true},
    {"CredentialKey", &CmdFlag::credentialKey, 16, true},
    {"EmailApprovalLinkKey", &CmdFlag::emailApprovalLinkKey, 8, false},
};

bool IsGiven(std::string_view value) { return !value.empty(); }
bool IsSwitch(std::string_view value) { return ReadSwitch(value).has_value(); }

// Puts lines at the top of the file, since those at its end would belong to its last section. A line further below
// counts more, so those with the same key whose value can't be used become comments.
void AddSettings(const std::string& program_folder, const std::string& lines, bool (*is_usable)(std::string_view)) {
    const std::string path = SecretsFile(program_folder);
    const std::string before = base::ReadFile(path).value_or("");
    const SettingsFile added(lines);
    std::string text = lines + (before.empty() ? "" : "\n");
    for (std::size_t at = 0; at < before.size();) {
        // Takes the line break along. In a last line without one, find gives npos and the minimum
        // is size - 1, so `end` becomes the size and the loop ends.
        const std::size_t end = std::min(before.find('\n', at), before.size() - 1) + 1;
        const std::string_view line = std::string_view(before).substr(at, end - at);
        // Each line is parsed alone, so its section isn't known here and an unusable value is
        // commented out in whichever section it stands. Lines without a key aren't visited and
        // stay as they are.
        ForEachIniLine(line, [&](std::string_view, std::string_view key, std::string_view value) {
            if (!added.Get("", key).empty() && !is_usable(value)) text += "# ";
        });
        text += line;
        at = end;
    }
    base::MakeFolder(program_folder + "/conf", 0700);
    base::WriteFileSafely(path, text, 0600);
}

}  // namespace

std::string SecretsFile(const std::string& program_folder) { return program_folder + "/conf/app.conf"; }

void CompleteSecrets(CmdFlag& flag, const std::string& program_folder, bool has_users) {
    const std::string path = SecretsFile(program_folder);
    const std::string before = base::ReadFile(path).value_or("");
    const SettingsFile kept(before);
    std::string drawn;
    for (const Secret& secret : kSecrets) {
        std::string& value = flag.*secret.member;
        // A value that the flags already have wins over the file.
        if (value.empty()) value = kept.Get(flag.runMode, secret.key);
        if (!value.empty()) continue;
        // A first password has a use only where the first account is made.
        if (secret.member == &CmdFlag::initPassword && (has_users || (flag.IsCluster() && !flag.HasSchedulingRole())))
            continue;
        // The checks come before the drawing, and the file is written after the loop, so an
        // exception leaves it untouched. The flags may be partly filled by then.
        if (flag.IsCluster())
            throw base::Error(base::codes::kInternal,
                              fmt::format("the setting {} is missing in {}: in a cluster every process needs the same "
                                          "one, of {} characters",
                                          secret.key, path, secret.length));
        if (has_users && secret.guards_stored_data)
            throw base::Error(base::codes::kInternal,
                              std::string("the setting ") + secret.key + " is missing in " + path +
                                  ", and the accounts in the database need the one that they were made with");
        value = base::GetRandomString(secret.length);
        drawn += std::string(secret.key) + " = " + value + "\n";
    }
    // Holds for given values too, not just for drawn ones, which have the right length from
    // kSecrets.
    if (flag.credentialKey.size() != 16)
        throw base::Error(base::codes::kInternal, "the setting CredentialKey must have 16 characters");
    if (flag.emailApprovalLinkKey.size() != 8)
        throw base::Error(base::codes::kInternal, "the setting EmailApprovalLinkKey must have 8 characters");
    // With nothing drawn the file isn't rewritten.
    if (drawn.empty()) return;
    AddSettings(program_folder,
                "# Drawn at the first start. Keep Salt and CredentialKey: without them no password and no "
                "credential in the database can be read.\n" +
                    drawn,
                IsGiven);
}

void SettleScriptUser(CmdFlag& flag, const std::string& program_folder, bool is_first_start,
                      const std::function<bool()>& is_possible) {
    constexpr const char* kKey = "EnableScriptUser";
    if (flag.namesScriptUser) return;
    const SettingsFile kept(base::ReadFile(SecretsFile(program_folder)).value_or(""));
    // An unreadable value such as "sure" counts as no decision, just like a missing one.
    if (const auto decided = ReadSwitch(kept.Get(flag.runMode, kKey))) {
        flag.enableScriptUser = *decided;
        return;
    }
    // `is_possible` is asked last, and only at a first start. A no isn't written down: later
    // starts aren't first ones, so they leave the flag as it is without asking.
    if (!is_first_start || !is_possible()) return;
    flag.enableScriptUser = true;
    // IsSwitch, unlike IsGiven, also comments out a value that is there but can't be read. Left in
    // place further below, it would count more than the new line.
    AddSettings(program_folder,
                fmt::format("# The server runs as root, and people's scripts must not.\n{} = true\n", kKey), IsSwitch);
}

}  // namespace config
