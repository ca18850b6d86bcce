import type { Span, Trace } from "../../api/agents/traces";

// A step with its place in the waterfall.
export interface Step {
  span: Span;
  depth: number;
  hasParts: boolean;
  // In hundredths of the whole time.
  from: number;
  width: number;
  milliseconds: number;
}

// Each step below the one that it is a part of, without the parts of those that are closed.
export function stepsOf(trace: Trace, spans: Span[], closed: Set<string>): Step[] {
  const begin = Date.parse(trace.startedAt);
  const ends = spans.map((span) => Date.parse(span.finishedAt ?? span.startedAt));
  const end = Math.max(begin + 1, begin + trace.durationMs, ...ends);
  const parts = new Map<string, Span[]>();
  const known = new Set(spans.map(({ uid }) => uid));
  for (const span of spans) {
    const parent = known.has(span.parentUid) ? span.parentUid : "";
    parts.set(parent, [...(parts.get(parent) ?? []), span]);
  }

  const steps: Step[] = [];
  const add = (parent: string, depth: number) => {
    for (const span of parts.get(parent) ?? []) {
      const from = Date.parse(span.startedAt);
      const until = span.finishedAt ? Date.parse(span.finishedAt) : end;
      steps.push({
        span,
        depth,
        hasParts: parts.has(span.uid),
        from: (100 * (from - begin)) / (end - begin),
        width: (100 * (until - from)) / (end - begin),
        milliseconds: until - from,
      });
      if (!closed.has(span.uid)) add(span.uid, depth + 1);
    }
  };
  add("", 0);
  return steps;
}
