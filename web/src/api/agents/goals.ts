import { read } from "../call";

// A goal as the agents that work towards it have written it down.

export interface GoalFact {
  id: string;
  title: string;
  content?: string;
  producedBy?: string;
}

export interface GoalStep {
  id: string;
  from: string[];
  action: string;
  state: "open" | "done" | "dropped";
  reason?: string;
}

export interface GoalTarget {
  id: string;
  criterion: string;
  satisfiedBy?: string[];
  satisfiedReason?: string;
}

export interface Goal {
  title: string;
  path: { facts: GoalFact[]; steps: GoalStep[]; goals: GoalTarget[] };
}

const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const recordsIn = <Entry>(value: unknown) =>
  listIn(value).filter((entry) => entry !== null && typeof entry === "object") as Entry[];

// An agent may have spoilt the file by hand: whatever isn't as it should be is left out.
export async function fetchGoal(dir: string): Promise<Goal> {
  const goal = await read<Goal>("file/goal", { body: { dir } });
  const { facts, steps, goals } = goal.path;
  return {
    ...goal,
    path: {
      facts: recordsIn<GoalFact>(facts),
      steps: recordsIn<GoalStep>(steps).map((step) => ({ ...step, from: listIn(step.from) as string[] })),
      goals: recordsIn<GoalTarget>(goals),
    },
  };
}
