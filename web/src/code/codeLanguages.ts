import type { Extension } from "@codemirror/state";
import { loadPart } from "../state/parts";

type Load = () => Promise<Extension>;

const lazy =
  (load: Load): Load =>
  () =>
    loadPart(load);
const legacy = (load: () => Promise<object>, name: string) =>
  lazy(async () => {
    const [{ StreamLanguage }, mode] = await Promise.all([import("@codemirror/language"), load()]);
    return StreamLanguage.define((mode as Record<string, never>)[name]);
  });

// What a code field can colour. Each is loaded by the first field that shows it.
export const codeLanguages: Record<string, Load> = {
  json: lazy(async () => (await import("@codemirror/lang-json")).json()),
  javascript: lazy(async () => (await import("@codemirror/lang-javascript")).javascript()),
  python: lazy(async () => (await import("@codemirror/lang-python")).python()),
  php: lazy(async () => (await import("@codemirror/lang-php")).php({ plain: true })),
  lua: legacy(() => import("@codemirror/legacy-modes/mode/lua"), "lua"),
  go: legacy(() => import("@codemirror/legacy-modes/mode/go"), "go"),
  sql: legacy(() => import("@codemirror/legacy-modes/mode/sql"), "standardSQL"),
  shell: legacy(() => import("@codemirror/legacy-modes/mode/shell"), "shell"),
};

// The language within a name such as "python3", "lua_vm" or "Nodejs18.15".
export function languageIn(text: string): string {
  const name = text.toLowerCase();
  if (name.startsWith("nodejs")) return "javascript";
  return Object.keys(codeLanguages).find((language) => name.includes(language)) ?? "plain";
}
