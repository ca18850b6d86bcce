// The languages of stored snippets, with the way in which they are tried out, if there is one, and their usual ending.
export const snippetLanguages: Record<string, { name: string; ending: string; way: string; tried: boolean }> = {
  python3: { name: "Python", ending: ".py", way: "python3", tried: true },
  javascript: { name: "JavaScript", ending: ".js", way: "javascript", tried: true },
  php: { name: "PHP", ending: ".php", way: "php", tried: true },
  shell: { name: "Shell", ending: ".sh", way: "shell", tried: true },
  lua: { name: "Lua", ending: ".lua", way: "lua_vm", tried: false },
  go: { name: "Go", ending: ".go", way: "go", tried: false },
};
export const languageOfFile = (filename: string): string =>
  Object.keys(snippetLanguages).find((key) => filename.endsWith(snippetLanguages[key].ending)) ?? "";
