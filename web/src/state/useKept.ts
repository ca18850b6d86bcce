import { onScopeDispose } from "vue";
import { forgetUnsaved, recallUnsaved, rememberUnsaved } from "./unsaved";

// Keeps unsaved work in this browser, so that a closed tab, a lost connection or an expired session loses nothing.
export function useKept<Work>(key: () => string, work: () => Work) {
  let writing = 0;

  function stopWriting() {
    clearTimeout(writing);
    writing = 0;
  }

  function keep() {
    stopWriting();
    rememberUnsaved(key(), JSON.stringify(work()));
  }

  // To be called after each change.
  function keepSoon() {
    clearTimeout(writing);
    writing = window.setTimeout(keep, 400);
  }

  function drop() {
    stopWriting();
    forgetUnsaved(key());
  }

  // Hands over what an earlier visit has left. True when "take" has made use of it.
  function restore(take: (kept: Work) => boolean): boolean {
    try {
      const kept = JSON.parse(recallUnsaved(key()) ?? "null");
      return kept !== null && take(kept);
    } catch {
      return false;
    }
  }

  const keepLatest = () => writing && keep();
  addEventListener("pagehide", keepLatest);
  onScopeDispose(() => {
    removeEventListener("pagehide", keepLatest);
    keepLatest();
  });

  return { keepSoon, drop, restore };
}
