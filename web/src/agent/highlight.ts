import type { Language, LanguageSupport } from "@codemirror/language";
import type { Parser } from "@lezer/common";
import { ref } from "vue";
import { codeLanguages } from "../code/codeLanguages";
import { loadPart } from "../state/parts";

type Colour = (code: string) => string;

const names: Record<string, string> = {
  js: "javascript",
  ts: "javascript",
  typescript: "javascript",
  jsx: "javascript",
  py: "python",
  python3: "python",
  sh: "shell",
  bash: "shell",
  golang: "go",
};

const loaded = new Map<string, Colour | undefined>();
// Changes when another language has arrived, which colours texts that were plain.
export const arrivals = ref(0);

export const escapeHtml = (text: string) =>
  text.replace(/[&<>"]/g, (character) => ({ "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" })[character]!);

async function load(name: string) {
  loaded.set(name, undefined);
  const [support, { classHighlighter, highlightCode }] = await Promise.all([
    codeLanguages[name]!(),
    loadPart(() => import("@lezer/highlight")),
  ]);
  const language = "language" in support ? (support as LanguageSupport).language : (support as unknown as Language);
  const parser: Parser = language.parser;
  loaded.set(name, (code) => {
    let html = "";
    highlightCode(
      code,
      parser.parse(code),
      classHighlighter,
      (text, classes) => (html += classes ? `<span class="${classes}">${escapeHtml(text)}</span>` : escapeHtml(text)),
      () => (html += "\n"),
    );
    return html;
  });
  arrivals.value++;
}

// The code as HTML: plain at first, and coloured once its language is loaded.
export function colourCode(code: string, language: string): string {
  const name = names[language.toLowerCase()] ?? language.toLowerCase();
  if (name in codeLanguages && !loaded.has(name)) load(name).catch(() => {}); // it stays plain
  return loaded.get(name)?.(code) ?? escapeHtml(code);
}
