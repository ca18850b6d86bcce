// When the thing that has the keyboard's focus goes away, browsers put the focus nowhere: whoever can't see the page is
// back at its top. Here the nearest thing that is left takes it, wherever in the editor that happens. Where another one is
// meant, "data-focus-then" on what goes away selects that. A button that is switched off by what it does keeps it.

interface Place {
  box: Element;
  before: Node | null;
  behind: Node | null;
}

interface Visit {
  element: Element;
  // The dialog or menu over the page in which it is, if any.
  layer: Element | null;
  // Where it was, once it has gone.
  place?: Place;
  // It was switched off since, which takes the focus away, too.
  wasOff?: boolean;
}

const layers = ".el-overlay, .el-popper";
const controls = ":is(a[href], button, input, textarea, [tabindex]):not(:disabled, [tabindex='-1'], [inert] *)";

const reach = (element: Element, wanted = controls): HTMLElement | undefined =>
  [element, ...element.querySelectorAll(wanted)].find(
    (each): each is HTMLElement => each.matches(wanted) && each.checkVisibility(),
  );

const precedes = (node: Node, other: Node) =>
  Boolean(node.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING);

// What follows in the same place, else what comes before it. Then around that, up to the page's content or the dialog.
// Whoever removes one entry after the other finds the next one's button for it, of the same label: another press may be
// under way, which elsewhere would send the form.
function findNear({ box, before, behind }: Place, label: string | null): HTMLElement | undefined {
  const twin = label && `[aria-label="${CSS.escape(label)}"]${controls}`;
  let follows = (part: Element) => {
    if (before?.parentNode === box) return precedes(before, part);
    return behind?.parentNode === box ? part === behind || precedes(behind, part) : !before;
  };
  for (let around: Element | null = box; around?.isConnected; around = around.parentElement) {
    const main = around.querySelector<HTMLElement>("main");
    if (main) return main;
    const parts = [...around.children];
    const inOrder = [...parts.filter(follows), ...parts.filter((part) => !follows(part)).reverse()];
    const again = around === box && twin ? inOrder.map((part) => reach(part, twin)).find(Boolean) : undefined;
    const found = again ?? inOrder.map((part) => reach(part)).find(Boolean);
    if (found || around.matches("main, [role='dialog']")) return found ?? (around as HTMLElement);
    const inner = around;
    follows = (part) => precedes(inner, part);
  }
  return undefined;
}

const focusOn = (element: HTMLElement) => element.focus({ preventScroll: true });

// A key that was pressed elsewhere is this element's own. What the browser itself does with it follows the focus; only the
// space bar has to go down and up on the same button.
export function passOn(key: KeyboardEvent, element: HTMLElement) {
  key.stopImmediatePropagation();
  const isTaken = !element.dispatchEvent(new KeyboardEvent(key.type, key));
  const isPress = !isTaken && key.key === " " && element.matches("button, [type=checkbox]");
  if (isTaken || isPress) key.preventDefault();
  if (isPress) element.click();
}

// Screen readers may say nothing of the first thing that has the focus after one that is gone: they have put themselves
// there already. So the page's content or the dialog around it has the focus for a moment, or until the next key.
function focusAloud(element: HTMLElement) {
  const around = element.parentElement?.closest<HTMLElement>("main[tabindex], .el-dialog");
  if (!around) return focusOn(element);
  focusOn(around);
  const goOn = (key?: KeyboardEvent) => {
    clearTimeout(timer);
    removeEventListener("keydown", goOn, true);
    if (document.activeElement !== around) return;
    focusOn(element);
    if (key) passOn(key, element);
  };
  const timer = setTimeout(goOn, 250);
  addEventListener("keydown", goOn, true);
}

export function keepFocus() {
  // The latest one of each layer, the newest at the end.
  let visits: Visit[] = [];
  let byPointer = false;

  // Others may know better where it belongs, and have their turn first.
  const settleSoon = () => setTimeout(settle);
  function settle() {
    const latest = visits.at(-1);
    if (byPointer || document.activeElement !== document.body || !latest) return;
    if (latest.element.isConnected) return latest.wasOff && focusOn(latest.element as HTMLElement);
    for (const { element, place } of [...visits].reverse()) {
      const then = element.closest<HTMLElement>("[data-focus-then]")?.dataset.focusThen;
      const meant = then ? document.querySelector<HTMLElement>(then) : null;
      const next = element.isConnected
        ? (element as HTMLElement)
        : (meant ?? (place && findNear(place, element.getAttribute("aria-label"))));
      if (next?.matches("main:not([tabindex])")) next.tabIndex = -1;
      if (next) focusAloud(next);
      if (document.activeElement !== document.body) return;
    }
  }

  function notePlaces(records: MutationRecord[]) {
    const gone = visits.filter(({ element, place }) => !element.isConnected && !place);
    for (const visit of gone) {
      const record = records.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(visit.element)));
      if (record)
        visit.place = {
          box: record.target as Element,
          before: record.previousSibling,
          behind: record.nextSibling,
        };
    }
    if (gone.length > 0) settleSoon();
  }

  // The button with the focus that is off, but only says so: a press does nothing. The browser would take the focus away,
  // and wherever that went, somebody who presses twice would set off something else.
  let held: HTMLButtonElement | undefined;
  const isOff = (button: Element) => button.getAttribute("aria-disabled") === "true";
  function release() {
    if (!held || held === document.activeElement) return;
    held.disabled = isOff(held);
    held = undefined;
  }
  function refuse(event: Event) {
    if (!held?.contains(event.target as Node) || !isOff(held)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  const switches = new MutationObserver(() => {
    const latest = visits.at(-1)!;
    if (latest.element instanceof HTMLButtonElement && latest.element.disabled && isOff(latest.element)) {
      held = latest.element;
      held.disabled = false;
      return;
    }
    latest.wasOff ||= latest.element.matches(":disabled");
    // The browser takes the focus away a moment later.
    if (latest.wasOff) setTimeout(settle, 50);
  });

  new MutationObserver(notePlaces).observe(document.body, { childList: true, subtree: true });
  addEventListener("focusin", ({ target }) => {
    const element = target as Element;
    const layer = element.closest(layers);
    visits = [
      ...visits.filter((visit) => visit.layer !== layer && visit.layer?.isConnected !== false),
      { element, layer },
    ];
    switches.disconnect();
    switches.observe(element, { attributeFilter: ["disabled", "class"] });
  });
  addEventListener("focusout", ({ relatedTarget }) => {
    release();
    if (!relatedTarget) settleSoon();
  });
  addEventListener("click", refuse, true);
  addEventListener("pointerdown", () => (byPointer = true), true);
  // Keys that go nowhere don't count: the focus would come while somebody types, and a cell take half a word.
  addEventListener("keydown", () => (byPointer &&= document.activeElement === document.body), true);
}
