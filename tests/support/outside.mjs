// A small HTTP server that stands for somebody else's service.
import { createServer } from "node:http";

// `answer({ method, path, query, headers, body })` gives the JSON of an answer, or { status, text, type }.
export async function startService(answer) {
  const requests = [];
  const http = createServer(async (request, response) => {
    let body = "";
    for await (const piece of request) body += piece;
    const { pathname, searchParams } = new URL(request.url, "http://localhost");
    const call = { method: request.method, path: pathname, query: searchParams, headers: request.headers, body };
    requests.push(call);
    const {
      status = 200,
      text,
      type = "application/json",
      ...json
    } = (await answer(call)) ?? { status: 404, text: "" };
    response.writeHead(status, { "Content-Type": type }).end(text ?? JSON.stringify(json));
  });
  await new Promise((resolve) => http.listen(0, "127.0.0.1", resolve));
  return {
    requests,
    url: `http://127.0.0.1:${http.address().port}`,
    stop: () => new Promise((resolve) => http.close(resolve).closeAllConnections()),
  };
}
