import type { GoalFact, GoalStep } from "../../api/agents/goals";

// The graph of a goal as a list: what came first stands at the top, and lines lead from each fact to what builds on it.

export interface GraphNode {
  key: string;
  state: "origin" | "fact" | "open" | "dropped";
  title: string;
  // The step that led to a fact.
  action: string;
  details: string;
  lane: number;
}

export interface GraphLine {
  from: number; // a row
  to: number;
  // All but the first of the facts on which a step builds.
  isFurther: boolean;
}

export interface Graph {
  nodes: GraphNode[];
  lines: GraphLine[];
  lanes: number;
}

const origin = "fact_origin";

interface Row extends Omit<GraphNode, "lane"> {
  from: string[];
}

const rowOfFact = (fact: GoalFact, step?: GoalStep): Row => ({
  key: fact.id,
  state: fact.id === origin ? "origin" : "fact",
  // The origin always has the same title.
  title: (fact.id === origin && fact.content) || fact.title,
  action: step?.action ?? "",
  details: fact.content ?? "",
  from: step?.from ?? [],
});

const rowOfStep = ({ id, action, reason, state, from }: GoalStep): Row => ({
  key: id,
  state: state === "dropped" ? "dropped" : "open",
  title: action,
  action: "",
  details: reason ?? "",
  from,
});

// A step that is done is one with its fact. What is open comes last.
export function graphOf(facts: GoalFact[], steps: GoalStep[]): Graph {
  const stepOf = new Map(steps.map((step) => [step.id, step]));
  const rows = [
    ...facts.map((fact) => rowOfFact(fact, stepOf.get(fact.producedBy ?? ""))),
    ...steps.filter(({ state }) => state === "dropped").map(rowOfStep),
    ...steps.filter(({ state }) => state === "open").map(rowOfStep),
  ];
  const rowAt = new Map(rows.map(({ key }, at) => [key, at]));

  const nodes: GraphNode[] = [];
  const lines: GraphLine[] = [];
  // The last row that each lane has reached.
  const ends: number[] = [];
  rows.forEach(({ from, ...row }, at) => {
    const starts = from.flatMap((id) => rowAt.get(id) ?? []).filter((start) => start < at);
    const [first] = starts;
    // It goes on in the lane of the fact on which it builds, or in one that has been free since that fact.
    let lane = first === undefined ? 0 : ends.findIndex((end) => end <= first);
    if (first !== undefined && ends[nodes[first]!.lane] === first) lane = nodes[first]!.lane;
    if (lane < 0) lane = ends.length;
    ends[lane] = at;
    nodes.push({ ...row, lane });
    starts.forEach((start, index) => lines.push({ from: start, to: at, isFurther: index > 0 }));
  });
  return { nodes, lines, lanes: ends.length };
}
