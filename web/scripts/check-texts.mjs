// The six catalogues hold the same keys and placeholders, and neither the editor nor the nodes' descriptions nor the
// server's refusals use a key that they lack. Pages know the bots of every chat platform.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { readIni } from "../src/state/ini.js";

const root = fileURLToPath(new URL("../..", import.meta.url));
const locales = join(root, "src/config/locales");
const problems = [];

function readCatalogue(language) {
  const texts = new Map();
  for (const file of readdirSync(join(locales, language))) readFile(`${language}/${file}`, texts);
  return texts;
}

function readFile(name, texts) {
  for (const { key, text, lineNumber } of readIni(readFileSync(join(locales, name), "utf8"))) {
    if (!key) problems.push(`${name}:${lineNumber}: neither a heading nor "key = text"`);
    else if (texts.has(key)) problems.push(`${name}:${lineNumber}: ${key} stands twice`);
    else texts.set(key, text);
  }
}

const placeholders = (text) => (text.match(/%s|\{\w+\}|\{\{[\w.]+\}\}/g) ?? []).sort().join(" ");

const english = readCatalogue("en");
for (const name of readdirSync(locales)) {
  const texts = readCatalogue(name);
  for (const [key, text] of english) {
    if (!texts.has(key)) problems.push(`${name}: ${key} is missing`);
    else if (placeholders(texts.get(key)) !== placeholders(text))
      problems.push(`${name}: ${key} has other placeholders`);
  }
  for (const key of texts.keys()) if (!english.has(key)) problems.push(`${name}: ${key} has no English text`);
}

const sources = join(root, "web/src");
for (const name of readdirSync(sources, { recursive: true })) {
  if (!/\.(vue|ts)$/.test(name)) continue;
  const source = readFileSync(join(sources, name), "utf8");
  const keys = [...source.matchAll(/\bt\(\s*["']([\w.]+)["']/g)].map(([, key]) => key);
  // A page with a list names the section of its words.
  for (const [, subject] of source.matchAll(/\ssubject="(\w+)"/g))
    keys.push(...["text", "search", "empty"].map((word) => `${subject}.${word}`));
  for (const key of keys) if (!english.has(key)) problems.push(`web/src/${name}: no text for ${key}`);
}

const server = join(root, "src");
for (const name of readdirSync(server, { recursive: true })) {
  if (!/\.(cpp|h)$/.test(name)) continue;
  for (const [, key] of readFileSync(join(server, name), "utf8").matchAll(/\bOnPages\(\s*"([^"]*)"/g))
    if (!english.has(key)) problems.push(`src/${name}: no text for ${key}`);
}

// Whoever takes an example in English gets what its file says.
const examples = readFileSync(join(sources, "pages/workflows/examples.ts"), "utf8");
for (const [, example, file] of examples.matchAll(/^ {2}(\w+): "([^"]+)",$/gm)) {
  const { apps, stickyNotes = [] } = JSON.parse(readFileSync(join(root, `web/public/examples/${file}.json`), "utf8"));
  const ofNodes = apps.flatMap(({ instId, name, parameters }) => [
    [instId, name],
    ...Object.entries(parameters).map(([setting, text]) => [`${instId}_${setting}`, text]),
  ]);
  const texts = [...ofNodes, ...stickyNotes.map(({ id, content }) => [id, content])];
  const said = new Map(texts.map(([key, text]) => [`example_${example}.${key}`, text]));
  for (const [key, text] of english)
    if (key.startsWith(`example_${example}.`) && said.get(key) !== text)
      problems.push(`web/public/examples/${file}.json: ${key} says something else`);
}

// Pages know the server's name for everybody's agent in any language.
const agentNames = readFileSync(join(sources, "api/agents/agentNames.ts"), "utf8");
for (const name of readdirSync(locales)) {
  const given = readCatalogue(name).get("default_agent_name");
  if (!agentNames.includes(`"${given}"`)) problems.push(`web/src/api/agents/agentNames.ts lacks ${given}`);
}

const inCatalogue = (key) => key.replace(/\W/g, "_");
const { shared, kinds } = JSON.parse(readFileSync(join(root, "src/accounts/credentials/kinds.json"), "utf8"));
const bots = kinds.filter(({ bot }) => bot).map(({ key }) => key);
const wanted = kinds.flatMap(({ key, bot }) => [
  `credentials.kind_${inCatalogue(key)}`,
  ...(bot?.platform ? [`chatbots.on_${inCatalogue(bot.platform)}`] : []),
  ...Array.from({ length: bot?.steps ?? 0 }, (_, index) => `bot_setup.${inCatalogue(key)}_${index + 1}`),
]);
for (const { key, hint, name, hidden, choices = [] } of [...Object.values(shared), ...kinds.map(({ fields }) => fields)]
  .flat()
  .filter((field) => typeof field !== "string")) {
  wanted.push(...choices.map((choice) => `credentials.choice_${inCatalogue(choice)}`));
  if (hint) wanted.push(hint);
  if (!name && !hidden) wanted.push(`credentials.field_${key}`);
}
for (const key of wanted)
  if (!english.has(key)) problems.push(`src/accounts/credentials/kinds.json: no text for ${key}`);

const nodes = join(root, "src/nodes");
for (const name of readdirSync(nodes, { recursive: true })) {
  if (!name.endsWith(".json")) continue;
  const { starts, settings = [] } = JSON.parse(readFileSync(join(nodes, name), "utf8"));
  for (const { kind, choices, use } of settings) {
    if (starts && use === "bot" && !bots.includes(choices[0]))
      problems.push(`src/nodes/${name}: src/accounts/credentials/kinds.json describes no bot ${choices[0]}`);
    // GET and POST are words of their own.
    for (const choice of kind === "choice" ? choices.filter((word) => !/^[A-Z]+$/.test(word)) : [])
      if (!english.has(`canvas.choice_${choice}`)) problems.push(`src/nodes/${name}: no text for the choice ${choice}`);
  }
}

if (problems.length > 0) {
  console.error(problems.join("\n"));
  process.exit(1);
}
