import { retry } from "../../state/retry";
import { call, countSignIn, personalProject, read } from "../call";
import type { Page, Query } from "../page";
import type { ProjectTitle } from "./projects";

export interface Me {
  user: string;
  nickname: string;
  role: string;
  defaultPwd: boolean;
  // Whether the server can run code there.
  cloudFunctions: boolean;
  // With which this person signs in.
  hasPassword: boolean;
  mayDeleteAccounts: boolean;
}

export interface Account {
  id: number;
  name: string;
  nickname: string;
  role: string;
  enabled: boolean;
  telegramID: string;
  createAt: string;
}

export interface NewAccount {
  name: string;
  role: string;
  projects: string[];
  password: string;
  telegramID: string;
}

// The account that the server itself made. It can't be deleted and keeps its role.
export const builtInAdministrator = "quenrift";

const project = personalProject;

export async function signIn(name: string, password: string, lang: string) {
  await call("user/login", { body: { name, password, lang }, project });
  countSignIn();
}

// Browsers go there to sign in with GitHub, where that is the way in.
export const githubSignIn = "v1/auth/github/login";
export const signsInWithGithub = async () =>
  (await retry(() => fetch(githubSignIn, { redirect: "manual" }))).type === "opaqueredirect";

export const signOut = () => call("user/logout", { project });

export const fetchMe = () => read<Me>("user/info", { project });

export const changeOwnPassword = (oldPassword: string, newPassword: string, passwordAgain: string) =>
  call("user/modify_password", { body: { oldPassword, newPassword, passwordAgain }, project });

export const storeLanguage = (lang: string) => call("user/modify_language", { body: { lang }, project });

export const listAccounts = (query: Query) =>
  read<Page<Account>>("user/list", { body: { ...query, withDisabled: true }, project });

export const createAccount = ({ name, role, projects, password, telegramID }: NewAccount) =>
  call("user/create_account", {
    body: { username: name, role, projectUuids: projects, newPassword: password, passwordAgain: password, telegramID },
    project,
  });

export const enableAccount = (id: number, enabled: boolean) => call("user/enabled", { body: { id, enabled }, project });

export const assignRole = (userId: number, roleName: string) =>
  call("user/assign_role", { body: { userId, roleName }, project });

// Without null, the server would delete the id at Telegram.
export const setPassword = ({ name }: Account, newPassword: string) =>
  call("user/modify_user_password", { body: { username: name, telegramID: null, newPassword }, project });

export const setTelegramId = ({ name }: Account, telegramID: string) =>
  call("user/modify_telegram_id", { body: { username: name, telegramID }, project });

// What goes with an account once it is deleted.
export interface Belongings {
  counts: Record<"workflows" | "runs" | "dataTables" | "knowledge" | "forms" | "credentials" | "files", number>;
  // Those of its projects that have other members.
  shared: (ProjectTitle & { members: string[] })[];
  // Who gets its workflows in other projects.
  heirs: string[];
}

export const fetchBelongings = (id: number) => read<Belongings>("user/belongings", { body: { id }, project });

export const deleteAccount = (id: number) => call("user/delete", { body: { ids: [id] }, project });

export interface Person {
  name: string;
  nickname: string;
  // Bots can write to this person.
  hasTelegram: boolean;
}

// The accounts that may be given a task.
export const listPeople = async (keyword = "") =>
  (await read<{ list: Person[] | null }>("user/search", { body: { keyword } })).list ?? [];
