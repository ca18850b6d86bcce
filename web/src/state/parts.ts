import { shallowRef } from "vue";
import { retry, visits } from "./retry";

// The scripts that come only when a page needs them.

export class MissingPart extends Error {
  constructor(
    readonly text: "error.upgraded" | "error.page_missing",
    cause: unknown,
  ) {
    super(text, { cause });
  }
}

// Why the latest one couldn't be loaded, until somebody has read it or another one arrives.
export const missing = shallowRef<MissingPart>();
// What only the connection has kept away is of no interest any more.
export const forgetInterruption = () => {
  if (missing.value?.text === "error.page_missing") missing.value = undefined;
};

export let isReloading = false;
export function reload() {
  isReloading = true;
  location.reload();
}

const firstScript = (page: Document) => page.querySelector("script[type=module][src]")?.getAttribute("src");

// Each build gives its scripts other names, and a server has only those of its own.
async function isUpgraded(): Promise<boolean> {
  try {
    const answer = await fetch(location.pathname, { cache: "no-store" });
    const latest = firstScript(new DOMParser().parseFromString(await answer.text(), "text/html"));
    return answer.ok && latest !== undefined && latest !== firstScript(document);
  } catch {
    return false;
  }
}

// Those of the page itself have been asked for before this runs.
const firstStyles = document.querySelectorAll<HTMLLinkElement>("link[rel=stylesheet]");
const failedStyles = new Set([...firstStyles].filter(({ sheet }) => !sheet));
addEventListener(
  "error",
  ({ target }) => target instanceof HTMLLinkElement && target.rel === "stylesheet" && failedStyles.add(target),
  true,
);

// Vite asks for the style sheets of a script only the first time.
function restoreStyles() {
  const restored = [...failedStyles].map((link) => {
    const again = link.cloneNode() as HTMLLinkElement;
    failedStyles.delete(link);
    link.replaceWith(again);
    return new Promise((resolve, reject) => {
      again.addEventListener("load", resolve);
      again.addEventListener("error", reject);
    });
  });
  return Promise.all(restored);
}

// Every import() of such a script goes through here.
export async function loadPart<Part>(load: () => Promise<Part>): Promise<Part> {
  const visit = visits;
  let isOld = false;
  try {
    const part = await retry(
      async () => {
        await restoreStyles();
        return load();
      },
      async () => !(isOld = await isUpgraded()),
    );
    forgetInterruption();
    return part;
  } catch (error) {
    const problem = new MissingPart(isOld ? "error.upgraded" : "error.page_missing", error);
    if (visit === visits) missing.value = problem;
    throw problem;
  }
}
