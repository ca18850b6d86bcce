import type { Skill } from "../../api/agents/skills";

// A skill is Markdown below a front matter in YAML, which names and describes it.
const frontMatter = /^---[ \t]*\r?\n([^]*?)\r?\n---[ \t]*(\r?\n|$)/;

export const bodyOf = (text: string): string => text.replace(frontMatter, "");

export function titleIn(text: string): string {
  const name = /^name:(.*)/m.exec(frontMatter.exec(text)?.[1] ?? "")?.[1] ?? "";
  return name.trim().replace(/^(["'])(.*)\1$/, "$2");
}

// A text in JSON's quotes is YAML, too.
export const skillText = (name: string, description: string, body: string): string =>
  `---\nname: ${JSON.stringify(name)}\ndescription: ${JSON.stringify(description)}\n---\n\n${body.trim()}\n`;

// Under which unsaved texts of skills are kept: an agent's own ones apart from the project's.
export const skillKind = (agent = "") => (agent ? `skill-${agent}` : "skill");

// Stands for a skill that may be in no list any more.
export const skillIn = (dir: string): Skill => ({ dir, name: dir, description: "", builtin: false, scope: "project" });
