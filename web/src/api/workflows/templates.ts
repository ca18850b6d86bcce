import { call } from "../call";
import type { Page, Query } from "../page";

export interface TemplateRow {
  templateId: number;
  clone: number;
  name: string;
  user: string;
  desc: string;
  triggerApp: string;
}

export const listTemplates = (query: Query, { start }: { start: string }) =>
  call<Page<TemplateRow>>("workflow_template/list", { body: { ...query, triggerApps: start ? [start] : [] } });
// Gives the id of the new workflow, which is switched off.
export const cloneTemplate = async (templateId: number) =>
  (await call<{ workflowId: number }>("workflow_template/clone", { body: { templateId } })).workflowId;
