// The API of Ollama.
import { pieces, require, usageOf } from "./refusal.mjs";

export const path = /^\/api\/chat$/;
export const modelsPath = "/api/tags";
export const embeddingsPath = "/api/embed";
export const contentType = "application/x-ndjson";
export const keyOf = () => undefined;
export const refusal = ({ message }) => ({ error: message });

export const models = () => ({
  models: ["llama3:latest", "nomic-embed-text:latest"].map((model) => ({
    name: model,
    model,
    size: 1,
  })),
});

export function embeddings(_provider, { model, input }, embed) {
  require(model, "model is required");
  return { model, embeddings: [input].flat().map(embed) };
}

export function read(_provider, { model, messages, think, tools }) {
  require(model && messages?.length, "model and messages are required");
  require(!think || !/^plain/.test(model), `"${model}" does not support thinking`);
  const bytes = /^[A-Za-z0-9+/]+=*$/;
  for (const { images = [] } of messages) for (const image of images) require(bytes.test(image), "illegal base64 data");
  const turns = messages.map(({ role, content, images = [] }) => ({
    role,
    text: content,
    images,
  }));
  return {
    model,
    messages: turns,
    tools: tools ?? [],
    thinking: think ?? false,
  };
}

export function* events({ model }, reply) {
  const line = (more) => `${JSON.stringify({ model, created_at: "2026-01-01T00:00:00Z", done: false, ...more })}\n`;
  const message = (more) => line({ message: { role: "assistant", content: "", ...more } });
  for (const thinking of pieces(reply.reasoning)) yield message({ thinking });
  for (const content of pieces(reply.text)) yield message({ content });
  const { prompt, completion } = usageOf(reply);
  const figures = { prompt_eval_count: prompt, eval_count: completion };
  yield line({
    message: { role: "assistant", content: "" },
    done: true,
    done_reason: reply.stop ?? "stop",
    ...figures,
  });
}

export const failure = (message) => `${JSON.stringify({ error: message })}\n`;
