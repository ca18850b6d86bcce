import { language } from "../../state/language";
import { call, read } from "../call";
import type { Versioned } from "../versions";

// Instructions that agents read when a task calls for them.
export interface Skill {
  dir: string; // its folder, by which agents and cards know it
  name: string;
  description: string;
  builtin: boolean;
  scope: "system" | "project" | "agent"; // whose it is
  locales?: Record<string, { name: string; description: string }>;
}

// With a card, its own skills are among them.
export const listSkills = async (agentUid = "") =>
  (await read<{ list: Skill[] }>(`system/skills?${new URLSearchParams({ agentUid })}`, { method: "GET" })).list;

// Name and description in this person's language.
export function skillWords({ name, description, locales }: Skill) {
  const own = locales?.[language.value];
  return { name: own?.name || name, description: own?.description || description };
}

// All below are about the project's skills or, with a card, about its own.

// The whole text of its "SKILL.md".
export interface SkillText extends Versioned {
  content: string;
}
export const fetchSkill = (dir: string, agentUid = "") =>
  read<SkillText>(`system/skill_md?${new URLSearchParams({ dir, agentUid })}`, { method: "GET" });
// Gives its folder. Without one, it is a new skill, and the server names its folder.
const saveSkill = (skill: { dir: string; content: string; agentUid: string; version?: string }) =>
  call<{ dir: string } & Versioned>("system/save_skill_md", { body: skill });
export const skillThings = (agentUid = "") => ({
  fetch: (dir: string) => fetchSkill(dir, agentUid),
  change: (dir: string, { content, version }: { content: string; version: string }) =>
    saveSkill({ dir, content, version, agentUid }),
  create: async ({ content }: { content: string }) => (await saveSkill({ dir: "", content, agentUid })).dir,
  search: async ({ content }: { content: string }) =>
    (await listSkills(agentUid))
      .filter(({ name, builtin }) => !builtin && content.includes(name))
      .map(({ dir }) => dir),
});
export const deleteSkill = (dir: string, agentUid = "") => call("system/delete_skill", { body: { dir, agentUid } });

// A ZIP archive, or a Markdown file alone. Gives its folder.
export async function uploadSkill(file: File, agentUid = ""): Promise<string> {
  const form = new FormData();
  form.append("file", file);
  form.append("agentUid", agentUid);
  return (await call<{ skillName: string }>("system/upload_skill", { body: form })).skillName;
}
