#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "accounts/page.h"
#include "base/workers.h"
#include "storage/database.h"
#include "workflows/templates/template.h"
#include "workflows/templates/template_service.h"

namespace workflows {

// The templates that people can choose from. What the service has once listed is also kept here, for when it can't be
// reached.
class Templates {
public:
    struct Page : accounts::Page<WorkflowTemplateDesc> {
        bool isServiceAway = false;  // these are the copies kept here, and none can be taken now
    };

    Templates(storage::Databases& databases, http::Client& client, std::string service_address)
        : databases_(databases), service_(client, std::move(service_address)) {}

    // The newest first.
    Page GetWorkflowTemplateList(const TemplateQuery& query);
    // Throws Error when there is none, or the service fails.
    WorkflowTemplate GetWorkflowTemplate(std::int64_t template_id);
    void IncrTemplateClone(std::int64_t template_id);

private:
    accounts::Page<WorkflowTemplateDesc> GetLocalList(const TemplateQuery& query);
    void Copy(const std::vector<WorkflowTemplateDesc>& listed);
    void AddOrUpdateWorkflowTemplate(const WorkflowTemplateDesc& listed);

    storage::Databases& databases_;
    TemplateService service_;
    std::atomic<bool> is_copying_ = false;
    base::Workers copying_{"workflow templates", 1};
};

}  // namespace workflows
