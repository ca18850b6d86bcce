// The form of OpenAI's chat completions, with the whims of those who have taken it over.
import { checkTools, newId, pieces, require, textOf, usageOf } from "./refusal.mjs";

export const path = /^\/chat\/completions$/;
export const modelsPath = "/models";
export const embeddingsPath = "/embeddings";
export const keyOf = ({ authorization }) => authorization?.replace(/^Bearer /, "");

export const refusal = ({ status, message }) => ({
  error: {
    message,
    type: status === 429 ? "rate_limit_error" : "invalid_request_error",
    code: null,
  },
});

export function models(provider) {
  const ids = provider === "kimi" ? ["kimi-k3", "kimi-k2.6", "not-allowed"] : [`${provider}/auto`, `${provider}/small`];
  const data = ids.map((id) => ({
    id,
    object: "model",
    name: id,
    created: 1,
    description: `${id} by ${provider}`,
  }));
  if (provider === "kimi")
    data.forEach((model) => (model.permission = model.id === "not-allowed" ? [] : [{ id: "p" }]));
  return { object: "list", data };
}

export function embeddings(provider, { model, input, encoding_format }, embed) {
  const texts = [input].flat();
  require(model && texts.length > 0 && texts.every((text) => text), "'$.input' is invalid");
  require(texts.length <= (provider === "qwen" ? 10 : 2048), "batch size is invalid");
  const data = texts.map((text, index) => {
    const vector = embed(text);
    const bytes = () => Buffer.from(new Float32Array(vector).buffer).toString("base64");
    return {
      object: "embedding",
      index,
      embedding: encoding_format === "base64" ? bytes() : vector,
    };
  });
  // Nothing promises their order.
  return {
    object: "list",
    data: data.reverse(),
    model,
    usage: { prompt_tokens: 1, total_tokens: 1 },
  };
}

const contentOf = (content) =>
  Array.isArray(content) ? content.map(({ text = "" }) => text).join("") : (content ?? "");

function readMessage({ role, content, tool_calls: calls, tool_call_id: callId }) {
  const parts = Array.isArray(content) ? content : [];
  require(calls ||
    contentOf(content) ||
    parts.length ||
    role === "tool" ||
    role === "user", `the message of the role '${role}' must not be empty`);
  return {
    role,
    text: contentOf(content),
    images: parts.filter(({ type }) => type === "image_url").map(({ image_url: image }) => image.url),
    calls: calls?.map(({ id, type, function: { name, arguments: args } }) => {
      require(type === "function" && typeof args === "string", "arguments must be a string");
      return { id, name, args: JSON.parse(args) };
    }),
    callId,
  };
}

// For each provider: what is wrong with a body, if anything.
const whims = {
  openai(body) {
    require(!("max_tokens" in body), "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.");
    const effort = body.reasoning_effort ?? "none";
    require(!body.tools || effort === "none", "Function tools with reasoning_effort are not supported");
    require(!("thinking" in body || "reasoning_content" in body), "Unknown parameter: 'thinking'.");
  },
  deepseek: demandReasoning,
  kimi(body) {
    require(!("temperature" in body), "invalid temperature: only 1 is allowed for this model");
    require(body.model !== "kimi-k3" || body.thinking?.type !== "disabled", "thinking cannot be disabled");
    demandReasoning(body);
  },
  openrouter: demandDetails,
  minimax: demandDetails,
};

function demandReasoning({ thinking, messages }) {
  if (thinking?.type === "disabled") return;
  for (const { tool_calls: calls, reasoning_content: reasoning } of messages)
    require(!calls ||
      reasoning !== undefined, "The `reasoning_content` in the thinking mode must be passed back to the API.");
}

// Encrypted details can't be read by anybody else, so they must come back as they went out.
function demandDetails({ messages }) {
  for (const { reasoning_details: details } of messages)
    for (const { type, text, signature } of details ?? [])
      require(type !== "reasoning.text" ||
        signature === `signed ${text.length}`, "Invalid signature in reasoning_details");
}

export function read({ key }, body) {
  const { model, messages, tools, stream } = body;
  require(model && messages?.length && stream, "model, messages and stream are required");
  require(!tools || tools.length > 0, "[] is too short - 'tools'");
  const turns = messages.map(readMessage);
  checkTools(
    turns,
    (tools ?? []).map(({ function: { parameters } }) => parameters),
  );
  require(!/^fixed/.test(model) || !("temperature" in body), "Unsupported value: 'temperature' does not support 0.7.");
  whims[key]?.(body);
  const thinking =
    body.thinking?.type ?? body.enable_thinking ?? body.reasoning?.enabled ?? body.reasoning_effort ?? "none";
  return {
    model,
    messages: turns,
    tools: (tools ?? []).map(({ function: { name } }) => name),
    thinking: !["disabled", "none", false].includes(thinking),
  };
}

function* reasoningOf(provider, reasoning = "") {
  const hasDetails = ["openrouter", "minimax"].includes(provider);
  const detail = (more) => [{ type: "reasoning.text", index: 0, format: "unknown", ...more }];
  for (const piece of pieces(reasoning))
    yield hasDetails ? { reasoning: piece, reasoning_details: detail({ text: piece }) } : { reasoning_content: piece };
  if (hasDetails && reasoning)
    yield {
      reasoning_details: detail({ signature: `signed ${reasoning.length}` }),
    };
}

export function* events({ provider, model, body }, reply) {
  const id = newId("chatcmpl-");
  const event = (more) =>
    `data: ${JSON.stringify({ id, object: "chat.completion.chunk", created: 1, model, ...more })}\r\n\r\n`;
  const choice = (delta, finish = null) => event({ choices: [{ index: 0, delta, finish_reason: finish }] });
  yield ": a comment keeps the connection alive\n\n";
  yield choice({ role: "assistant", content: "" });
  for (const delta of reasoningOf(provider, reply.reasoning)) yield choice(delta);
  for (const piece of textOf(reply)) yield choice({ content: piece });
  const prefix = (name) => (provider === "kimi" ? `functions.${name}:` : "call_");
  for (const [index, { name, args = {}, id = newId(prefix(name)) }] of (reply.calls ?? []).entries()) {
    yield choice({
      tool_calls: [{ index, id, type: "function", function: { name, arguments: "" } }],
    });
    for (const piece of (typeof args === "string" ? args : JSON.stringify(args)).match(/.{1,5}/gs) ?? [])
      yield choice({ tool_calls: [{ index, function: { arguments: piece } }] });
  }
  yield choice({}, reply.stop ?? (reply.calls ? "tool_calls" : "stop"));
  const { prompt, completion, cached } = usageOf(reply);
  const usage = {
    prompt_tokens: prompt,
    completion_tokens: completion,
    total_tokens: prompt + completion,
    prompt_tokens_details: { cached_tokens: cached },
  };
  if (body.stream_options?.include_usage) yield event({ choices: [], usage });
  yield "data: [DONE]\n\n";
}

export const failure = (message) => `data: ${JSON.stringify({ error: { message, code: 502 } })}\n\n`;
