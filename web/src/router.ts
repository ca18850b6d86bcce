import { ElMessage } from "element-plus";
import { watchEffect } from "vue";
import { createRouter, createWebHashHistory } from "vue-router";
import { ApiError } from "./api/call";
import Home from "./pages/Home.vue";
import Invite from "./pages/Invite.vue";
import Me from "./pages/Me.vue";
import Projects from "./pages/Projects.vue";
import Settings from "./pages/Settings.vue";
import SignIn from "./pages/SignIn.vue";
import Unknown from "./pages/Unknown.vue";
import Shell from "./shell/Shell.vue";
import { t } from "./state/language";
import { forgetSession, loadSession, session } from "./state/session";

declare module "vue-router" {
  interface RouteMeta {
    title?: string;
    // Seen without signing in, and without the navigation around it.
    open?: boolean;
    // Fills the window, without the navigation.
    alone?: boolean;
  }
}

// A page appears in the navigation when the server's menu names its path. These pages are small and come with the first
// script, so that they open at once; a big one is better loaded by import() when it is opened.
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    { path: "/sign_in", meta: { title: "sign_in.title", open: true }, component: SignIn },
    {
      path: "/",
      component: Shell,
      children: [
        { path: "", meta: { title: "home.title" }, component: Home },
        { path: "me", meta: { title: "me.title" }, component: Me },
        { path: "setting", meta: { title: "setting" }, component: Settings },
        { path: "project_list", meta: { title: "projects.title" }, component: Projects },
        {
          path: "workflow_list",
          meta: { title: "workflow_list" },
          component: () => import("./pages/workflows/Workflows.vue"),
        },
        {
          path: "workflow/:id(\\d+|new)",
          meta: { title: "workflows.edit", alone: true },
          component: () => import("./pages/workflows/WorkflowPage.vue"),
        },
        {
          path: "api_list",
          meta: { title: "api_list" },
          component: () => import("./pages/workflows/Apis.vue"),
        },
        {
          path: "cron_list",
          meta: { title: "crontab_list" },
          component: () => import("./pages/workflows/Crons.vue"),
        },
        {
          path: "execution_list",
          meta: { title: "execution_menu" },
          component: () => import("./pages/executions/Executions.vue"),
        },
        {
          path: "execution/:uid",
          meta: { title: "executions.result", alone: true },
          component: () => import("./pages/executions/ExecutionPage.vue"),
        },
        {
          path: "run_overview",
          meta: { title: "run_overview" },
          component: () => import("./pages/overview/Overview.vue"),
        },
        {
          path: "env_list",
          meta: { title: "env_variables_menu" },
          component: () => import("./pages/variables/Variables.vue"),
        },
        {
          path: "credential_list",
          meta: { title: "credential_menu" },
          component: () => import("./pages/credentials/Credentials.vue"),
        },
        {
          path: "snippet_list",
          meta: { title: "code_snippet_menu" },
          component: () => import("./pages/snippets/Snippets.vue"),
        },
        {
          path: "invite/:user/:project/:token",
          meta: { title: "invite.title" },
          component: Invite,
        },
        {
          path: ":unknown(.*)*",
          name: "unknown",
          meta: { title: "unknown.title" },
          component: Unknown,
        },
      ],
    },
  ],
});

// Signing in leads back to where the person was.
const signInAddress = (path: string) => ({ path: "/sign_in", query: path === "/" ? {} : { next: path } });

export function toSignIn() {
  if (session.me) ElMessage.warning(t("error.signed_out"));
  forgetSession();
  const { meta, fullPath } = router.currentRoute.value;
  if (!meta.open && router.currentRoute.value.matched.length > 0) void router.replace(signInAddress(fullPath));
}

router.beforeEach(async (to) => {
  if (to.meta.open || session.me) return true;
  try {
    await loadSession();
  } catch (error) {
    if (error instanceof ApiError && error.code === "loginVerificationError") return signInAddress(to.fullPath);
    session.failure = error;
  }
  return true;
});

watchEffect(() => {
  const { title } = router.currentRoute.value.meta;
  document.title = title ? `${t(title)} · Quenrift` : "Quenrift";
});
