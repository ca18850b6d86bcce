import type { FileContent } from "../../api/workspace/files";

const maxShown = 10 * 1024 * 1024;

// What the page can do with a file: edit it, show it, or only hand it on.
export type Kind = "text" | "picture" | "other";

export const isTooLarge = ({ size }: { size: number }) => size > maxShown;

// The server sends the bytes of a picture as Base64, which is longer than the file, and any other file as text.
export function kindOf({ content, size }: FileContent): Kind {
  const isBase64 = size > 0 && content.length === Math.ceil(size / 3) * 4 && /^[\w+/]+=*$/.test(content.slice(0, 100));
  if (isBase64) return "picture";
  // Bytes that are no text have been replaced.
  return /[\0\uFFFD]/.test(content) ? "other" : "text";
}

const languages: Record<string, string> = {
  json: "json",
  js: "javascript",
  mjs: "javascript",
  ts: "javascript",
  py: "python",
  php: "php",
  lua: "lua",
  go: "go",
  sql: "sql",
  sh: "shell",
};

export const languageOf = (name: string) => languages[name.slice(name.lastIndexOf(".") + 1).toLowerCase()] ?? "plain";
