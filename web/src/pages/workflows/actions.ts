import { ElMessage } from "element-plus";
import { starting } from "../../api/unclearStart";
import { fetchWorkflow, runWorkflow } from "../../api/workflows/workflows";
import type { Action } from "../../lists/Actions.vue";
import { mayChange } from "../../session/rights";
import { t } from "../../state/language";
import { liveStart } from "../../workflow/document";
import { beginsWithForm, formAddress } from "../../workflow/forms/formNodes";
import { findType, startsRuns } from "../../workflow/nodeTypes";

// What every list offers for a workflow.
export const workflowActions = (id: number, triggerApp = "", engine = ""): Action[] => {
  const runs = startsRuns(triggerApp);
  const place = engine === "fast" ? "/execution_list/fast" : "/execution_list";
  return [
    { label: t("executions.edit"), to: `/workflow/${id}` },
    { label: t("workflows.runs"), shown: runs, to: `${place}?workflow=${id}` },
    { label: t("workflows.figures"), shown: runs, to: `/run_overview?workflow=${id}` },
  ];
};

// Tools only run when an agent calls them, and a form has to be filled in.
export const runAction = (id: number, name: string, triggerApp = ""): Action => ({
  label: t("workflows.run"),
  shown: mayChange.value && !findType(triggerApp)?.tool,
  async run() {
    if (beginsWithForm(triggerApp)) {
      const start = liveStart(await fetchWorkflow(id));
      if (start) return location.assign(formAddress(id, start));
    }
    await starting(runWorkflow(id));
    ElMessage.success(t("workflows.started", { name }));
  },
});
