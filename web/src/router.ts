import { ElMessage } from "element-plus";
import { watchEffect } from "vue";
import { createRouter, createWebHashHistory, type RouteMeta, type RouteRecordRaw } from "vue-router";
import { isRefusal } from "./api/call";
import { dismissQuestion } from "./forms/confirm";
import Home from "./pages/Home.vue";
import SignIn from "./pages/SignIn.vue";
import Unknown from "./pages/Unknown.vue";
import { forgetSession, loadSession, session, signedIn } from "./session/session";
import Shell from "./shell/Shell.vue";
import { t } from "./state/language";
import { forgetInterruption, loadPart, MissingPart } from "./state/parts";
import { countVisit } from "./state/retry";
import { forget, onChangeElsewhere, recall } from "./state/stored";
import { findOpenWindows, releaseUnsaved } from "./state/unsaved";

declare module "vue-router" {
  interface RouteMeta {
    title?: string;
    // Seen without signing in, and without the navigation around it.
    open?: boolean;
    // Fills the window, without the navigation.
    alone?: boolean;
    // Another query is another page, which keeps nothing of the one before.
    byQuery?: boolean;
    // Shows what belongs to the open project, and is reloaded when another one is chosen.
    ofProject?: boolean;
    // Shows one thing of a project. Another project begins at this list.
    list?: string;
    // Takes all the room beside the navigation, and no more than that.
    wide?: boolean;
  }
}

type Page = NonNullable<RouteRecordRaw["component"]>;

const page = (path: string, title: string, component: Page, meta: RouteMeta = {}): RouteRecordRaw => ({
  path,
  component: typeof component === "function" ? () => loadPart(component as () => Promise<Page>) : component,
  meta: { title, ...meta },
});
const projectPage = (path: string, title: string, component: Page) => page(path, title, component, { ofProject: true });

// A page appears in the navigation when the server's menu names its path. Only what everybody sees first comes with the
// first script.
const pages = [
  page("", "home.title", Home),
  page("me", "me.title", () => import("./pages/Me.vue")),
  page("setting", "setting", () => import("./pages/Settings.vue")),
  page("setting/voice", "voice.title", () => import("./pages/accounts/VoiceSettings.vue")),
  page("setting/system", "system.title", () => import("./pages/accounts/System.vue")),
  page("project_list", "projects.title", () => import("./pages/projects/Projects.vue")),
  projectPage("project_list/alerts", "alerts.title", () => import("./pages/projects/Alerts.vue")),
  projectPage("project_list/models", "models.title", () => import("./pages/projects/Models.vue")),
  projectPage("project_list/search", "web_search.title", () => import("./pages/projects/WebSearch.vue")),
  page("invite/:user/:project/:token", "invite.title", () => import("./pages/projects/Invite.vue")),
  projectPage("workflow_list", "workflow_list", () => import("./pages/workflows/Workflows.vue")),
  projectPage("workflow_list/examples", "examples.title", () => import("./pages/workflows/Examples.vue")),
  projectPage("workflow_list/templates", "templates.title", () => import("./pages/workflows/Templates.vue")),
  projectPage("workflow_list/calls", "calls.title", () => import("./pages/workflows/Calls.vue")),
  projectPage("workflow_list/daemons", "daemons.title", () => import("./pages/workflows/Daemons.vue")),
  projectPage("api_list", "api_list", () => import("./pages/workflows/Apis.vue")),
  projectPage("api_list/mcp", "mcp_servers.title", () => import("./pages/workflows/McpServers.vue")),
  projectPage("api_list/sockets", "sockets.title", () => import("./pages/workflows/Sockets.vue")),
  projectPage("chatbot_list", "chatbot_list", () => import("./pages/chatbots/Chatbots.vue")),
  projectPage("chatbot_list/figures", "chatbot_list", () => import("./pages/chatbots/Figures.vue")),
  projectPage("cron_list", "crontab_list", () => import("./pages/workflows/Crons.vue")),
  projectPage("execution_list/:fast(fast)?", "execution_menu", () => import("./pages/executions/Executions.vue")),
  page("approval_list", "approval", () => import("./pages/approvals/Approvals.vue")),
  projectPage("run_overview", "run_overview", () => import("./pages/overview/Overview.vue")),
  projectPage("run_overview/callers", "callers.title", () => import("./pages/overview/Callers.vue")),
  projectPage("env_list", "env_variables_menu", () => import("./pages/variables/Variables.vue")),
  projectPage("credential_list", "credential_menu", () => import("./pages/credentials/Credentials.vue")),
  projectPage("custom_app_list", "custom_app_menu", () => import("./pages/customNodes/CustomNodes.vue")),
  page("custom_app_list/edit", "custom_app_menu", () => import("./pages/customNodes/CustomNodePage.vue"), {
    ofProject: true,
    list: "/custom_app_list",
  }),
  projectPage("snippet_list", "code_snippet_menu", () => import("./pages/snippets/Snippets.vue")),
  page("agent", "agent_menu", () => import("./pages/agent/AgentPage.vue"), { ofProject: true, wide: true }),
  projectPage("agent/cards", "agent_cards.title", () => import("./pages/agent/Cards.vue")),
  page("agent/card", "agent_cards.one", () => import("./pages/agent/Card.vue"), {
    ofProject: true,
    byQuery: true,
    list: "/agent/cards",
  }),
  projectPage("agent_scheduled_tasks", "agent_scheduled_task_menu", () => import("./pages/agent/ScheduledTasks.vue")),
  page("agent_scheduled_tasks/task", "scheduled_tasks.name", () => import("./pages/agent/ScheduledTask.vue"), {
    ofProject: true,
    list: "/agent_scheduled_tasks",
  }),
  page("agent_scheduled_tasks/runs", "task_runs.title", () => import("./pages/agent/TaskRuns.vue"), {
    ofProject: true,
    list: "/agent_scheduled_tasks",
  }),
  projectPage("tool_market", "tool_market_title", () => import("./pages/toolMarket/Skills.vue")),
  projectPage("tool_market/servers", "external_servers.title", () => import("./pages/toolMarket/ExternalServers.vue")),
  projectPage(
    "tool_market/workflows",
    "external_servers.workflows",
    () => import("./pages/toolMarket/WorkflowServers.vue"),
  ),
  projectPage("agent_trace", "agent_trace_menu", () => import("./pages/traces/Traces.vue")),
  projectPage("agent_trace/conversations", "agent_trace_menu", () => import("./pages/traces/Conversations.vue")),
  projectPage("agent_trace/figures", "agent_trace_menu", () => import("./pages/traces/Figures.vue")),
  page("agent_trace/:uid(\\d+)", "traces.one", () => import("./pages/traces/TracePage.vue")),
  projectPage("knowledge_list", "knowledge_menu", () => import("./pages/knowledge/KnowledgeBases.vue")),
  projectPage("local_file", "local_file", () => import("./pages/files/Files.vue")),
  projectPage("form_list", "form_menu", () => import("./pages/forms/Forms.vue")),
  page("form_task_list/:done(done)?", "form", () => import("./pages/forms/FormTasks.vue")),
  projectPage("data_table_list", "data_table_menu", () => import("./pages/dataTables/DataTables.vue")),
  page("data_table_list/:uid", "data_table_menu", () => import("./pages/dataTables/DataTablePage.vue"), {
    ofProject: true,
    list: "/data_table_list",
    wide: true,
  }),
  page("workflow/:id(\\d+|new)", "workflows.edit", () => import("./pages/workflows/WorkflowPage.vue"), { alone: true }),
  page("execution/:uid", "executions.result", () => import("./pages/executions/ExecutionPage.vue"), { alone: true }),
  page("editor", "designer.title", () => import("./pages/forms/EditForm.vue"), { alone: true }),
  page("form", "answers.title", () => import("./pages/forms/StartForm.vue"), { alone: true, byQuery: true }),
  page("form_inst", "form", () => import("./pages/forms/FormTask.vue"), { alone: true, byQuery: true }),
  { ...page(":unknown(.*)*", "unknown.title", Unknown), name: "unknown" },
];

export const router = createRouter({
  history: createWebHashHistory(),
  routes: [page("/sign_in", "sign_in.title", SignIn, { open: true }), { path: "/", component: Shell, children: pages }],
  scrollBehavior: (to, from) => (to.path !== from.path || to.query.page !== from.query.page) && { top: 0 },
});

// The page says by itself which part of it is missing.
router.onError((error) => error instanceof MissingPart || console.error(error));

// Signing in leads back to where the person was.
const signInAddress = (path: string) => ({ path: "/sign_in", query: path === "/" ? {} : { next: path } });

// Whose page it was that last led to the sign-in page.
let former = "";

export function toSignIn() {
  if (session.me) {
    ElMessage.warning(t("error.signed_out"));
    former = session.me.user;
  }
  forgetSession();
  const { meta, fullPath } = router.currentRoute.value;
  if (!meta.open && router.currentRoute.value.matched.length > 0) void router.replace(signInAddress(fullPath));
}

// Leaves the page when another window has signed its person out, so that nothing is sent in somebody else's name. The page
// comes back when that person does, and with it what an expired session has left.
function followOtherWindows() {
  const user = recall(signedIn);
  if (user === null || user === session.me?.user) return;
  if (session.me) toSignIn();
  if (!former) return;
  const { meta, query } = router.currentRoute.value;
  if (user !== former) session.other = user;
  else if (meta.open) void router.replace(String(query.next ?? "/"));
}

onChangeElsewhere((name) => name === signedIn && followOtherWindows());
// A browser may have put this window to sleep meanwhile.
document.addEventListener("visibilitychange", () => document.hidden || followOtherWindows());

router.beforeEach((to, from) => {
  // What the browser loads at the start is for all pages.
  if (from.matched.length === 0 || to.path === from.path) return;
  countVisit();
  forgetInterruption();
});

router.beforeEach(async (to) => {
  if (to.meta.open || session.me) return true;
  try {
    await loadSession();
    // Where somebody wanted to go who has been away to sign in with GitHub.
    const next = recall("next");
    forget("next");
    if (next) return next;
  } catch (error) {
    if (isRefusal(error, "loginVerificationError")) return signInAddress(to.fullPath);
    session.failure = error;
  }
  return true;
});

router.beforeResolve(findOpenWindows);

router.afterEach((to, from, failure) => {
  if (failure || to.path === from.path) return;
  dismissQuestion();
  if (to.meta.open) releaseUnsaved();
});

watchEffect(() => {
  const { title } = router.currentRoute.value.meta;
  document.title = title ? `${t(title)} · Quenrift` : "Quenrift";
});
