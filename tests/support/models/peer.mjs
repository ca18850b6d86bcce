// One local peer for the providers of language models. It speaks their four protocols, refuses what they refuse, and
// answers as it is told.
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import { text as read } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import * as anthropic from "./anthropic.mjs";
import { embed } from "./embeddings.mjs";
import * as gemini from "./gemini.mjs";
import * as ollama from "./ollama.mjs";
import * as openai from "./openai.mjs";
import { Refusal } from "./refusal.mjs";

const providers = JSON.parse(readFileSync(new URL("../../../src/ai/models/providers.json", import.meta.url), "utf8"));
const protocols = { openai, anthropic, gemini, ollama };

const lastText = ({ messages }) => messages.findLast(({ role }) => role === "user")?.text ?? "";

async function send(response, bytes, size) {
  const pieces = size ? Math.ceil(bytes.length / size) : 1;
  for (let at = 0; at < pieces && !response.destroyed; ++at) {
    response.write(size ? bytes.subarray(at * size, (at + 1) * size) : bytes);
    if (size) await pause(1);
  }
}

// Sends a reply, with the misfortune that it asks for.
async function stream(response, protocol, question, reply) {
  if (reply.raw !== undefined) return response.end(reply.raw);
  response.writeHead(200, {
    "Content-Type": protocol.contentType ?? "text/event-stream",
  });
  response.flushHeaders();
  let sent = 0;
  for (const event of protocol.events(question, reply)) {
    if (sent === reply.breakAfter) return response.destroy();
    if (sent === reply.endAfter) return response.end();
    if (sent === reply.stallAfter) return;
    if (sent === reply.errorAfter) return response.end(protocol.failure(reply.error ?? "overloaded"));
    if (response.destroyed) return;
    await send(response, Buffer.from(event), reply.bytes);
    if (reply.gap) await pause(reply.gap);
    ++sent;
  }
  response.end();
}

// Resolves to
//   url         for each provider of src/ai/models/providers.json, the address to set
//   origin      the beginning of all of them; an image lies below it at /picture
//   settings    lines for a server's conf/app.conf that lead all providers here
//   keys        the key that each provider accepts: "openai-key", ...
//   questions   what was asked: { provider, model, messages: [{ role, text, images, calls, callId }], tools, thinking,
//               headers, body }
//   replies     the next answers, first in, first out:
//                 text, reasoning, calls: [{ name, args }], stop: "length", usage: { prompt, completion, cached }
//                 status, error      refuse it with this status and message
//                 raw                send this text as it is
//                 clock              add so many pieces to the text, each the time in nanoseconds at which it is sent
//                 gap                milliseconds between the pieces
//                 bytes              write so many bytes at a time
//                 breakAfter, endAfter, stallAfter, errorAfter    after so many events the connection breaks, the answer
//                                    ends, it goes silent, or the provider reports an error in it
//   answer      gives the reply to a question once there are no `replies`; repeats what was said unless you set it
//   title       the name that it gives every chat session, or a promise of one. The server asks for it at a time of its own, so that question
//               is neither among the `questions` nor takes one of the `replies`.
//   refused     what it refused because it was wrong, not because it was told to: the reasons
//   window      if set: how many tokens a model can read, of three bytes each
//   rate        if set: the maximum number of requests in a second; further ones are refused with status 429
//   busyUntil   if set: until this moment it refuses all requests with status 429, and says when to come back
//   stop()
export async function startModels() {
  const peer = {
    keys: Object.fromEntries(providers.map(({ key }) => [key, `${key}-key`])),
    questions: [],
    replies: [],
    refused: [],
    title: "A conversation",
    answer: (question) => ({ text: `You said: ${lastText(question)}` }),
  };
  let times = [];

  const isLimited = () => {
    times = times.filter((time) => time > Date.now() - 1000);
    return peer.rate !== undefined && times.push(Date.now()) > peer.rate;
  };

  const wait = () => Math.ceil(((peer.busyUntil ?? 0) - Date.now()) / 1000);

  // Replies and questions for programs that aren't written in JavaScript.
  async function control(request, response) {
    if (request.method === "POST") peer.replies.push(...JSON.parse(await read(request)));
    if (request.method === "DELETE") return response.end("{}", peer.stop);
    response.end(JSON.stringify(request.method === "GET" ? peer.questions.splice(0) : {}));
  }

  async function serve(request, response) {
    const { pathname, searchParams } = new URL(request.url, "http://peer");
    if (pathname === "/control") return control(request, response);
    if (pathname === "/picture") return response.writeHead(200, { "Content-Type": "image/png" }).end("hi");
    const [, key, path] = /^\/([^/]+)(\/.*)$/.exec(pathname) ?? [];
    const provider = providers.find((each) => each.key === key);
    if (!provider) return response.writeHead(404).end("<h1>Not found</h1>");
    const protocol = protocols[provider.protocol ?? "openai"];
    let isPlanned = false;
    try {
      const given = protocol.keyOf(request.headers, searchParams);
      if (provider.needsKey !== false && given !== peer.keys[key]) throw new Refusal(401, "Incorrect API key provided");
      if (isLimited() || wait() > 0) throw new Refusal(429, "Rate limit reached for requests");
      const sent = request.method === "POST" ? await read(request) : "";
      if (peer.window < sent.length / 3) throw new Refusal(400, "This model's maximum context length is exceeded");
      const body = sent && JSON.parse(sent);
      const json = (answer) =>
        response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(answer));
      if (request.method === "GET" && path === protocol.modelsPath) return json(protocol.models(key));
      if (path === protocol.embeddingsPath) return json(protocol.embeddings(key, body, embed));
      if (!protocol.path.test(path)) throw new Refusal(404, "Unknown request URL");
      const question = {
        provider: key,
        headers: request.headers,
        body,
        ...protocol.read(provider, body, path),
      };
      if (question.model === "no-such-model") throw new Refusal(404, `The model ${question.model} does not exist`);
      if (question.messages[0]?.text.startsWith("You name chat sessions"))
        return await stream(response, protocol, question, { text: await peer.title });
      peer.questions.push(question);
      const reply = peer.replies.shift() ?? (await peer.answer(question));
      isPlanned = Boolean(reply.status);
      if (isPlanned) throw new Refusal(reply.status, reply.error ?? "Something went wrong");
      await stream(response, protocol, question, reply);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      if (!isPlanned) peer.refused.push(`${key}: ${error.message}`);
      const answer = JSON.stringify(protocol.refusal(error));
      if (wait() > 0) response.setHeader("Retry-After", wait());
      response.writeHead(error.status, { "Content-Type": "application/json" }).end(answer);
    }
  }

  const server = createServer({ noDelay: true }, serve).listen(0, "127.0.0.1");
  await once(server, "listening");
  const origin = `http://127.0.0.1:${server.address().port}`;
  peer.origin = origin;
  peer.url = Object.fromEntries(providers.map(({ key }) => [key, `${origin}/${key}`]));
  peer.settings = providers.map(({ key, setting }) => `${setting} = ${peer.url[key]}`).join("\n");
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
  };
  return peer;
}
