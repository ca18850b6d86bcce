/*
 * Looks up stored commands in the main database and returns them by value. Apart from GetKeywords,
 * the queries are bound to a project, so the id of another project's command finds nothing.
 * GetKeywords goes by workflow ids alone, which leaves it to the caller to pass only those that
 * may be seen.
 */
#include "chat/commands/command_lists.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace chat {

accounts::Page<ChatBot> CommandLists::GetChatbotList(const Filter& filter) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // Count and list share condition and values, so the total fits the pages. Limit and offset
        // must come last, as their placeholders do. The id settles the order of commands created
        // at the same time, which could otherwise change from page to page.
        const auto page = [&](const std::string& where, const auto&... values) {
            return accounts::Page<ChatBot>{.total = connection.Count<ChatBot>(where, values...),
                                           .list = connection.Select<ChatBot>(
                                               where + " order by create_at desc, id desc limit ? offset ?", values...,
                                               accounts::PageLimit(filter.limit), accounts::PageOffset(filter.offset))};
        };
        if (filter.keyword.empty()) return page("where project=? and bot=?", filter.project, filter.bot);
        // The queries name '!' as the escape character, so the pattern has to be escaped with the
        // same one.
        const std::string pattern = storage::Containing(filter.keyword);
        return page(
            "where project=? and (lower(name) like lower(?) escape '!' or lower(description) like lower(?) escape '!')",
            filter.project, pattern, pattern);
    });
}

std::vector<ChatBot> CommandLists::ChatbotList(const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<ChatBot>("where project=? order by enabled desc, id", project);
    });
}

std::optional<ChatBot> CommandLists::GetChatbot(const std::string& project, std::int64_t id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<ChatBot>("where id=? and project=?", id, project);
    });
}

std::optional<ChatBot> CommandLists::GetLatestChatBot(const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<ChatBot>("where project=? order by id desc limit 1", project);
    });
}

std::optional<ChatBot> CommandLists::GetChatBotByWorkflowId(const std::string& project, std::int64_t workflow_id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<ChatBot>("where workflow_id=? and project=?", workflow_id, project);
    });
}

std::map<std::int64_t, std::string> CommandLists::GetKeywords(const std::vector<std::int64_t>& workflow_ids) {
    std::map<std::int64_t, std::string> keywords;
    // An empty list would make "in ()", which is not valid in standard SQL.
    if (workflow_ids.empty()) return keywords;
    // The ids are integers and can stand in the query itself: 7 and 9 give "in (7,9)".
    const std::string where = fmt::format("where workflow_id in ({})", fmt::join(workflow_ids, ","));
    for (ChatBot& command :
         databases_.Main().Read([&](storage::Connection& connection) { return connection.Select<ChatBot>(where); }))
        keywords.emplace(command.workflowId, std::move(command.keyword));
    return keywords;
}

}  // namespace chat
