import { retry } from "../state/retry";
import { parseExactly } from "./json";

// What pages show of a failure, in the reader's language.
export interface PageText {
  key: string;
  values: Record<string, string>;
}

// A failure that the server reports in its answer, or that kept the answer from coming ("unreachable"). Its message is
// for programs and may be reworded.
export class ApiError extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly text?: PageText,
  ) {
    super(message);
  }
}

export const isRefusal = (error: unknown, ...codes: string[]): boolean =>
  error instanceof ApiError && codes.includes(error.code);

// Whether what the request was about isn't there, or not any more.
export const isMissing = (error: unknown): boolean =>
  isRefusal(error, "requestError.notExist") || (error instanceof ApiError && error.text?.key === "error.not_exist");

interface Surroundings {
  language: () => string;
  project: () => string;
  user: () => string;
  signedOut: () => void;
}

let surroundings: Surroundings = {
  language: () => "en",
  project: () => personalProject,
  user: () => "",
  signedOut: () => {},
};

// Counts how often somebody has signed in here. What was sent before may be refused only after that, which says nothing of
// the new session.
let signIns = 0;
export const countSignIn = () => void ++signIns;

// Called once at start: this module knows nothing of the page around it.
export function connect(given: Surroundings) {
  surroundings = given;
}

// The server reads this as the caller's own project. It wants it for accounts, projects and passwords.
export const personalProject = "0";

// The public URL of an API path or of a page, based on the address from which this page was loaded. The server knows
// only its own settings.
export const publicAddress = (path: string): string =>
  new URL(path.slice(path.search(/\/(v1|#)\//) + 1), location.href).href;

interface CallOptions {
  method?: "GET" | "POST" | "PUT" | "DELETE";
  body?: unknown;
  project?: string;
  patient?: boolean; // the work may take minutes
  left?: AbortSignal; // nobody waits for the answer any more
}

function timeLimit({ body, patient, left }: CallOptions): AbortSignal {
  const limit = AbortSignal.timeout(body instanceof FormData || patient ? 600_000 : 60_000);
  if (!left) return limit;
  const either = new AbortController();
  for (const signal of [limit, left]) signal.addEventListener("abort", () => either.abort());
  return either.signal;
}

// The server refuses what a page sends for somebody in whose place another window has signed in.
const headersFor = (project?: string) => ({
  Lang: surroundings.language(),
  Project: project ?? surroundings.project(),
  User: encodeURIComponent(surroundings.user()),
});

// Hands over each event of an answer that streams in, until it ends or "signal" aborts it.
export async function stream<Event>(path: string, body: unknown, take: (event: Event) => void, signal: AbortSignal) {
  let rest = "";
  let hasBegun = false;
  try {
    const answer = await fetch(`v1/${path}`, {
      method: "POST",
      headers: { "Content-Type": "application/json", ...headersFor() },
      body: JSON.stringify(body),
      signal,
    });
    if (!answer.ok || !answer.body) throw new ApiError("unreachable", `${answer.status}`);
    if (!answer.headers.get("Content-Type")?.startsWith("text/event-stream")) return void resultOf(await answer.text());
    const reader = answer.body.pipeThrough(new TextDecoderStream()).getReader();
    for (;;) {
      const { done, value } = await reader.read();
      // A server that is about to end answers with nothing at all.
      if (done && !hasBegun) throw new ApiError("unreachable", "The answer is empty.");
      if (done) return;
      hasBegun = true;
      const events = (rest + value).split("\n\n");
      rest = events.pop()!;
      for (const event of events) take(parseExactly(event.replace(/^data: /, "")) as Event);
    }
  } catch (error) {
    if (error instanceof ApiError) throw error;
    throw new ApiError("unreachable", String(error));
  }
}

type Attempt = <Answer>(work: () => Promise<Answer>) => Promise<Answer>;

async function fetchText(path: string, request: RequestInit): Promise<string> {
  const answer = await fetch(`v1/${path}`, request);
  const text = await answer.text();
  // From a proxy whose server starts again: as good as no answer.
  if ([502, 503].includes(answer.status)) throw new TypeError(`${answer.status}`);
  if (!answer.ok) throw new ApiError("unreachable", `${answer.status}`);
  return text;
}

async function send<Result>(path: string, options: CallOptions, attempt: Attempt): Promise<Result> {
  const method = options.method ?? "POST";
  const sentIn = signIns;
  // The browser itself names the type of a form with files.
  const form = options.body instanceof FormData && options.body;
  const request = {
    method,
    headers: {
      ...(!form && { "Content-Type": "application/json" }),
      ...headersFor(options.project),
    },
    body: method === "POST" || method === "PUT" ? form || JSON.stringify(options.body ?? {}) : undefined,
    signal: timeLimit(options),
  };
  try {
    return resultOf(await attempt(() => fetchText(path, request)), sentIn);
  } catch (error) {
    if (error instanceof ApiError) throw error;
    throw new ApiError("unreachable", String(error));
  }
}

// Sends a request that changes something, and only once: it may have arrived although no answer comes.
export const call = <Result = object>(path: string, options: CallOptions = {}) =>
  send<Result>(path, options, (work) => work());

// Sends a request that changes nothing, again if need be.
export const read = <Result = object>(path: string, options: CallOptions = {}) => send<Result>(path, options, retry);

// Throws what the server reports instead of sending a file from this address. A browser would save that as the file.
export async function requireFile(address: string): Promise<void> {
  const rest = new AbortController();
  const answer = await retry(() => fetch(address, { signal: rest.signal })).catch((error) => {
    throw new ApiError("unreachable", String(error));
  });
  if (answer.headers.has("Content-Disposition")) return rest.abort();
  resultOf(await answer.text());
}

function resultOf<Result>(text: string, sentIn = signIns): Result {
  if (text === "") return {} as Result;
  let response;
  try {
    response = parseExactly(text).response;
  } catch {
    throw new ApiError("unreachable", "The answer is no JSON.");
  }
  // Some results have a count named "error", so look for its code.
  if (response?.error?.code) {
    const { code, message, text } = response.error;
    if (code === "loginVerificationError" && sentIn === signIns) surroundings.signedOut();
    throw new ApiError(code, message, text);
  }
  return response as Result;
}
