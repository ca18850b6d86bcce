import { call, personalProject, read } from "../call";

export interface Project {
  uuid: string;
  user: string;
  isDefault: boolean;
  name: string;
  members: string[] | null;
  readers: string[] | null; // those of them who may change nothing
  isDeserted: boolean; // nobody who may change it can sign in
  createAt: string;
  // Of its files, with those of the snippets.
  fileCount: number;
  fileSize: number; // in KiB
  mayWrite: boolean;
  isUnnamed: boolean; // a personal one to which nobody has given a name
}

export interface ProjectTitle extends Pick<Project, "user" | "name" | "isUnnamed"> {
  // The same person, where a project asks something while nobody can change it any more.
  disabledOwner?: string;
}

export interface Invitation {
  user: string;
  project: string;
  token: string;
}

export const invitationSeconds = 180;

const project = personalProject;

export const listProjects = async () =>
  (await read<{ list: Project[] | null }>("project/list", { project })).list ?? [];

export const createProject = async (name: string) =>
  (await call<{ uuid: string }>("project/create", { body: { name }, project })).uuid;

export const renameProject = (uuid: string, name: string) =>
  call("project/modify_name", { body: { uuid, name }, project });

// "known" are those that were there before this person began to make another one.
export const projectThings = (known: Project[] = []) => {
  const fetchProject = async (uuid: string) => (await listProjects()).find((each) => each.uuid === uuid)!;
  return {
    fetch: async (uuid: string) => ({ ...(await fetchProject(uuid)), currentVersion: "" }),
    change: async (uuid: string, { name }: Pick<Project, "name">) => {
      await renameProject(uuid, name);
      return { currentVersion: "" };
    },
    create: ({ name }: Pick<Project, "name">) => createProject(name),
    search: async () => {
      const others = new Set(known.map(({ uuid }) => uuid));
      return (await listProjects()).map(({ uuid }) => uuid).filter((uuid) => !others.has(uuid));
    },
  };
};

export const removeMember = (uuid: string, member: string) =>
  call("project/delete_member", { body: { uuid, member }, project });

// The names of its workflows that ask somebody, or obey only chosen people, among them this one.
export const listWorkflowsNaming = async (uuid: string, name: string) =>
  (await read<{ list: { name: string }[] }>("workflow/naming_person", { body: { name }, project: uuid })).list.map(
    (workflow) => workflow.name,
  );

export interface AskedBy {
  names: string[];
  others: number; // in projects to which the signed-in administrator doesn't belong
}

// The workflows of all projects that name this person, but for those that go with the account when it is deleted.
export const listWorkflowsOfAllNaming = (name: string, isDeleted: boolean) =>
  read<AskedBy>("workflow/naming_account", { body: { name, isDeleted } });

export async function createInvitation(uuid: string): Promise<Invitation> {
  const { url } = await call<{ url: string }>("project/createInviteUrl", { body: { uuid }, project });
  const [user, invited, token] = url.split("/").slice(-3).map(decodeURIComponent);
  return { user, project: invited, token };
}

// Who invites, and to what. Refused when the invitation doesn't count any more.
export const readInvitation = (invitation: Invitation) =>
  read<ProjectTitle>("project/invitation", { body: invitation, project });

export const acceptInvitation = (invitation: Invitation) => {
  const path = [invitation.user, invitation.project, invitation.token].map(encodeURIComponent).join("/");
  return call(`project/invite_url/${path}`, { method: "GET", project });
};
