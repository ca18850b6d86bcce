// The notices behind the bell: everybody's own, of all projects.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startServer } from "../support/server.mjs";
import { administrator, colleague, query } from "./people.mjs";

let server, admin, ann, bob;
before(async () => {
  server = await startServer();
  admin = await administrator(server);
  [ann, bob] = [await colleague(server, admin, "ann"), await colleague(server, admin, "bob")];
});
after(() => server?.stop());

let notices = 0;
function notify(user, project) {
  const values = [user, project, `Title ${++notices}`, String(notices), "Task", "20260302", `Content ${notices}`];
  const now = "2026-03-02 09:05:07.123";
  query(
    server,
    `insert into message (user, project, title, md5, msg_type, date, content, count, status, create_at, update_at)
     values (${[...values, "1", "-1", now, now].map((value) => `'${value}'`).join(",")})`,
  );
  return Number(query(server, "select max(id) from message"));
}

const unread = async (person) => (await person.get("/v1/user/new_message")).unRead;
const list = async (person, request = {}) => {
  const { total, list } = await person.post("/v1/message/list", request);
  return [total, ...list.map(({ id }) => id)];
};

test("all routes cover one's own notices of all projects, and nobody else's", async () => {
  const [first, second, third] = [notify("ann", ann.project), notify("ann", "other"), notify("ann", "other")];
  const foreign = notify("bob", ann.project);
  assert.deepEqual(await list(ann), [3, third, second, first]);
  assert.deepEqual(await list(ann, { limit: 1, offset: 1 }), [3, second]);
  assert.equal(await unread(ann), 3);

  assert.deepEqual(await ann.get(`/v1/message/detail/${second}`), {
    title: "Title 2",
    content: "Content 2",
    createAt: "2026-03-02 09:05:07",
  });
  assert.deepEqual(await list(ann, { status: 1 }), [1, second]);
  assert.deepEqual(await list(ann, { status: -1 }), [2, third, first]);
  for (const id of [foreign, "abc", 0])
    assert.deepEqual(await ann.get(`/v1/message/detail/${id}`), {
      title: "",
      content: "",
      createAt: "0001-01-01 00:00:00",
    });

  await ann.post("/v1/message/read", { ids: [first, foreign] });
  await ann.post("/v1/message/read", { ids: [] });
  assert.deepEqual([await unread(ann), await unread(bob)], [1, 1]);
  await ann.post("/v1/message/read", { isAll: true });
  assert.deepEqual([await unread(ann), await unread(bob)], [0, 1]);

  await ann.post("/v1/message/delete", { ids: [0, first, foreign] });
  assert.deepEqual(await list(ann), [2, third, second]);
  await ann.post("/v1/message/delete", { isAll: true });
  assert.deepEqual([await list(ann), await list(bob)], [[0], [1, foreign]]);
});

test("notices go with their account and with their project: whoever gets the name next neither reads nor asks", async () => {
  const eve = await colleague(server, admin, "eve");
  const kept = await list(bob);
  notify("eve", ann.project);
  notify("bob", eve.project);
  const [{ id }] = (await admin.post("/v1/user/list", { keyword: "eve" })).list;
  assert.deepEqual(await admin.post("/v1/user/delete", { ids: [id] }), {});
  assert.deepEqual(await list(await colleague(server, admin, "eve")), [0]);
  assert.deepEqual(await list(bob), kept);
});

test("a page has 20 notices unless it names a size up to 100, and a negative one means all", async () => {
  for (let number = 0; number < 21; ++number) notify("ann", "p");
  const sizes = await Promise.all([0, 101, 100, -1].map((limit) => list(ann, { limit })));
  assert.deepEqual(
    sizes.map((page) => page.length - 1),
    [20, 20, 21, 21],
  );
});
