import { call } from "./call";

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
  path: { facts?: GoalFact[]; steps?: GoalStep[]; goals?: GoalTarget[] };
}

export const fetchGoal = (dir: string) => call<Goal>("file/goal", { body: { dir } });
