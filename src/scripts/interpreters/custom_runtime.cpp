/*
 * Supplies the environment of a custom node's code: a JavaScript function that installs the
 * globals, and the C++ work behind them. Each global that needs the host serialises a list of an
 * operation's name and its arguments; `CallHost` parses that list, `Answer` picks the work by the
 * name, and the JSON that goes back becomes a return value or a thrown Error. What the script
 * exports or returns gathers in `results`, and `report` turns it into the text of the whole run.
 * So `report` has to come last, after `run` or `fail`.
 */
#include "scripts/interpreters/custom_runtime.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/json/json.h"
#include "base/reason.h"
#include "base/text/encoding.h"
#include "base/text/utf8.h"
#include "http/client/client.h"
#include "scripts/interpreters/job.h"
#include "scripts/processes/worker_process.h"

namespace scripts {

// Call it before the script is evaluated, since it defines the globals and takes its own
// references to `parse` and `stringify`, which still work if the script replaces `JSON`. `written`
// sends a string as it is and anything else as JSON with sorted keys: {b: 1, a: 2} goes out as
// {"a":2,"b":1}. In `report`, a returned value wins over exports: exporting x = 1 and returning 5
// gives 5, exporting alone gives {"x":1}, and neither gives null.
const char* const kCustomRuntime = R"((host, params, describe) => {
    const { parse, stringify } = JSON;
    const results = Object.create(null);
    const plain = (value) => parse(stringify(value) ?? "null");
    const isObject = (value) => typeof value === "object" && value !== null;
    const textOf = (value) => {
        try {
            return (isObject(value) && !(value instanceof Error) && stringify(value)) || String(value);
        } catch {
            return "";
        }
    };
    const call = (...request) => {
        const [result, error] = parse(host(stringify(request)));
        if (error) throw new Error(error);
        return result;
    };
    const logAs = (level) => (...values) => void host(stringify(["log", level, values.map(textOf).join(" ")]));
    const sorted = (_, value) =>
        value && typeof value === "object" && !Array.isArray(value)
            ? Object.fromEntries(Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1)))
            : value;
    const written = (value) => (typeof value === "string" ? value : stringify(value, sorted) ?? "");
    const send = (method) => (url, options) => {
        const { body, headers } = isObject(options) ? options : {};
        const fields = isObject(headers) && !Array.isArray(headers) ? Object.entries(headers) : [];
        const answer = call("http", method, String(url), written(body), fields.map(([name, value]) => [name, written(value)]));
        try {
            answer.json = parse(answer.body);
        } catch {}
        return answer;
    };
    Object.assign(globalThis, {
        console: { log: logAs("log"), warn: logAs("warn"), error: logAs("error"), info: logAs("info") },
        http: { get: send("GET"), post: send("POST"), put: send("PUT"), delete: send("DELETE"), patch: send("PATCH") },
        crypto: {
            md5: (text) => call("md5", String(text)),
            sha256: (text) => call("sha256", String(text)),
            hmacSha256: (message, key) => call("hmacSha256", String(message), String(key)),
        },
        base64: { encode: (text) => call("encode", String(text)), decode: (text) => call("decode", String(text)) },
        sleep: (milliseconds) => void call("sleep", Math.min(Math.trunc(Number(milliseconds)) || 0, 30000)),
        params,
        exports: (name, value) => void (results[String(name)] = plain(value)),
    });

    let failure;
    let settled = false;
    const fail = (error) => {
        failure = describe(error);
        settled = true;
    };
    const run = async () => {
        try {
            const returned = typeof main_handler === "function" ? await main_handler(params) : undefined;
            if (returned !== undefined && returned !== null) results.__return = plain(returned);
            settled = true;
        } catch (error) {
            fail(error);
        }
    };
    const report = () => {
        if (!settled) failure = "main_handler returned a promise that nothing settles";
        const value = "__return" in results ? results.__return : Object.keys(results).length > 0 ? results : null;
        return stringify(failure === undefined ? { value } : { error: failure });
    };
    return { fail, run: () => void run(), report };
})";

namespace {

// Each header is a list of a name and a value, as `send` in the runtime builds it. The script's
// side adds `json` to the answer when the body can be parsed.
json::Value Send(const std::string& method, const std::string& url, const std::string& body,
                 const json::Array& headers) {
    // Made with the first request, which most scripts never send.
    static http::Client client;
    http::Outgoing request{.method = method, .url = url, .body = body, .redirects = 4, .publicOnly = true};
    for (const json::Value& header : headers)
        request.headers.Set(http::CanonicalName(json::To<std::string>(header.at(0))),
                            json::To<std::string>(header.at(1)));
    // Of the five methods on offer these are POST, PUT and PATCH. A type that the script has set
    // itself stays.
    if (method.starts_with('P') && request.headers.Get("Content-Type").empty())
        request.headers.Set("Content-Type", "application/json");
    try {
        const http::Response response = client.Send(request);
        return {{"status", response.status},
                {"body", base::DecodeText(response.body, response.headers.Get("Content-Type"))}};
    } catch (const base::Error& error) {
        // Nobody can tell where an address leads that can't be read.
        if (base::ReasonOf(error).code == "address") base::ThrowInvalid(std::string(http::kInnerAddress));
        // Any other failure goes on to `CallHost`, which sends its text back for the script to
        // catch.
        throw;
    }
}

// `request` holds the operation first: ["hmacSha256", "m", "k"] makes text(1) the message and
// text(2) the key. `log` and `sleep` have no result and fall through to the null at the end, as
// does an unknown name.
json::Value Answer(const json::Array& request) {
    const auto text = [&](std::size_t at) { return json::To<std::string>(request.at(at)); };
    const std::string operation = text(0);
    if (operation == "md5") return json::Value(base::MD5(text(1)));
    if (operation == "sha256") return json::Value(base::Sha256(text(1)));
    if (operation == "hmacSha256") return json::Value(base::HmacSha256Hex(text(1), text(2)));
    if (operation == "encode") return json::Value(base::Base64(text(1)));
    // Base64 may hold any bytes, but the answer travels as JSON, so they are made UTF-8 first.
    if (operation == "decode") return json::Value(base::ToUtf8(base::FromBase64(text(1))));
    // At once, since code that is killed returns nothing.
    if (operation == "log")
        worker::Send(json::Text(json::ToValue(Returned{.logs = {{text(1), text(2)}}, .isPart = true})));
    if (operation == "http") return Send(text(1), text(2), text(3), json::To<json::Array>(request.at(4)));
    // The runtime has already cut the number to whole milliseconds, with 30000 as the most and 0
    // for what isn't a number.
    if (operation == "sleep")
        std::this_thread::sleep_for(std::chrono::milliseconds(json::To<std::int64_t>(request.at(1))));
    return nullptr;
}

}  // namespace

// Turns every standard exception into an answer, because the caller is a callback of the
// JavaScript engine, whose own frames a C++ exception must not cross.
std::string CallHost(const std::string& request) {
    try {
        // One element means success: the `error` that `call` unpacks is then undefined. A failure
        // has two, null and the text.
        return json::Text(json::Array{Answer(json::Parse(request).as_array())});
    } catch (const std::exception& error) {
        return json::Text(json::Array{nullptr, base::ToUtf8(error.what())});
    }
}

}  // namespace scripts
