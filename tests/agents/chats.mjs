// Talks with agents over the HTTP API, for the tests in this folder.
import { startModels } from "../support/models/peer.mjs";
import { startServer } from "../support/server.mjs";
import { administrator } from "../api/people.mjs";

// A server whose administrator has a key for a model that says what the test wants: `models.replies`.
export async function startChats(options = {}) {
  const models = await startModels();
  const server = await startServer({ ...options, settings: [models.settings, options.settings ?? ""].join("\n") });
  const owner = await administrator(server);
  await addKey(owner, models);
  const stop = async () => {
    await server.stop();
    models.stop();
  };
  return { models, server, owner, stop };
}

export const addKey = (somebody, models, product = "glm") =>
  somebody.post("/v1/credential/create", {
    name: "Model",
    template: "llm-apikey",
    default: true,
    parameters: { product, api_key: models.keys[product] },
  });

export const eventsIn = (text) =>
  text
    .split("\n\n")
    .filter(Boolean)
    .map((event) => JSON.parse(event.replace(/^data: /, "")));

// Says something and waits for the end. Resolves to the events and what they come to.
export async function say(somebody, message, more = {}) {
  const { body } = await somebody.send("POST", "/v1/agent/chat", { message, ...more });
  if (!body.startsWith("data: ")) return JSON.parse(body).response;
  const events = eventsIn(body);
  const join = (type) =>
    events
      .filter((event) => event.type === type)
      .map(({ content }) => content)
      .join("");
  return { events, session: events[0].sessionId, text: join("content"), error: join("error") };
}

export const messagesOf = async (somebody, session) =>
  (await somebody.get(`/v1/agent/sessions/${session}/messages`)).list;

// Has the model call these tools in one turn: [name, arguments] each. Resolves to what it then reads of them, beside
// what `say` resolves to.
export async function callTools(models, somebody, calls, more) {
  const message = `Please call ${calls.map(([name]) => name).join(", ")}.`;
  const read = [];
  models.answer = ({ messages }) => {
    const { role, text } = messages.at(-1);
    if (role === "tool") read.push(...messages.slice(-calls.length).map((result) => result.text));
    else if (text.endsWith(message)) return { calls: calls.map(([name, args]) => ({ name, args })) };
    return { text: "Done." };
  };
  return { ...(await say(somebody, message, more)), read };
}
