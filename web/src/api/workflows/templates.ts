import { call, read } from "../call";
import type { Page, Query } from "../page";

export interface TemplateRow {
  templateId: number;
  clone: number;
  name: string;
  user: string;
  desc: string;
  triggerApp: string;
}

// While the service can't be reached, these are copies from earlier, and none can be taken.
interface Templates extends Page<TemplateRow> {
  isServiceAway?: boolean;
}

export const listTemplates = (query: Query, { start }: { start: string }) =>
  read<Templates>("workflow_template/list", { body: { ...query, triggerApps: start ? [start] : [] } });
// Gives the id of the new workflow, which is switched off.
export const cloneTemplate = async (templateId: number) =>
  (await call<{ workflowId: number }>("workflow_template/clone", { body: { templateId } })).workflowId;
