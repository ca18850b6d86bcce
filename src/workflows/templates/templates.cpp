/*
 * Lists workflow templates from a service and keeps copies of them in the database, which answer
 * when there is no service or it fails. A page from the service is also handed to a worker, which
 * fetches the details of new or changed templates and stores them. The md5 in the local row
 * decides whether a template is fetched. One flag, shared by requests and worker, lets in a new
 * page only when the jobs of the last one are gone.
 */
#include "workflows/templates/templates.h"

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include <algorithm>

#include "base/log/log.h"

namespace workflows {
namespace {

WorkflowTemplateDesc Describe(const WorkflowTemplateItem& row) {
    WorkflowTemplateDesc desc{row};
    // boost::split makes one empty entry of an empty text, so an empty column is left alone; "a,b"
    // gives two entries.
    if (!row.appTemplates.empty()) boost::split(desc.appTemplates, row.appTemplates, boost::is_any_of(","));
    return desc;
}

}  // namespace

Templates::Page Templates::GetWorkflowTemplateList(const TemplateQuery& query) {
    if (!service_.Exists()) return {GetLocalList(query)};
    Page page;
    try {
        page = {service_.List(query)};
    } catch (const base::Error&) {
        // Only a service that exists but fails sets the flag; without a service the local list is
        // the normal answer.
        return {GetLocalList(query), true};
    }
    Copy(page.list);
    return page;
}

// One page at a time, however often people list: what is left out comes with a later list.
void Templates::Copy(const std::vector<WorkflowTemplateDesc>& listed) {
    if (is_copying_.exchange(true)) return;
    // Each job holds a copy of this pointer, whose deleter frees nothing but resets the flag when
    // the last copy goes. So the flag also falls back when the list is empty.
    const std::shared_ptr<void> end(this, [this](void*) { is_copying_ = false; });
    // A job for each, since the end of the server waits for the running one.
    for (const WorkflowTemplateDesc& entry : listed)
        copying_.Post([this, end, entry] { AddOrUpdateWorkflowTemplate(entry); });
}

accounts::Page<WorkflowTemplateDesc> Templates::GetLocalList(const TemplateQuery& query) {
    const std::string pattern = storage::Containing(query.keyword);
    auto rows = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<WorkflowTemplateItem>(
            "where lower(name) like lower(?) escape '!' or lower(`desc`) like lower(?) escape '!' "
            "order by template_id desc",
            pattern, pattern);
    });
    // Before paging, so that limit and offset count only the rows that match.
    if (!query.triggerApps.empty())
        std::erase_if(rows, [&](const WorkflowTemplateItem& row) {
            return std::ranges::find(query.triggerApps, row.triggerApp) == query.triggerApps.end();
        });
    const auto page = accounts::PageOf(rows, query.limit, query.offset);
    accounts::Page<WorkflowTemplateDesc> described{.total = page.total};
    std::ranges::transform(page.list, std::back_inserter(described.list), Describe);
    return described;
}

WorkflowTemplate Templates::GetWorkflowTemplate(std::int64_t template_id) {
    if (service_.Exists()) return service_.Detail(template_id);
    auto found = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<WorkflowTemplate>("where template_id=?", template_id);
    });
    if (!found) throw base::Error(base::codes::kNotExist);
    return *std::move(found);
}

void Templates::IncrTemplateClone(std::int64_t template_id) {
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<WorkflowTemplate>("clone=clone+1 where template_id=?", template_id);
    });
}

// Only new and changed templates cost a request.
void Templates::AddOrUpdateWorkflowTemplate(const WorkflowTemplateDesc& listed) {
    const auto known = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Value<std::string>("select md5 from workflow_template where template_id=?",
                                             listed.templateId);
    });
    if (known == listed.md5) return;
    try {
        // Fetched before the transaction, so that none stays open during the request. On failure
        // the old row stays, and its differing md5 makes a later list try again.
        const WorkflowTemplate detail = service_.Detail(listed.templateId);
        databases_.Main().Write([&](storage::Connection& connection) {
            connection.Delete<WorkflowTemplate>("where template_id=?", listed.templateId);
            WorkflowTemplate row = detail;
            // The md5 lookup above goes by the listed id, so the row has to carry it.
            row.templateId = listed.templateId;
            connection.Insert(row);
        });
        base::log::Warning("{} workflow template template_id:{}, name:{}, md5:{}", known ? "update" : "add new",
                           listed.templateId, listed.name, listed.md5);
    } catch (const base::Error& error) {
        base::log::Error("workflow template template_id:{}, name:{} isn't copied: {}", listed.templateId, listed.name,
                         error.what());
    }
}

}  // namespace workflows
