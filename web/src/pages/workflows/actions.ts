import { ElMessage } from "element-plus";
import { runWorkflow } from "../../api/workflows/workflows";
import type { Action } from "../../lists/Actions.vue";
import { mayChange } from "../../session/rights";
import { t } from "../../state/language";
import { findType, startsRuns } from "../../workflow/nodeTypes";

// What every list offers for a workflow.
export const workflowActions = (id: number, triggerApp = ""): Action[] => {
  const runs = startsRuns(triggerApp);
  return [
    { label: t("executions.edit"), to: `/workflow/${id}` },
    { label: t("workflows.runs"), shown: runs, to: `/execution_list?workflow=${id}` },
    { label: t("workflows.figures"), shown: runs, to: `/run_overview?workflow=${id}` },
  ];
};

// Tools only run when an agent calls them.
export const runAction = (id: number, name: string, triggerApp = ""): Action => ({
  label: t("workflows.run"),
  shown: mayChange.value && !findType(triggerApp)?.tool,
  async run() {
    await runWorkflow(id);
    ElMessage.success(t("workflows.started", { name }));
  },
});
