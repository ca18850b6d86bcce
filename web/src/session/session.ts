import { computed, reactive, toRaw } from "vue";
import { fetchMe, signOut, type Me } from "../api/accounts/accounts";
import { listProjects, type Project, type ProjectTitle } from "../api/accounts/projects";
import { administrator, fetchMyMenus, type Menu } from "../api/accounts/roles";
import { isMissing, isRefusal, personalProject } from "../api/call";
import { t } from "../state/language";
import { forgetPerson, recallProject, rememberProject } from "../state/people";
import { recall, remember } from "../state/stored";

interface Session {
  me: Me | null;
  menus: Menu[];
  projects: Project[];
  project: string;
  // Why the session couldn't be loaded.
  failure: unknown;
  // Who has signed in meanwhile, in another window.
  other: string;
}

const nobody = (): Session => ({
  me: null,
  menus: [],
  projects: [],
  project: personalProject,
  failure: null,
  other: "",
});

export const session: Session = reactive(nobody());

export const isAdministrator = computed(() => session.me?.role === administrator);

// All windows of a browser share one cookie. Under this name, they tell each other whose it is, or "" for nobody's.
export const signedIn = "signed_in";

export async function loadSession() {
  const [me, menus] = await Promise.all([fetchMe(), fetchMyMenus(), loadProjects()]);
  session.menus = menus;
  session.me = me;
  remember(signedIn, me.user);
  chooseProject(recallProject(me.user) ?? session.project);
}

export async function loadMenus() {
  session.menus = await fetchMyMenus();
}

export async function loadProjects() {
  session.projects = await listProjects();
  chooseProject(session.project);
}

// The person's own one, which everybody has.
export const ownProject = computed(() =>
  session.projects.find((project) => project.isDefault && project.user === session.me?.user),
);

// A project that this person isn't in any more falls back to the personal one.
export function chooseProject(uuid: string) {
  const known = session.projects.find((project) => project.uuid === uuid);
  session.project = (known ?? ownProject.value)?.uuid ?? personalProject;
  if (session.me) rememberProject(session.me.user, session.project);
}

// A link may lead into another project than the one that is open: that one is opened then. It may be one that the person
// has joined since the list was loaded.
export async function findInProjects<Found>(look: (project: string) => Promise<Found>): Promise<Found> {
  const tried = new Set<string>();
  let refusal: unknown;
  for (const renew of [false, true]) {
    if (renew) await loadProjects();
    // Read raw: a page that loads by this would begin anew with the renewed list, for ever.
    const { project: open, projects } = toRaw(session);
    for (const project of [open, ...projects.map(({ uuid }) => uuid)]) {
      if (tried.has(project)) continue;
      tried.add(project);
      try {
        const found = await look(project);
        chooseProject(project);
        return found;
      } catch (error) {
        if (!isMissing(error) && !isRefusal(error, "permissionDenied")) throw error;
        refusal ??= error;
      }
    }
  }
  throw refusal;
}

export function projectName({ isUnnamed, name, user }: ProjectTitle): string {
  if (!isUnnamed) return name;
  return user === session.me?.user ? t("projects.personal") : t("projects.personal_of", { user });
}

export async function leaveSession() {
  const { user } = session.me!;
  try {
    await signOut();
  } catch (error) {
    // The session has expired, or another window has signed somebody else in.
    if (!isRefusal(error, "loginVerificationError")) throw error;
  }
  forgetPerson(user);
  if (recall(signedIn) === user) remember(signedIn, "");
  forgetSession();
}

export function forgetSession() {
  Object.assign(session, nobody());
}
