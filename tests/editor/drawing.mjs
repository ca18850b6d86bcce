// Workflows to begin with, and what a person does on the canvas again and again.
import { isDeepStrictEqual } from "node:util";
import { expectVisible, pick } from "./browser.mjs";

// A node whose id is its name. Its place is counted in columns and rows.
export const step = (name, [column, row], connections = [], template = "do-nothing", parameters = {}) => ({
  instId: name,
  name,
  template,
  positions: [column * 324, row * 160],
  connections,
  parameters,
});

export const start = (next) => step("Begin", [0, 0], next ? [next] : [], "start-trigger");

export function decision(name, place, ifSo, otherwise, value1 = "a") {
  const condition_list = [{ type: "String", value1, operation: "equal", value2: "a" }];
  const parameters = { condition_list, relation: "and", true: ifSo, false: otherwise };
  return step(name, place, [ifSo, otherwise].filter(Boolean), "IF", parameters);
}

export const card = (page, name) =>
  page.getByRole("region", { name: "Canvas" }).getByRole("group", { name, exact: true });

export const isSaved = (page) => expectVisible(page.getByRole("status").getByText("Saved", { exact: true }));

export async function openMenu(page, entry) {
  await page.getByRole("button", { name: "Actions", exact: true }).click();
  await pick(page.getByRole("menuitem", { name: entry, exact: true }));
}

// The view may still be on its way to a new place.
async function restingBox(locator) {
  const frames = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  for (let last; ; await locator.page().evaluate(frames)) {
    const box = await locator.boundingBox();
    if (isDeepStrictEqual(box, last)) return box;
    last = box;
  }
}

// A point of what stands on the page; 0 is its left or top, 1 its right or bottom.
export async function pointOf(locator, across = 0.5, down = 0.5) {
  const { x, y, width, height } = await restingBox(locator);
  return [x + across * width, y + down * height];
}

export async function drag(page, from, to) {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 4 });
  await page.mouse.up();
}

// The workflows of the project in which `caller` works.
export function workflowsOf(caller) {
  async function post(path, body) {
    const answer = await caller.post(`/v1/workflow/${path}`, body);
    if (answer.error) throw new Error(answer.error.message);
    return answer;
  }
  const stored = (id) => post("get", { id });
  return {
    post,
    stored,
    change: async (id, change) => post("modify", change(await stored(id))),

    async open(page, apps, more = {}) {
      const { id } = await post("create", { name: "Sketch", desc: "", engine: "standard", apps, ...more });
      // Whatever the test before has left unsaved is of no interest.
      await page.goto("about:blank");
      await page.goto(`/#/workflow/${id}`);
      await expectVisible(page.locator(".node-card"));
      return id;
    },

    // Saves what is on the page; resolves to the stored document, which has its nodes by name in `named`.
    async saved(page) {
      await page.keyboard.press("Control+S");
      await isSaved(page);
      await page.waitForURL(/workflow\/\d+$/);
      const workflow = await stored(Number(page.url().split("/").at(-1)));
      const nameOf = (id) => workflow.apps.find(({ instId }) => instId === id).name;
      const ways = workflow.apps.flatMap(({ name, connections }) => connections.map((to) => `${name} > ${nameOf(to)}`));
      return {
        ...workflow,
        ways: ways.sort(),
        named: Object.fromEntries(workflow.apps.map((node) => [node.name, node])),
      };
    },
  };
}
