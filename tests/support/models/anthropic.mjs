// Anthropic's Messages API.
import { checkTools, newId, pieces, require, usageOf } from "./refusal.mjs";

export const path = /^\/v1\/messages$/;
// The official client has gone over to the second one.
export const keyOf = (headers) => headers["x-api-key"] ?? headers.authorization?.replace(/^Bearer /, "");

export const refusal = ({ status, message }) => ({
  type: "error",
  error: {
    type:
      {
        401: "authentication_error",
        404: "not_found_error",
        429: "rate_limit_error",
      }[status] ?? "invalid_request_error",
    message,
  },
});

const sign = (thinking) => `signed ${thinking.length}`;

// One message may hold the results of several calls and then a text of its own.
function readMessage({ role, content }) {
  const blocks = typeof content === "string" ? [{ type: "text", text: content }] : content;
  const of = (wanted) => blocks.filter(({ type }) => type === wanted);
  for (const { text } of of("text")) require(text, "messages: text content blocks must be non-empty");
  for (const { thinking, signature } of of("thinking"))
    require(signature === sign(thinking), "messages: Invalid `signature` in `thinking` block");
  const results = of("tool_result");
  require(blocks.slice(0, results.length).every(({ type }) => type === "tool_result") ||
    !results.length, "messages: `tool_result` blocks must come first");
  const rest = {
    role,
    text: of("text")
      .map(({ text }) => text)
      .join(""),
    images: of("image").map(({ source }) => source.url ?? `data:${source.media_type};base64,${source.data}`),
    calls: of("tool_use").map(({ id, name, input }) => ({
      id,
      name,
      args: input,
    })),
  };
  return [
    ...results.map(({ tool_use_id: callId, content: text }) => ({
      role: "tool",
      text,
      callId,
    })),
    ...(blocks.length > results.length ? [rest] : []),
  ];
}

export function read(_provider, body, _path) {
  const { model, max_tokens: limit, messages, system, tools = [], thinking } = body;
  require(limit > 0, "max_tokens: Field required");
  require(messages?.[0]?.role === "user", 'messages: first message must use the "user" role');
  require(messages.every(({ role }) => ["user", "assistant"].includes(role)), "messages: unexpected role");
  require(system !== "", "system: text content blocks must be non-empty");
  require(!("temperature" in body), "`temperature` is deprecated for this model.");
  const turns = messages.flatMap(readMessage);
  checkTools(
    turns,
    tools.map(({ input_schema: schema }) => schema),
  );
  const isOn = thinking?.type === "adaptive";
  const last = messages.findLast(({ role }) => role === "assistant")?.content;
  if (isOn && Array.isArray(last) && last.some(({ type }) => type === "tool_use"))
    require(/thinking/.test(
      last[0].type,
    ), "messages: Expected `thinking` or `redacted_thinking`, but found `tool_use`");
  return {
    model,
    messages: system ? [{ role: "system", text: system }, ...turns] : turns,
    tools: tools.map(({ name }) => name),
    thinking: isOn,
  };
}

const event = (data) => `event: ${data.type}\ndata: ${JSON.stringify(data)}\n\n`;

export function* events({ model }, reply) {
  const { prompt, completion, cached } = usageOf(reply);
  const usage = {
    input_tokens: prompt - cached,
    cache_read_input_tokens: cached,
    cache_creation_input_tokens: 0,
  };
  const message = {
    id: newId("msg_"),
    type: "message",
    role: "assistant",
    model,
    content: [],
    stop_reason: null,
  };
  yield event({
    type: "message_start",
    message: { ...message, usage: { ...usage, output_tokens: 1 } },
  });
  yield event({ type: "ping" });
  let index = 0;
  function* block(begin, deltas) {
    yield event({ type: "content_block_start", index, content_block: begin });
    for (const delta of deltas) yield event({ type: "content_block_delta", index, delta });
    yield event({ type: "content_block_stop", index });
    ++index;
  }
  if (reply.reasoning) {
    const deltas = pieces(reply.reasoning).map((thinking) => ({
      type: "thinking_delta",
      thinking,
    }));
    deltas.push({ type: "signature_delta", signature: sign(reply.reasoning) });
    yield* block({ type: "thinking", thinking: "", signature: "" }, deltas);
    yield* block({ type: "redacted_thinking", data: "c2VjcmV0" }, []);
  }
  if (reply.text)
    yield* block(
      { type: "text", text: "" },
      pieces(reply.text).map((text) => ({ type: "text_delta", text })),
    );
  for (const { name, args = {}, id = newId("toolu_") } of reply.calls ?? []) {
    const text = typeof args === "string" ? args : JSON.stringify(args);
    const deltas = ["", ...(text.match(/.{1,5}/gs) ?? [])].map((piece) => ({
      type: "input_json_delta",
      partial_json: piece,
    }));
    yield* block({ type: "tool_use", id, name, input: {} }, deltas);
  }
  const stop = { length: "max_tokens" }[reply.stop] ?? reply.stop ?? (reply.calls ? "tool_use" : "end_turn");
  yield event({
    type: "message_delta",
    delta: { stop_reason: stop, stop_sequence: null },
    usage: { output_tokens: completion },
  });
  yield event({ type: "message_stop" });
}

export const failure = (message) => event({ type: "error", error: { type: "overloaded_error", message } });
