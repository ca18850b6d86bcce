export type Parameters = Record<string, unknown>;

// Why a node failed, as src/base/reason.h has it.
export interface Reason {
  code: string;
  setting?: string;
  values?: Record<string, string>;
  detail?: string;
}

// A node's input and output in a run.
export interface Runtime {
  parameters: Parameters | null;
  // One element for each pass.
  output: unknown[] | null;
  // So many of them at its beginning are still on the server, with the run that has this uid.
  earlier?: number;
  // What is long in `parameters` is, too.
  shortened?: boolean;
  uid?: string;
  startAt: string;
  endAt: string;
  error: string;
  reason?: Reason;
  // Of the latest pass that has failed, if a later one is well.
  earlierError?: string;
  // Of several, the latest thousand that have failed; the first pass is 1.
  failedPasses?: number[];
  // The error statuses that it took for answers, each with the latest thousand passes in which it came.
  errorStatuses?: Record<string, number[]>;
  status: string;
  cost: number;
}

// A comparison, as "IF" nodes and repetitions have them.
export interface Condition {
  type: string;
  value1: string;
  operation: string;
  value2: string;
}

export interface Node {
  instId: string;
  name: string;
  desc: string;
  template: string;
  positions: number[];
  connections: string[];
  parameters: Parameters;
  errorHandler: { operation: string; retryCount: number; retryInterval: number };
  loopHandler: {
    loopType: string;
    maxIteration: number;
    enableStopCond: boolean;
    stopCond: Condition & { index: number };
  };
  isIgnore: boolean;
  // The runs of the workflow take turns at this node.
  enableDistributedLock?: boolean;
  // Of a node in a run: what is long in its settings and its input is still on the server.
  shortened?: boolean;
  runtime?: Runtime | null;
}

export interface Note {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  content: string;
  color: string;
  fontSize?: number;
}

// The workflow as the server stores it. It is never changed in place: each change gives a new document that shares what
// stayed the same, so that undoing is taking an older one, and "changed?" is one comparison.
export interface Workflow {
  uid: string;
  workflowId: number;
  name: string;
  desc: string;
  engine: string;
  enabled: boolean;
  agentEnabled: boolean;
  // For agents: what the workflow takes and gives.
  inputSchema?: string;
  outputSchema?: string;
  // Always true of a standard workflow. The runs of a fast one are stored only if people want it.
  storeInDb: boolean;
  status: string;
  mode: string;
  project: string;
  apps: Node[];
  stickyNotes?: Note[];
}
