/*
 * Keeps the documentation and InitEnv in step by parsing the rows of the settings tables. One test
 * runs InitEnv on a file and an environment that only record what they are asked for, and compares
 * the names both ways. The other sets each documented default explicitly and expects the same
 * CmdFlag as without it.
 */
#include <gtest/gtest.h>

#include <regex>
#include <set>

#include "base/files/files.h"
#include "config/settings.h"

// Checks the tables of docs/settings.md against what InitEnv reads.
namespace {

struct Row {
    std::string key;
    std::string variable;
    std::string byDefault;
};

std::vector<Row> DocumentedRows() {
    const std::string text = base::ReadFile("docs/settings.md").value();
    // Each of the first three cells may be blank or hold one text in backquotes, and a description
    // must follow. Headings without backquotes and separator lines therefore don't match.
    const std::regex row(R"(\n\|(?: `(\w+)`)? \|(?: `(\w+)`)? \|(?: `([^`]+)`)? \| \S)");
    std::vector<Row> rows;
    for (auto match = std::sregex_iterator(text.begin(), text.end(), row); match != std::sregex_iterator(); ++match)
        rows.push_back({(*match)[1], (*match)[2], (*match)[3]});
    return rows;
}

// An empty file that notes which keys are looked up.
struct RecordingFile : config::SettingsFile {
    // Answering with nothing makes Text go on to the environment, so one run records both kinds of
    // names.
    std::string Get(std::string_view, std::string_view key) const override {
        keys.emplace(key);
        return {};
    }
    // Mutable because Get is const.
    mutable std::set<std::string> keys;
};

TEST(SettingsDocument, NamesEveryKeyAndVariable) {
    const RecordingFile file;
    std::set<std::string> variables;
    config::InitEnv(file, [&](const char* name) {
        variables.insert(name);
        return std::string();
    });

    std::set<std::string> documented_keys, documented_variables;
    for (const Row& row : DocumentedRows()) {
        if (!row.key.empty()) documented_keys.insert(row.key);
        if (!row.variable.empty()) documented_variables.insert(row.variable);
    }
    EXPECT_EQ(documented_keys, file.keys);
    EXPECT_EQ(documented_variables, variables);
}

TEST(SettingsDocument, ItsDefaultsChangeNothing) {
    const auto load = [](const std::string& text) {
        return config::InitEnv(config::SettingsFile(text), [](const char*) { return std::string(); });
    };
    for (const Row& row : DocumentedRows()) {
        if (row.key.empty() || row.byDefault.empty()) continue;
        // Some keys count only with MySQL or on the hosted service.
        const std::string others = row.key == "DbDriver" ? "" : "DbDriver=mysql\nHostedDomains=localhost\n";
        // Both sides share the same other settings, so only the documented default can make a
        // difference. The comparison includes the list of unusable keys, so a default that InitEnv
        // rejects fails too.
        EXPECT_TRUE(load(others + row.key + "=" + row.byDefault) == load(others))
            << row.key << " doesn't default to " << row.byDefault;
    }
}

}  // namespace
