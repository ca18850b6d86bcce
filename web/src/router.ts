import { watchEffect } from "vue";
import { createRouter, createWebHashHistory } from "vue-router";
import { ApiError } from "./api/call";
import { t } from "./state/language";
import { forgetSession, loadSession, session } from "./state/session";

declare module "vue-router" {
  interface RouteMeta {
    title?: string;
    // Seen without signing in, and without the navigation around it.
    open?: boolean;
  }
}

// A page appears in the navigation when the server's menu names its path.
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    { path: "/sign_in", meta: { title: "sign_in.title", open: true }, component: () => import("./pages/SignIn.vue") },
    {
      path: "/",
      component: () => import("./shell/Shell.vue"),
      children: [
        { path: "", meta: { title: "home.title" }, component: () => import("./pages/Home.vue") },
        { path: "me", meta: { title: "me.title" }, component: () => import("./pages/Me.vue") },
        { path: "setting", meta: { title: "setting" }, component: () => import("./pages/Settings.vue") },
        { path: "project_list", meta: { title: "projects.title" }, component: () => import("./pages/Projects.vue") },
        {
          path: "invite/:user/:project/:token",
          meta: { title: "invite.title" },
          component: () => import("./pages/Invite.vue"),
        },
        {
          path: ":unknown(.*)*",
          name: "unknown",
          meta: { title: "unknown.title" },
          component: () => import("./pages/Unknown.vue"),
        },
      ],
    },
  ],
});

export function pageExists(path: string): boolean {
  return path !== "" && router.resolve(path).name !== "unknown";
}

// Signing in leads back to where the person was.
const signInAddress = (path: string) => ({ path: "/sign_in", query: path === "/" ? {} : { next: path } });

export function toSignIn() {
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
