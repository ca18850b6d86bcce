// Draws workflows whose runs can be foretold: how each run ends, what it gives, and how often each of its nodes starts.
import { waitingNodes } from "./waiting_nodes.mjs";

// The same number gives the same draws.
export function randomOf(seed) {
  let state = seed * 0x9e3779b9;
  return (below) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  };
}

// `start` is the kind of the start node with its parameters, `output` what a run gives that comes so far, `children`
// are workflows that it may start. Some nodes wait for an answer, if there is a `user` to give it. With the address of a
// `peer`, some nodes call PEER/RUN/NODE?ms=TIME; their policy lets the run go on as planned when one is cut off.
export function randomWorkflow(random, { name, start, output, children, user, form, peer }) {
  const apps = [];
  const starts = {}; // of each node, by its id
  let fails = false;
  let stops = false;

  const add = (template, runs, parameters = {}, { times = 1, ...more } = {}) => {
    const instId = `n${apps.length}`;
    apps.push({ instId, name: instId, template, positions: [0, 0], parameters, connections: [], ...more });
    if (runs) starts[instId] = times;
    return apps.at(-1);
  };
  const connect = (from, to) => from.connections.push(to.instId);

  // A piece is some nodes that hang together: what leads there connects to `first`, and `last` to what follows.
  // `reaches`: a run that begins it comes out at its end.
  const single = (node, reaches) => ({ first: node, last: node, reaches });

  const addIf = (runs, value1, value2, times) =>
    add(
      "IF",
      runs,
      { condition_list: [{ type: "Number", value1, operation: "lt", value2 }], relation: "and" },
      { times },
    );
  const choose = (node, yes, no) => {
    Object.assign(node.parameters, { true: yes.instId, false: no.instId });
    connect(node, yes);
    connect(node, no);
  };

  const failing = (runs, operation) => {
    const errorHandler = { operation, retryCount: 2 };
    const node = add("throw-exception", runs, { name: "planned" }, { errorHandler });
    fails ||= runs && operation !== "ignore";
    return single(node, runs && operation === "ignore");
  };
  const repeated = (runs) => {
    const times = 1 + random(4);
    const loopHandler = { loopType: "for", maxIteration: times };
    return single(add("do-nothing", runs, {}, { times, loopHandler }), runs);
  };
  const cycle = (runs) => {
    const times = 2 + random(3);
    const first = add("do-nothing", runs, {}, { times });
    const again = addIf(runs, `{{${first.instId}.output.#}}`, String(times), times);
    const last = add("do-nothing", runs);
    choose(again, first, last);
    if (random(2)) {
      connect(first, again);
      return { first, last, reaches: runs };
    }
    const fork = add("parallel", runs, {}, { times });
    const join = add("aggregation-condition", runs, { relation: "all" }, { times });
    connect(first, fork);
    for (let more = 2 + random(2); more > 0; --more) {
      const branch = add(...(random(3) ? ["do-nothing", runs, {}] : ["interval", runs, { interval: 0 }]), { times });
      connect(fork, branch);
      connect(branch, join);
    }
    connect(join, again);
    return { first, last, reaches: runs };
  };
  const stop = (runs) => {
    stops ||= runs;
    const first = add("stop", runs);
    const last = add("do-nothing", false);
    connect(first, last);
    return { first, last, reaches: false };
  };
  const waiting = (runs, isAnswered) => {
    const kinds = Object.entries(waitingNodes);
    const [template, { settings, outlets = {} }] = kinds[random(kinds.length)];
    const title = isAnswered ? "answered" : "unanswered";
    const first = add(template, runs, settings(title, user, form), { name: title });
    const last = add("do-nothing", runs && isAnswered);
    connect(first, last);
    for (const [outlet, leadsOn] of Object.entries(outlets)) {
      const next = leadsOn ? last : add("do-nothing", false);
      first.parameters[outlet] = next.instId;
      if (!leadsOn) connect(first, next);
    }
    return { first, last, reaches: runs && isAnswered };
  };
  // The node that waits can't win: nobody answers it.
  const race = (runs) => {
    const first = add("event-gateway", runs);
    const branches = [waiting(runs, false), single(add("do-nothing", runs), runs)];
    const last = add("do-nothing", runs);
    for (const branch of branches) {
      connect(first, branch.first);
      connect(branch.last, last);
    }
    return { first, last, reaches: runs };
  };
  const child = (runs) => {
    const operation = random(3) ? "sync" : "async";
    const child_workflow_id = children[random(children.length)];
    return single(add("workflow-execute", runs, { child_workflow_id, operation, data: "x" }), runs);
  };

  const outside = (runs) => {
    const errorHandler = random(2) ? { operation: "ignore" } : { operation: "retry", retryCount: 10, retryInterval: 0 };
    const url = `${peer}/{{execution_uid()}}/{{node_id()}}?ms=${random(3) ? 0 : random(300)}`;
    return single(add("api-request", runs, { method: "GET", url, timeout: 60 }, { errorHandler }), runs);
  };

  const simple = (runs) => {
    if (peer && random(5) === 0) return outside(runs);
    switch (random(13)) {
      case 0:
        return repeated(runs);
      case 1:
        return failing(runs, "ignore");
      case 2:
        return failing(runs, random(2) ? "throw" : "retry");
      case 3:
        return cycle(runs);
      case 4:
        return random(4) ? single(add("do-nothing", runs), runs) : stop(runs);
      case 5:
      case 6:
        if (user) return waiting(runs, true);
        break;
      case 7:
      case 8:
        return single(add("interval", runs, { interval: random(2) }), runs);
      case 9:
        return race(runs);
      case 10:
      case 11:
        return child(runs);
    }
    return single(add("do-nothing", runs), runs);
  };

  const branch = (depth, runs) => {
    const yes = random(2) === 0;
    const first = addIf(runs, "1", yes ? "2" : "0");
    const left = make(depth - 1, runs && yes);
    const right = make(depth - 1, runs && !yes);
    choose(first, left.first, right.first);
    const reaches = left.reaches || right.reaches;
    const last = add("do-nothing", reaches);
    connect(left.last, last);
    connect(right.last, last);
    return { first, last, reaches };
  };
  const fork = (depth, runs, joinedBy) => {
    const first = add("parallel", runs);
    const branches = Array.from({ length: 2 + random(2) }, () => make(depth - 1, runs));
    const reaches = branches[joinedBy === "do-nothing" ? "some" : "every"]((piece) => piece.reaches);
    const last = add(joinedBy, reaches, { relation: "all" });
    for (const piece of branches) {
      connect(first, piece.first);
      connect(piece.last, last);
    }
    return { first, last, reaches };
  };
  const caught = (depth, runs) => {
    const first = add("throw-exception", runs, { name: "caught" }, { errorHandler: { operation: "catch" } });
    const rescue = make(depth - 1, runs);
    first.parameters.exception_branch = rescue.first.instId;
    const last = add("do-nothing", rescue.reaches);
    connect(first, last);
    connect(rescue.last, last);
    return { first, last, reaches: rescue.reaches };
  };
  const sequence = (depth, runs) => {
    let all = make(depth - 1, runs);
    for (let more = 1 + random(2); more > 0; --more) {
      const next = make(depth - 1, all.reaches);
      connect(all.last, next.first);
      all = { first: all.first, last: next.last, reaches: next.reaches };
    }
    return all;
  };
  const make = (depth, runs) => {
    if (depth === 0) return simple(runs);
    switch (random(6)) {
      case 0:
        return branch(depth, runs);
      case 1:
        return fork(depth, runs, "do-nothing");
      case 2:
        return fork(depth, runs, "aggregation-condition");
      case 3:
        return caught(depth, runs);
      default:
        return sequence(depth, runs);
    }
  };

  const begin = add(start.template, true, start.parameters);
  const body = make(3, true);
  const end = add("workflow-output", body.reaches, { workflow_output: output });
  connect(begin, body.first);
  connect(body.last, end);
  if (random(3) === 0) connect(add("error-trigger", fails), add("do-nothing", fails));
  return {
    document: { name, desc: "", engine: "standard", enabled: true, apps },
    status: stops ? "stop" : fails ? "error" : "done",
    reaches: body.reaches,
    starts,
  };
}
