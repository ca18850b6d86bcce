// One local peer for the two services of Tencent Cloud that the server calls: cloud functions and speech recognition. It
// recomputes each signature, and runs the functions with the programs of this machine.
import { execFile } from "node:child_process";
import { createHash, createHmac } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text as read } from "node:stream/consumers";
import { promisify } from "node:util";
import { inflateRawSync } from "node:zlib";

const run = promisify(execFile);
const account = { id: "AKIDexample", secret: "a-secret-key" };
const services = { scf: "2018-04-16", asr: "2019-06-14" };

const digest = (text) => createHash("sha256").update(text).digest("hex");
const hmac = (text, key, form) => createHmac("sha256", key).update(text).digest(form);

// The signature method "TC3-HMAC-SHA256", from the request as it has arrived.
function authorization({ method, url, headers }, body, service) {
  const timestamp = headers["x-tc-timestamp"];
  const day = new Date(timestamp * 1000).toISOString().slice(0, 10);
  const scope = `${day}/${service}/tc3_request`;
  const signed = `content-type:${headers["content-type"]}\nhost:${headers.host.replace(/:\d+$/, "")}\n`;
  const canonical = [method, url, "", signed, "content-type;host", digest(body)].join("\n");
  const key = [day, service, "tc3_request"].reduce((key, part) => hmac(part, key), `TC3${account.secret}`);
  const signature = hmac(["TC3-HMAC-SHA256", timestamp, scope, digest(canonical)].join("\n"), key, "hex");
  return `TC3-HMAC-SHA256 Credential=${account.id}/${scope}, SignedHeaders=content-type;host, Signature=${signature}`;
}

// Writes the files of a ZIP archive, as its directory at the end lists them.
function unpack(zip, folder) {
  const end = zip.length - 22;
  let entry = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0; --left) {
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map((at) => zip.readUInt16LE(entry + at));
    const file = join(folder, zip.toString("utf8", entry + 46, entry + 46 + nameLength));
    const local = zip.readUInt32LE(entry + 42);
    const begin = local + 30 + zip.readUInt16LE(local + 26) + zip.readUInt16LE(local + 28);
    const content = zip.subarray(begin, begin + zip.readUInt32LE(entry + 20));
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, zip.readUInt16LE(entry + 10) === 0 ? content : inflateRawSync(content));
    entry += 46 + nameLength + extraLength + commentLength;
  }
}

class Refusal extends Error {
  constructor(Code, Message = Code) {
    super(Message);
    this.answer = { Error: { Code, Message } };
  }
}

// What calls main_handler in each language: it gets the event as an argument and prints the result as JSON.
const starters = {
  Python: [
    "python3",
    "-c",
    "import sys, json, index; print(json.dumps(index.main_handler(json.loads(sys.argv[1]), None)))",
  ],
  Nodejs: [
    "node",
    "-e",
    `require("./index").main_handler(JSON.parse(process.argv[1]), {}).then((value) => console.log(JSON.stringify(value)))`,
  ],
  Php: ["php", "-r", `require "index.php"; echo json_encode(main_handler(json_decode($argv[1]), null));`],
};

// Resolves to
//   settings     lines for a server's conf/app.conf
//   credential   the parameters of a credential for the same account
//   calls        the actions that were accepted, in their order
//   functions    by name: { runtime, timeout, state, folder }
//   namespaces   their names; a test may delete what is in either
//   stop()
export async function startTencentCloud() {
  const folder = mkdtempSync(join(tmpdir(), "quenrift-cloud-"));
  const functions = new Map();
  const namespaces = new Set();
  const peer = { calls: [], functions, namespaces, credential: { secret_id: account.id, secret_key: account.secret } };
  let versions = 0;

  function store(entry, { ZipFile }) {
    entry.folder = join(folder, String(++versions));
    unpack(Buffer.from(ZipFile, "base64"), entry.folder);
    // It isn't ready at once, as at the real service.
    entry.state = "Creating";
    setTimeout(() => (entry.state = "Active"), 100);
  }
  function find({ FunctionName, Namespace }) {
    if (!namespaces.has(Namespace)) throw new Refusal("ResourceNotFound.Namespace");
    const entry = functions.get(FunctionName);
    if (!entry) throw new Refusal("ResourceNotFound.FunctionName");
    return entry;
  }

  const actions = {
    CreateNamespace({ Namespace }) {
      if (namespaces.has(Namespace)) throw new Refusal("ResourceInUse.Namespace");
      namespaces.add(Namespace);
    },
    CreateFunction({ FunctionName, Namespace, Code, Runtime, Timeout }) {
      if (!namespaces.has(Namespace)) throw new Refusal("ResourceNotFound.Namespace");
      if (!/^[a-z][\w-]{0,58}[a-z\d]$/i.test(FunctionName)) throw new Refusal("InvalidParameterValue.FunctionName");
      if (functions.has(FunctionName)) throw new Refusal("ResourceInUse.Function");
      const entry = { runtime: Runtime, timeout: Timeout };
      functions.set(FunctionName, entry);
      store(entry, Code);
    },
    UpdateFunctionCode(request) {
      store(find(request), request.Code);
    },
    GetFunction(request) {
      return { FunctionName: request.FunctionName, Status: find(request).state };
    },
    async InvokeFunction(request) {
      const { folder: cwd, runtime, timeout, state } = find(request);
      if (state !== "Active") throw new Refusal("FailedOperation.FunctionStatusError");
      const [program, ...args] = starters[runtime.replace(/[\d.]+$/, "")];
      try {
        const { stdout } = await run(program, [...args, request.Event], { cwd, timeout: timeout * 1000 });
        return { Result: { RetMsg: stdout.trim(), ErrMsg: "", InvokeResult: 0 } };
      } catch (error) {
        const errorMessage = error.killed ? "Invoking task timed out" : error.stderr;
        return { Result: { RetMsg: "", ErrMsg: JSON.stringify({ errorCode: -1, errorMessage }), InvokeResult: -1 } };
      }
    },
    CreateAsyncRecognitionTask({ EngineType }) {
      if (!EngineType) throw new Refusal("InvalidParameter", "EngineType");
      return peer.withoutTask ? {} : { Data: { TaskId: 4711 } };
    },
  };

  const server = createServer(async (request, response) => {
    const body = await read(request);
    const { "x-tc-action": action, "x-tc-version": version, "x-tc-timestamp": timestamp } = request.headers;
    const service = Object.keys(services).find((name) => services[name] === version);
    let answer;
    try {
      if (Math.abs(Date.now() / 1000 - timestamp) > 300) throw new Refusal("AuthFailure.SignatureExpire");
      if (request.headers.authorization !== authorization(request, body, service))
        throw new Refusal("AuthFailure.SignatureFailure");
      if (service === "scf" && request.headers["x-tc-region"] !== "ap-hongkong") throw new Refusal("UnsupportedRegion");
      answer = (await actions[action](JSON.parse(body))) ?? {};
      peer.calls.push(action);
    } catch (error) {
      answer = error.answer ?? { Error: { Code: "InternalError", Message: String(error) } };
    }
    response.setHeader("Content-Type", "application/json");
    response.end(JSON.stringify({ Response: { ...answer, RequestId: `request-${Date.now()}` } }));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");

  const url = `http://127.0.0.1:${server.address().port}`;
  peer.port = server.address().port;
  peer.settings = [
    "EnableServerless = true",
    `QcloudSecretId = ${account.id}`,
    `QcloudSecretKey = ${account.secret}`,
    `ScfApiUrl = ${url}/`,
    `AsrApiUrl = ${url}`,
  ].join("\n");
  peer.stop = () => {
    server.close();
    server.closeAllConnections();
    rmSync(folder, { recursive: true, force: true });
  };
  return peer;
}
