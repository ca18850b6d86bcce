import { fetchBelongings, type Account, type Belongings } from "../../api/accounts/accounts";
import { listWorkflowsOfAllNaming } from "../../api/accounts/projects";
import type { Question } from "../../forms/confirm";
import { projectName } from "../../session/session";
import { formatNumber } from "../../state/formats";
import { t } from "../../state/language";

const kinds: [string, keyof Belongings["counts"]][] = [
  ["accounts.has_workflows", "workflows"],
  ["accounts.has_runs", "runs"],
  ["accounts.has_data_tables", "dataTables"],
  ["accounts.has_knowledge", "knowledge"],
  ["accounts.has_forms", "forms"],
  ["accounts.has_credentials", "credentials"],
  ["accounts.has_files", "files"],
];

// What becomes of what workflows ask this person, and which they are. An administrator doesn't see those of projects to
// which he doesn't belong.
export async function fateOfQuestions(name: string, isDeleted: boolean): Promise<string[]> {
  const { names, others } = await listWorkflowsOfAllNaming(name, isDeleted);
  if (others > 0) names.push(t("accounts.asked_elsewhere", { count: formatNumber(others) }));
  if (names.length === 0) return [];
  const fate = t(isDeleted ? "accounts.delete_asked" : "accounts.disable_asked");
  return [fate, t("projects.remove_named", { workflows: names.join(", ") })];
}

// The question with a list of what goes with the account, and what others lose or get by that.
export async function withBelongings(question: Question, account: Account): Promise<Question> {
  const [{ counts, shared, heirs }, questions] = await Promise.all([
    fetchBelongings(account.id),
    fateOfQuestions(account.name, true),
  ]);
  const things = kinds
    .filter(([, kind]) => counts[kind] > 0)
    .map(([text, kind]) => t(text, { count: formatNumber(counts[kind]) }));
  const projects = shared.map((project) => `${projectName(project)} (${project.members.join(", ")})`);
  const warnings = [
    things.join(" · "),
    projects.length > 0 ? t("accounts.delete_shared", { projects: projects.join(", ") }) : "",
    heirs.length > 0 ? t("accounts.delete_heirs", { names: heirs.join(", ") }) : "",
    ...questions,
  ];
  return { ...question, warnings: warnings.filter(Boolean) };
}
