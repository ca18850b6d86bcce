// A local peer for Dropbox's upload of files. It refuses what the real service refuses, in its words, and answers as it
// does.
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { buffer } from "node:stream/consumers";

const token = "sl.local-token";
const maxBytes = 150 * 1024 * 1024;
const types = ["application/octet-stream", "text/plain; charset=dropbox-cors-hack"];
const known = ["path", "mode", "autorename", "client_modified", "mute", "property_groups", "strict_conflict"];

// The digest of the digests of each 4 MB.
function contentHash(bytes) {
  const hash = createHash("sha256");
  for (let at = 0; at < bytes.length; at += 4 << 20)
    hash.update(
      createHash("sha256")
        .update(bytes.subarray(at, at + (4 << 20)))
        .digest(),
    );
  return hash.digest("hex");
}

const inWords = (message) => [400, `Error in call to API function "files/upload": ${message}`];
const refusal = (status, summary, tag) => [status, { error_summary: `${summary}/...`, error: { ".tag": tag } }];

// Gives the status and the body of an answer.
function take(headers, bytes, files) {
  if (!/^Bearer \S+$/.test(headers.authorization ?? "")) return inWords('Invalid "Authorization" header.');
  if (headers.authorization !== `Bearer ${token}`) return refusal(401, "invalid_access_token", "invalid_access_token");
  if (!types.includes(headers["content-type"])) return inWords('Bad HTTP "Content-Type" header.');
  let wanted;
  try {
    if (!/^[\x20-\x7e]+$/.test(headers["dropbox-api-arg"])) throw new Error("not ASCII");
    wanted = JSON.parse(headers["dropbox-api-arg"]);
  } catch {
    return inWords('HTTP header "Dropbox-API-Arg": could not decode input as JSON');
  }
  const unknown = Object.keys(wanted).find((name) => !known.includes(name));
  if (unknown) return inWords(`request body: unknown field '${unknown}'`);
  const { path, mode = "add" } = wanted;
  if (typeof path !== "string" || !/^\/[^]*$/.test(path)) return inWords("request body: path: did not match pattern");
  if (!["add", "overwrite"].includes(mode[".tag"] ?? mode)) return inWords("request body: mode: unknown tag");
  if (path.includes("//") || path.endsWith("/")) return refusal(409, "path/malformed_path", "path");
  if (bytes.length > maxBytes) return refusal(409, "payload_too_large", "payload_too_large");
  if (files.has(path) && (mode[".tag"] ?? mode) === "add") return refusal(409, "path/conflict/file", "path");
  files.set(path, bytes);
  const now = new Date().toISOString().replace(/\.\d+/, "");
  const name = path.split("/").at(-1);
  const times = { client_modified: now, server_modified: now };
  const about = { id: "id:a4ayc_80_OEAAAAAAAAAXw", rev: "a1c10ce0dd78", is_downloadable: true };
  const content = { size: bytes.length, content_hash: contentHash(bytes) };
  return [200, { name, path_lower: path.toLowerCase(), path_display: path, ...about, ...times, ...content }];
}

// Resolves to
//   settings      a line for a server's conf/app.conf
//   token         what a credential must hold
//   files         the content of each uploaded file, by its path
//   hasPortal     whether a page to sign in to the network answers instead; a test may change it
//   stop()
export async function startDropbox() {
  const files = new Map();
  const peer = { token, files, hasPortal: false };
  const server = createServer(async (request, response) => {
    const bytes = await buffer(request);
    if (peer.hasPortal)
      return request.url === "/portal" ? response.end("{}") : response.writeHead(302, { Location: "/portal" }).end();
    const known = request.method === "POST" && request.url === "/2/files/upload";
    const [status, body] = known ? take(request.headers, bytes, files) : [404, "Unknown API function"];
    const isText = typeof body === "string";
    response.writeHead(status, { "Content-Type": isText ? "text/plain; charset=utf-8" : "application/json" });
    response.end(isText ? body : JSON.stringify(body));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  peer.url = `http://127.0.0.1:${server.address().port}/2`;
  peer.settings = `DropboxContentUrl = ${peer.url}/`;
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
  };
  return peer;
}
