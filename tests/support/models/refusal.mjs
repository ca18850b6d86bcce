export class Refusal extends Error {
  constructor(status, message) {
    super(message);
    this.status = status;
  }
}

export function require(condition, message) {
  if (!condition) throw new Refusal(400, message);
}

const callId = /^[\w-]+$/;
const callName = /^[\w-]{1,64}$/;

// The rules for tools that all providers share: sound schemas, and each call answered once, right after it was made.
export function checkTools(messages, schemas) {
  const check = (schema) => {
    if (!schema || typeof schema !== "object") return;
    require(schema.type !== "array" || schema.items, "Invalid schema for function: array schema missing items");
    Object.values(schema).forEach(check);
  };
  for (const schema of schemas) {
    require(schema?.type === "object" &&
      schema.properties, "Invalid schema for function: object schema missing properties");
    check(schema);
  }
  let open = [];
  for (const { role, calls = [], callId: answered } of messages) {
    if (role === "tool") {
      require(open.includes(answered), `unexpected tool result: no call ${answered} before it`);
      open = open.filter((id) => id !== answered);
      continue;
    }
    require(open.length === 0, `tool calls without a result: ${open}`);
    for (const { id, name } of calls) {
      require(callId.test(id), `String should match pattern '^[a-zA-Z0-9_-]+$': ${id}`);
      require(callName.test(name), `String should match pattern '^[a-zA-Z0-9_-]{1,64}$': ${name}`);
    }
    open = calls.map(({ id }) => id);
  }
  require(open.length === 0, `tool calls without a result: ${open}`);
}

// A text in the pieces in which it is sent.
export const pieces = (text = "") => text.match(/\s*\S+\s*$|\s*\S+|\s+$/g) ?? [];

// Those of a reply's text. With `clock`, it is so many readings of the machine's clock, each taken when it is sent.
export function* textOf({ text, clock = 0 }) {
  yield* pieces(text);
  for (let count = 0; count < clock; ++count) yield `${process.hrtime.bigint()} `;
}

export const usageOf = ({ usage }) => ({
  prompt: 12,
  completion: 5,
  cached: 0,
  ...usage,
});

let calls = 0;
export const newId = (prefix) => `${prefix}${++calls}`;
