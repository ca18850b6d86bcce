// Google's Gemini API.
import { checkTools, newId, pieces, require, usageOf } from "./refusal.mjs";

export const path = /^\/models\/[^/]+:streamGenerateContent$/;
export const keyOf = (headers, query) => headers["x-goog-api-key"] ?? query.get("key");
export const refusal = ({ status, message }) => ({
  error: { code: status, message, status: "INVALID_ARGUMENT" },
});

const signature = "c2lnbmVk";
const waived = "skip_thought_signature_validator";

// The official client hands back a model's turn in the pieces in which it came.
function joinTurns(contents) {
  const turns = [];
  for (const { role, parts } of contents) {
    require(["user", "model"].includes(role), "Please use a valid role: user, model.");
    require(parts?.length, "contents.parts must not be empty.");
    if (turns.at(-1)?.role === role) turns.at(-1).parts.push(...parts);
    else turns.push({ role, parts: [...parts] });
  }
  return turns;
}

// Results name their function; the calls' ids are ours.
function readContents(contents) {
  const turns = [];
  let open = [];
  for (const { role, parts } of joinTurns(contents)) {
    const results = parts.filter((part) => part.functionResponse);
    require(results.length === open.length, "the number of function response parts must equal the function call parts");
    for (const {
      functionResponse: { name, response },
    } of results) {
      const at = open.findIndex((call) => call.name === name);
      require(at >= 0 && response && typeof response === "object", `no function call part for ${name}`);
      turns.push({
        role: "tool",
        text: JSON.stringify(response),
        callId: open.splice(at, 1)[0].id,
      });
    }
    const calls = parts.filter((part) => part.functionCall);
    if (calls.length)
      require([signature, waived].includes(
        calls[0].thoughtSignature,
      ), "Function call is missing a thought_signature in functionCall parts.");
    open = calls.map(({ functionCall: { name, args } }) => ({
      id: newId("call_"),
      name,
      args,
    }));
    if (results.length === parts.length) continue;
    turns.push({
      role: role === "model" ? "assistant" : "user",
      text: parts.map(({ text = "" }) => text).join(""),
      images: parts.flatMap(({ inlineData: image }) => (image ? [`data:${image.mimeType};base64,${image.data}`] : [])),
      calls: [...open],
    });
  }
  return turns;
}

export function read(_provider, body, path) {
  const { contents, systemInstruction: system, tools = [], generationConfig = {} } = body;
  require(contents?.[0]?.role === "user", "Please ensure that the conversation starts with a user turn.");
  const functions = tools.flatMap(({ functionDeclarations }) => functionDeclarations);
  const turns = readContents(contents);
  checkTools(
    turns,
    functions.map(({ parametersJsonSchema: schema }) => schema),
  );
  return {
    model: decodeURIComponent(/models\/([^/:]+)/.exec(path)[1]),
    messages: system
      ? [
          {
            role: "system",
            text: system.parts.map(({ text }) => text).join(""),
          },
          ...turns,
        ]
      : turns,
    tools: functions.map(({ name }) => name),
    thinking: generationConfig.thinkingConfig?.includeThoughts ?? false,
  };
}

const event = (data) => `data: ${JSON.stringify(data)}\r\n\r\n`;

export function* events({ model }, reply) {
  const { prompt, completion, cached } = usageOf(reply);
  const thoughts = reply.reasoning ? 1 : 0;
  const usageMetadata = {
    promptTokenCount: prompt,
    candidatesTokenCount: completion - thoughts,
    thoughtsTokenCount: thoughts,
    totalTokenCount: prompt + completion,
    cachedContentTokenCount: cached,
  };
  const chunk = (parts, more) =>
    event({
      candidates: [{ index: 0, content: { role: "model", parts }, ...more }],
      usageMetadata,
      modelVersion: model,
    });
  for (const text of pieces(reply.reasoning)) yield chunk([{ text, thought: true }]);
  for (const text of pieces(reply.text)) yield chunk([{ text }]);
  for (const [at, { name, args = {} }] of (reply.calls ?? []).entries())
    yield chunk([
      {
        functionCall: { name, args },
        ...(at === 0 && { thoughtSignature: signature }),
      },
    ]);
  yield chunk([{ text: "" }], {
    finishReason: { length: "MAX_TOKENS" }[reply.stop] ?? reply.stop ?? "STOP",
  });
}

export const failure = (message) => event({ error: { code: 503, message, status: "UNAVAILABLE" } });
