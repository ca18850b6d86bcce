// The ways to run code, with what a first script in each looks like: it reads a parameter and gives an output.
export const samples: Record<string, string> = {
  python3: `import json
import sys

given = sys.argv[1:]
name = given[0] if given else "you"
output = {"greeting": "Hello " + name}
print(json.dumps(output))
`,
  javascript: `const name = process.argv[2] ?? "you";
const greeting = "Hello " + name;
console.log(JSON.stringify({ greeting }));
`,
  javascript_vm: `function main_handler(parameters) {
  const name = parameters.argv0 ?? "you";
  return { greeting: "Hello " + name };
}
`,
  php: `<?php
$name = $argv[1] ?? "you";
$output = ["greeting" => "Hello $name"];
echo json_encode($output);
`,
  shell: `name="$1"
echo "Hello $name"
`,
  lua_vm: `function main_handler(parameters)
  local name = parameters.argv0 or "you"
  return "Hello " .. name
end
`,
  go: `package main

import "fmt"

func main() {
	fmt.Println("Hello")
}
`,
};
samples.go_vm = samples.go;

// First scripts for cloud functions, whose ways are followed by a version: "Python3.9".
const cloudSamples: Record<string, string> = {
  Python: `def main_handler(event, context):
    name = event.get("argv0", "you")
    return {"greeting": "Hello " + name}
`,
  Nodejs: `exports.main_handler = async (event, context) => {
  const name = event.argv0 ?? "you";
  return { greeting: "Hello " + name };
};
`,
  Php: `<?php
function main_handler($event, $context) {
    $name = ((array) $event)["argv0"] ?? "you";
    return ["greeting" => "Hello $name"];
}
`,
};
const cloudLanguages: Record<string, string> = {
  Python: "python3",
  python: "python3",
  Nodejs: "javascript",
  Php: "php",
};
const withoutVersion = (way: string) => way.replace(/(?<![\d.])[\d.]+$/, "");

// First scripts that run until somebody stops them. The one at the top is also what such a node begins with.
const lastingSamples: Record<string, string> = {
  python3: `import time

while True:
    # Watch a folder, a queue or a device here.
    time.sleep(5)
`,
  nodejs: `setInterval(() => {
  // Watch a folder, a queue or a device here.
}, 5000);
`,
  php: `<?php
while (true) {
    // Watch a folder, a queue or a device here.
    sleep(5);
}
`,
};

const isLasting = (code: string): boolean => Object.values(lastingSamples).includes(code);
export const isSample = (code: string): boolean =>
  !code.trim() || [samples, cloudSamples].some((all) => Object.values(all).includes(code)) || isLasting(code);
// What takes the place of a sample, or of a node's initial code, in this way.
export const sampleInstead = (code: string, way: string): string =>
  (isLasting(code) ? lastingSamples : samples)[way] ?? cloudSamples[withoutVersion(way)] ?? code;

// Stored snippets know the language only, however it is run.
export const languageOf = (way: string): string => cloudLanguages[withoutVersion(way)] ?? way.replace(/_vm$/, "");
