// Runs the peer as a program of its own and prints its address. POST /control adds a list of replies, GET /control tells
// what was asked since the last time, and DELETE /control ends it.
import { startModels } from "./peer.mjs";

const parent = process.ppid;
const { origin } = await startModels();
console.log(origin);
setInterval(() => process.ppid !== parent && process.exit(), 500).unref();
