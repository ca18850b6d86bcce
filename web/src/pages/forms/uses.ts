import { fetchWorkflow } from "../../api/workflows/workflows";
import { fetchFormUses } from "../../api/workspace/forms";
import { formAddress, startWith } from "../../workflow/forms/formNodes";

export interface FormUse {
  id: number;
  name: string;
  enabled: boolean;
  // Where people fill the form in, if the workflow begins with it.
  address: string;
}

export async function findUses(uid: string): Promise<FormUse[]> {
  const uses = await fetchFormUses(uid);
  return Promise.all(
    uses.map(async ({ id, name }) => {
      const workflow = await fetchWorkflow(id);
      const start = startWith(workflow, uid);
      return { id, name, enabled: workflow.enabled, address: start ? formAddress(id, start) : "" };
    }),
  );
}
