/*
 * Lists a project's WeCom customer service accounts, page by page. Each account comes as a
 * command, and where a workflow belongs to it, the workflow's name and link are added.
 */
#include "api/chat/kefu.h"

#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "chat/wecom_kefu/kefu_accounts.h"
#include "config/links.h"
#include "workflows/workflows.h"

namespace api {
namespace {

// Combines a command with its workflow. workflowName, workflowUrl and createAt keep their defaults
// when no workflow is found.
struct KefuItem {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string workflowName;
    std::string workflowUrl;
    std::string name;
    std::string targets;
    std::string msgType;
    bool enabled = false;
    std::string bot;
    std::string link;
    std::string avatar;
    std::string openKfId;
    base::Time createAt;
};
BOOST_DESCRIBE_STRUCT(KefuItem, (),
                      (id, workflowId, workflowName, workflowUrl, name, targets, msgType, enabled, bot, link, avatar,
                       openKfId, createAt))

}  // namespace

void KefuApi::Register(Routes& routes) {
    routes.Post("/chatbot/weixin-kefu", Right::Read, [this](const Caller& caller, const ListRequest& request) {
        const auto page = accounts_.GetWeiXinKeFuList(caller.project, request.Limit(), request.Offset());
        std::vector<KefuItem> items;
        for (const chat::ChatBot& command : page.list) {
            // Here the command's botId is the account's open_kfid, so it goes out as openKfId.
            KefuItem item{.id = command.id,
                          .workflowId = command.workflowId,
                          .name = command.name,
                          .targets = command.targets,
                          .msgType = command.msgType,
                          .enabled = command.enabled,
                          .bot = command.bot,
                          .link = command.link,
                          .avatar = command.avatar,
                          .openKfId = command.botId};
            // A workflowId of 0 means that the account has no workflow, which saves the lookup. A
            // workflow that is not found is treated the same way, and the account is still listed.
            if (const auto workflow =
                    command.workflowId > 0 ? workflows_.GetWorkflow(command.workflowId) : std::nullopt) {
                item.workflowName = workflow->name;
                // For workflow 42 the path is "/#/workflow/42", which PublicLink turns into a full
                // link using the settings.
                item.workflowUrl = config::PublicLink(settings_, "/#/workflow/" + std::to_string(command.workflowId));
                item.createAt = command.createAt;
            }
            items.push_back(std::move(item));
        }
        return List(page.total, items);
    });
}

}  // namespace api
