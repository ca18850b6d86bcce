#include "agents/sessions/session_titles.h"

#include <gtest/gtest.h>

namespace agents {
namespace {

TEST(SessionTitlesTest, OnlyTheTitleIsLeft) {
    const std::pair<const char*, const char*> cases[] = {
        {"Title: \"My plan\".", "My plan"},
        {"\n\n## **Monthly report**\nIt names the task.", "Monthly report"},
        {"会话标题：“整理周报。”", "整理周报"},
        {"Backup: nightly", "Backup: nightly"},
        {"\"...\"", ""},
        {"Learning C#", "Learning C#"},
        {"**Implement A***", "Implement A*"},
        {"Fix login (SSO)", "Fix login (SSO)"},
        {"【修复登录（SSO）】", "修复登录（SSO）"},
        {"(old) or (new)", "(old) or (new)"},
        {"Compare prices of three hotels and book one", "Compare prices of three hotels"},
        {"Compare hotels, trains, flights and more", "Compare hotels, trains"},
        {"Excel abcdefghijklmnopqrstuvwxyzabcdefghij", "Excel abcdefghijklmnopqrstuvwx"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(CleanSessionTitle(text), expected);
}

}  // namespace
}  // namespace agents
