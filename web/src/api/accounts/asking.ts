import type { ProjectTitle } from "./projects";

// Who asks somebody something.
export interface Asking {
  workflowUser: string; // whose workflow it is
  workflowName: string; // "" for a test of a workflow that was never saved
  project?: ProjectTitle;
  disabledOwner?: string; // as in the project's title
  // Unknown once it is deleted.
  run?: {
    uid?: string; // for members of its project
    begunBy?: string; // who has sent its form or started it by hand
    begunWith?: string; // what its start is called, if no other run has started it
    begunAt: string;
  };
}
