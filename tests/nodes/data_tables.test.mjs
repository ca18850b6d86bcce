// Data tables over the API and in workflows, with workbooks that another program has made.
import assert from "node:assert/strict";
import { createRequire } from "node:module";
import { after, before, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { startServer } from "../support/server.mjs";
import { administrator, colleague } from "../api/people.mjs";
import { endOfRun, node, startNode, tryNode, untilRunsEnd } from "../api/trials.mjs";

const { Workbook } = createRequire(new URL("../../web/package.json", import.meta.url))("exceljs");

let server;
let owner;
let reader;
let stranger;

before(async () => {
  // Schedules give the server's local time.
  server = await startServer({ env: { TZ: "Asia/Kolkata" } });
  const admin = await administrator(server);
  owner = await colleague(server, admin, "owner");
  reader = await colleague(server, admin, "reader");
  stranger = await colleague(server, admin, "stranger");
  const { url } = await owner.post("/v1/project/createInviteUrl", { uuid: owner.project });
  await reader.get(new URL(url).pathname);
  reader.headers.Project = owner.project;
});
after(() => server?.stop());

const call = (somebody, route, body) => somebody.post(`/v1/data_table/${route}`, body);
const columns = (...list) => list.map((column) => ({ unique: false, type: "string", ...column }));

async function create(...list) {
  const { uid, error } = await call(owner, "create", { name: "Customers", columns: columns(...list) });
  assert.equal(error, undefined);
  return uid;
}
const importFile = (uid, filename, content, fields = {}) =>
  owner.upload("/v1/data_table/import", { uid, ...fields }, filename, content);

// Without ids and times, the oldest first.
async function rowsOf(uid, somebody = owner) {
  const { rows } = await call(somebody, "rows", { uid, limit: 1000 });
  return rows.reverse().map(({ id, createdAt, updatedAt, ...cells }) => cells);
}

test("a table is filled, changed and removed", async () => {
  const uid = await create({ name: "name" }, { name: "age", type: "number" });
  const { id } = await call(owner, "add_row", { uid, data: { name: "Ada", age: 36 } });
  await call(owner, "add_row", { uid, data: { name: "<b>Bob</b>" } });
  await call(owner, "update_row", { uid, rowId: id, data: { age: 37 } });
  await call(owner, "add_column", { uid, name: "vip", type: "boolean" });
  assert.deepEqual(await rowsOf(uid), [
    { name: "Ada", age: "37", vip: null },
    { name: "<b>Bob</b>", age: null, vip: null },
  ]);
  await call(owner, "delete_column", { uid, colName: "age" });
  await call(owner, "delete_row", { uid, rowId: id });
  await call(owner, "rename", { uid, name: "People" });
  const { list } = await call(owner, "list", { keyword: "peop" });
  assert.deepEqual(
    list.map(({ name, columns }) => [name, columns]),
    [["People", columns({ name: "name" }, { name: "vip", type: "boolean" })]],
  );
  assert.deepEqual(await call(owner, "delete", { uid }), {});
  assert.equal((await call(owner, "get", { uid })).error.code, "requestError.notExist");
});

test("what can't be is refused, and changes nothing", async () => {
  const uid = await create({ name: "name", unique: true }, { name: "age", type: "number" });
  await call(owner, "add_row", { uid, data: { name: "Ada" } });
  const refusals = [
    ["create", { name: "", columns: [] }, "requestError.invalidParams"],
    ["create", { name: "x", columns: columns({ name: "1st" }) }, "requestError.invalidParams"],
    ["create", { name: "x", columns: columns({ name: "a", type: "blob" }) }, "requestError.invalidParams"],
    ["create", { name: "x", columns: columns({ name: "a" }, { name: "A" }) }, "internalError"],
    ["add_column", { uid, name: "Id", type: "string" }, "internalError"],
    ["add_row", { uid, data: { name: "Ada" } }, "internalError"],
    ["add_row", { uid, data: { age: "many" } }, "requestError.invalidParams"],
    ["add_row", { uid, data: { 'name") values (1); --': "x" } }, "internalError"],
    ["update_row", { uid, rowId: 1, data: { name: ["x"] } }, "internalError"],
    ["delete_rows", { uid, rowIds: [] }, "requestError.invalidParams"],
  ];
  const { total } = await call(owner, "list", {});
  for (const [route, body, code] of refusals)
    assert.equal((await call(owner, route, body)).error?.code, code, JSON.stringify(body));
  assert.equal((await call(owner, "list", {})).total, total);
  assert.deepEqual(await rowsOf(uid), [{ name: "Ada", age: null }]);
});

test("a table is closed to other projects, and readers only read it", async () => {
  const uid = await create({ name: "name" });
  await call(owner, "add_row", { uid, data: { name: "Ada" } });
  assert.deepEqual(await rowsOf(uid, reader), [{ name: "Ada" }]);
  assert.equal((await call(reader, "delete_row", { uid, rowId: 1 })).error.code, "permissionDenied");
  assert.equal((await call(stranger, "list", {})).total, 0);
  for (const route of ["get", "rows", "add_row", "update_row", "delete_row", "add_column"]) {
    const body = { uid, data: {}, rowId: 1, name: "a", type: "string" };
    assert.equal((await call(stranger, route, body)).error?.code, "requestError.notExist", route);
  }
  assert.deepEqual(await call(stranger, "delete", { uid }), {});
  assert.equal((await tryNode(stranger, "data-table-query", { table_uid: uid })).reason.code, "gone");
  assert.deepEqual(await rowsOf(uid), [{ name: "Ada" }]);
});

test("a workbook keeps its texts, numbers and dates", async () => {
  const workbook = new Workbook();
  const sheet = workbook.addWorksheet("Orders");
  workbook.addWorksheet("Others").addRow(["not", "this"]);
  workbook.addWorksheet("Blank");
  sheet.addRow(["Customer", "Total", "Paid", "Due", "Seen", "Zip", "Sum", "Rich", "id"]);
  const day = new Date(Date.UTC(2026, 2, 2));
  const moment = new Date(Date.UTC(2026, 2, 2, 9, 5, 7));
  sheet.addRow(["Ärzte & <Söhne>", 0.1 + 0.2, true, day, moment, "01067", { formula: "1+1", result: 2 }]);
  sheet.addRow(["東京\nsecond line", -1234567.5, false]);
  sheet.getCell("D2").numFmt = "dd.mm.yyyy";
  sheet.getCell("E2").numFmt = "yyyy-mm-dd hh:mm:ss";
  sheet.getCell("H3").value = { richText: [{ font: { bold: true }, text: "bold " }, { text: "and plain" }] };
  const uid = await create();
  const answer = await importFile(uid, "Orders.XLSX", await workbook.xlsx.writeBuffer());
  assert.deepEqual(answer, { otherSheets: ["Others"] });
  const { columns: made } = await call(owner, "get", { uid });
  assert.equal(
    made.map(({ name, type }) => `${name}:${type}`).join(" "),
    "Customer:string Total:number Paid:boolean Due:datetime Seen:datetime Zip:string Sum:number Rich:string",
  );
  const [first, second] = await rowsOf(uid);
  assert.deepEqual(first, {
    Customer: "Ärzte & <Söhne>",
    Total: "0.3",
    Paid: "1",
    Due: "2026-03-02T00:00:00Z",
    Seen: "2026-03-02T09:05:07Z",
    Zip: "01067",
    Sum: "2",
    Rich: "",
  });
  assert.deepEqual([second.Customer, second.Total, second.Rich], ["東京\nsecond line", "-1234567.5", "bold and plain"]);
});

test("an import says which columns of the file it has left out", async () => {
  const uid = await create();
  assert.deepEqual(await importFile(uid, "a.csv", "sep=;\r\nid;name;;\r\n7;Ada;;x\r\n"), {
    leftOut: [
      { name: "id", number: 1, reason: "reserved" },
      { name: "", number: 4, reason: "unnamed" },
    ],
  });
  assert.deepEqual(await rowsOf(uid), [{ name: "Ada" }]);
  const report = "Staff\n\nas of May\nname,age\nBob,40\n";
  assert.deepEqual(await importFile(uid, "a.csv", report, { mode: "overwrite" }), { skippedLines: [1, 3] });
  assert.deepEqual(await rowsOf(uid), [{ name: "Bob", age: "40" }]);
  assert.deepEqual(await importFile(uid, "b.csv", "name,age\nEve,007\n"), { withoutZeros: ["age"] });
});

test("a heading from a Mac, whose accents are characters of their own, means the same column", async () => {
  const uid = await create();
  for (const heading of ["Größe".normalize("NFD"), "größe"]) await importFile(uid, "a.csv", `${heading}\n180\n`);
  assert.deepEqual(await rowsOf(uid), [{ Größe: "180" }, { Größe: "180" }]);
});

test("the numbers and dates of a workbook are certain, and only its texts are read as people write them", async () => {
  const workbook = new Workbook();
  const sheet = workbook.addWorksheet("Orders");
  sheet.addRows([
    ["sum", "day"],
    [1.234, new Date(Date.UTC(2026, 1, 3))],
    ["12.500", "2/3/2026"],
  ]);
  sheet.getCell("B2").numFmt = "dd.mm.yyyy";
  const content = await workbook.xlsx.writeBuffer();
  const uid = await create({ name: "sum", type: "number" }, { name: "day", type: "datetime" });
  const { questions } = await importFile(uid, "a.xlsx", content, { decimal: ".", dates: "month", ask: "true" });
  assert.deepEqual(
    questions.map(({ member, column, cell }) => [member, column, cell]),
    [
      ["decimal", "sum", "12.500"],
      ["dates", "day", "2/3/2026"],
    ],
  );
  assert.deepEqual(await rowsOf(uid), []);
  assert.deepEqual(await importFile(uid, "a.xlsx", content, { decimal: ",", dates: "day" }), {});
  assert.deepEqual(await rowsOf(uid), [
    { sum: "1.234", day: "2026-02-03T00:00:00Z" },
    { sum: "12500", day: "2026-03-02T00:00:00Z" },
  ]);
  assert.match((await importFile(uid, "a.xlsx", content, { decimal: ";" })).error.message, /decimal must be/);
});

test("a broken file changes nothing, not even when it was to replace the rows", async () => {
  const uid = await create({ name: "name", unique: true });
  await call(owner, "add_row", { uid, data: { name: "Ada" } });
  const workbook = new Workbook();
  workbook.addWorksheet("A").addRows([["name"], ["x"], ["y"]]);
  const whole = await workbook.xlsx.writeBuffer();
  const uncalculated = new Workbook();
  const formula = { formula: "A3&A3" };
  uncalculated
    .addWorksheet("A")
    .addRows([[formula], [], ["name", "twice"], ["x", { ...formula, result: "xx" }], ["y", formula]]);
  const files = [
    ["a.xlsx", await uncalculated.xlsx.writeBuffer(), /formulas in column twice have no results/],
    ["a.csv", "name,new\nx,1\nx,2\n", /unique/],
    ["a.csv", "name,new\nx\n", /line 2/],
    ["a.csv", "id,created_at\n1,2\n", /no valid columns/],
    ["a.csv", "", /empty file/],
    ["a.txt", "name\nx\n", /unsupported/],
    ["a.xlsx", whole.subarray(0, whole.length - 100), /no \.xlsx file/],
    ["a.xlsx", "name\nx\n", /no \.xlsx file/],
  ];
  for (const [filename, content, message] of files)
    assert.match((await importFile(uid, filename, content, { mode: "overwrite" })).error?.message ?? "", message);
  assert.deepEqual(await rowsOf(uid), [{ name: "Ada" }]);
  assert.deepEqual(await importFile(uid, "a.xlsx", whole, { mode: "overwrite" }), {});
  assert.deepEqual(await rowsOf(uid), [{ name: "x" }, { name: "y" }]);
});

test("a small workbook that holds very much is refused", async () => {
  const workbook = new Workbook();
  const text = "x".repeat(30_000);
  workbook.addWorksheet("A").addRows([["name"], ...Array.from({ length: 4000 }, () => [text])]);
  const content = await workbook.xlsx.writeBuffer({ useSharedStrings: true });
  const uid = await create();
  assert.match((await importFile(uid, "a.xlsx", content)).error?.message ?? "", /workbook unpacks to more than \d+ MB/);
});

test("several rows of a file may lack what is unique", async () => {
  const uid = await create({ name: "mail", unique: true }, { name: "name" });
  assert.deepEqual(await importFile(uid, "a.csv", "name,mail\nAda,\nBob,\n"), {});
  assert.deepEqual(await rowsOf(uid), [
    { mail: null, name: "Ada" },
    { mail: null, name: "Bob" },
  ]);
});

test("workflows add, find, change and delete rows", async () => {
  const uid = await create({ name: "name" }, { name: "age", type: "number" });
  const work = (kind, parameters, data) =>
    tryNode(owner, `data-table-${kind}`, { table_uid: uid, ...parameters }, data);
  const value = (name) => `{{start.output.0.${name}}}`;

  const people = [{ name: 'Ada "the first" \\ </b>', age: 36 }, { name: "Bob" }];
  const inserted = { insertedIds: [1, 2], count: 2 };
  assert.deepEqual((await work("insert", { rows: value("people") }, { people })).output, inserted);
  const cells = [{ name: `Dear ${value("name")}`, age: value("age") }, { age: 5 }];
  const more = await work("insert", { rows: cells }, { name: 'Eve "E" \\', age: 20 });
  assert.deepEqual(more.output.insertedIds, [3, 4]);

  const filters = [{ column: "age", operator: "gt", value: value("age") }];
  const { output } = await work("query", { filters, limit: 1 }, { age: 18 });
  assert.deepEqual([output.total, output.rows.map(({ name }) => name)], [2, ['Dear Eve "E" \\']]);

  const changes = [{ id: value("id"), age: null }, { id: 2, name: "Rob" }, { id: 3 }, { id: 99, name: "Nobody" }];
  assert.deepEqual((await work("update", { rows: changes }, { id: 1 })).output, { updatedIds: [1, 2], count: 2 });
  assert.deepEqual((await work("delete", { row_ids: [value("id"), 4] }, { id: 3 })).output, { deletedCount: 2 });
  assert.deepEqual(await rowsOf(uid), [
    { name: people[0].name, age: null },
    { name: "Rob", age: null },
  ]);

  const failures = [
    ["insert", { rows: [{ name: "x" }, { nobody: 1 }] }, "failed to insert row[1]: the table has no column 'nobody'"],
    ["insert", { rows: "" }, "rows is required and cannot be empty"],
    ["insert", { rows: "{" }, /^invalid rows format: /],
    ["insert", { rows: [{ age: "many" }] }, "failed to insert row[0]: column 'age': 'many' is no number"],
    ["update", { rows: [{ id: 1, age: 1 }, { age: 2 }] }, "rows[1] must contain 'id' field"],
    ["update", { rows: [{ id: "x", age: 1 }] }, "rows[0] 'id' is invalid"],
    ["delete", { row_ids: [1, "two"] }, "row_ids[1] is no number"],
    ["query", { filters: [{ column: "ages", operator: "gt", value: "5" }] }, /no column 'ages'/],
    ["query", { filters: [{ column: "name", operator: "gt", value: "5" }] }, /no operator 'gt'/],
    ["query", { filters: '{"column": "age"}' }, /^invalid filters format: /],
    ["query", { filters: "all" }, /^invalid filters format: /],
  ];
  for (const [kind, parameters, message] of failures) {
    const { error, reason } = await work(kind, parameters);
    if (message instanceof RegExp) assert.match(error, message);
    else assert.equal(error, message);
    assert.ok(reason.setting, message);
  }
  assert.equal((await rowsOf(uid)).length, 2);
});

test("what one node finds, the others change, delete and add as it is", async () => {
  const uid = await create({ name: "name", unique: true }, { name: "age", type: "number" });
  const work = async (kind, parameters, data) => {
    const { output, error } = await tryNode(owner, `data-table-${kind}`, { table_uid: uid, ...parameters }, data);
    return output ?? error;
  };
  await work("insert", { rows: [{ name: "Ada", age: 1.5 }, { name: "Bob" }, { name: "Eve" }, { name: "Max" }] });
  const found = await work("query", { filters: [{ column: "name", operator: "not_equals", value: "Max" }] });
  const rows = "{{start.output.0.rows}}";
  assert.equal((await work("update", { rows }, found)).count, 3);
  assert.equal((await work("update", { rows: [rows] }, { rows: found.rows.slice(0, 1) })).count, 1);
  assert.equal((await rowsOf(uid)).length, 4);
  assert.match(await work("update", { rows: [{ id: 1, created: "x" }] }), /no column 'created'/);

  const two = { rows: found.rows.slice(0, 2) };
  assert.deepEqual(await work("delete", { row_ids: [rows] }, two), { deletedCount: 2 });
  assert.deepEqual(await work("delete", { row_ids: rows }, { rows: [1] }), { deletedCount: 1 });
  assert.deepEqual(await rowsOf(uid), [{ name: "Max", age: null }]);
  // A search that finds nothing is no failure of what follows.
  assert.deepEqual(await work("delete", { row_ids: [rows] }, { rows: [] }), { deletedCount: 0 });
  assert.deepEqual(await work("insert", { rows }, { rows: [] }), { insertedIds: [], count: 0 });
  assert.deepEqual(await work("update", { rows }, { rows: [] }), { updatedIds: [], count: 0 });
  assert.deepEqual(await work("delete", { row_ids: [] }), { deletedCount: 0 });
  assert.equal((await work("query", { filters: [{ column: "", operator: "", value: "", value2: "" }] })).total, 1);
  assert.deepEqual(await work("delete", { row_ids: [999] }), { deletedCount: 0 });

  const other = await create({ name: "name" }, { name: "age", type: "number" });
  const copied = await tryNode(owner, "data-table-insert", { table_uid: other, rows }, found);
  assert.equal(copied.output?.count, 3, copied.error);
  assert.match(await work("insert", { rows: [{ id: 7, name: "Tom" }] }), /no column 'id'/);
});

test("a search whose value is missing finds nothing", async () => {
  const uid = await create({ name: "name" }, { name: "age", type: "number" });
  for (const name of ["Ada", "Bob"]) await call(owner, "add_row", { uid, data: { name, age: 3 } });
  const gone = "{{start.output.0.name}}";
  const on = (column, operator, value, more) => [{ column, operator, value, ...more }];
  const cases = [
    [on("name", "contains", gone), 0],
    [on("name", "contains", ` ${gone} `), 0],
    [on("name", "not_equals", gone), 0],
    [on("age", "not_equals", gone), 0],
    [on(gone, gone, gone), 0],
    [JSON.stringify(on("name", "contains", gone)), 0],
    [gone, 0],
    ["{{start.output.0.filters}}", 0],
    [on("name", "is_not_empty", gone), 2],
    [[...on("", "", "", { value2: "" }), ...on("name", "contains", "{{start.output.0.nmae}}")], 1],
    [on("", "", "", { value2: "" }), 2],
    ["", 2],
  ];
  const data = { nmae: "ada", filters: on("name", "contains", null) };
  for (const [filters, total] of cases) {
    const { output, error } = await tryNode(owner, "data-table-query", { table_uid: uid, filters }, data);
    assert.deepEqual([output?.total, output?.rows.length], [total, total], `${JSON.stringify(filters)} ${error}`);
  }
});

test("a column keeps its value when what is inserted is missing, and is cleared by what is empty", async () => {
  const uid = await create({ name: "name" }, { name: "amount", type: "number" });
  const was = { name: "Ada", amount: "5" };
  await call(owner, "add_row", { uid, data: was });
  const body = (member) => `{{start.output.0.Body.${member}}}`;
  const list = [{ id: 1, name: body("name"), amount: ` ${body("amount")} ` }];
  const unquoted = `[{"id": 1, "name": ${body("name")}, "amount": ${body("amount")}}]`;
  const cases = [
    [{}, was, 0],
    [{ name: "Bob" }, { ...was, name: "Bob" }],
    [{ amount: 0 }, { ...was, amount: "0" }],
    [{ amount: null }, { ...was, amount: null }],
    [{ amount: "" }, { ...was, amount: null }],
  ];
  for (const rows of [list, JSON.stringify(list), [JSON.stringify(list[0])], unquoted])
    for (const [Body, expected, count = 1] of cases) {
      const { output, error } = await tryNode(owner, "data-table-update", { table_uid: uid, rows }, { Body });
      assert.equal(output?.count, count, error);
      assert.deepEqual(await rowsOf(uid), [expected], JSON.stringify([rows, Body]));
      await call(owner, "update_row", { uid, rowId: 1, data: was });
    }
  const greeting = [{ id: 1, name: `Dear ${body("name")}` }];
  await tryNode(owner, "data-table-update", { table_uid: uid, rows: greeting }, { Body: {} });
  assert.deepEqual(await rowsOf(uid), [{ ...was, name: "Dear " }]);
});

test("no row is added that would be empty because all inserted values are missing", async () => {
  const uid = await create({ name: "name" }, { name: "amount", type: "number" });
  const inserted = { name: "{{start.output.0.name}}", amount: "{{start.output.0.amount}}" };
  const add = (rows, data) => tryNode(owner, "data-table-insert", { table_uid: uid, rows }, data);
  const { reason } = await add([inserted], { nmae: "Bob" });
  assert.deepEqual([reason?.code, reason?.setting], ["empty", "rows"]);
  assert.deepEqual(await rowsOf(uid), []);
  const rows = [{ name: "Ada" }, inserted];
  assert.equal((await add(rows, { nmae: "Bob" })).output.count, 1);
  assert.equal((await add(rows, { amount: 5 })).output.count, 2);
  assert.equal((await add(rows, { name: null })).output.count, 2);
});

test("a search that gives only some of the rows says so, however many it is asked for", async () => {
  const uid = await create({ name: "name" });
  const names = Array.from({ length: 1003 }, (_, at) => `${at} ${"x".repeat(100)}`);
  await importFile(uid, "a.csv", `name\n${names.join("\n")}\n`);
  const found = async (settings) => {
    const run = await startNode(owner, "data-table-query", { table_uid: uid, ...settings });
    assert.equal((await endOfRun(owner, run)).status, "done");
    const { apps } = await owner.post("/v1/execution/get", { uid: run });
    return apps.find(({ instId }) => instId === "work").runtime.parameters.found;
  };
  assert.deepEqual(await found({}), { rows: 20, total: 1003 });
  assert.deepEqual(await found({ limit: "5000" }), { rows: 1000, total: 1003 });
  assert.equal(await found({ limit: 1000, offset: 3 }), undefined);
  assert.equal(
    await found({ filters: [{ column: "name", operator: "contains", value: "7 X" }], limit: 101 }),
    undefined,
  );
});

test("the time of a schedule is read as the server's local time", async () => {
  const uid = await create({ name: "at", type: "datetime" }, { name: "text" });
  const time = "{{clock.output.0}}";
  const insert = { table_uid: uid, rows: [{ at: time, text: time }] };
  const query = { table_uid: uid, filters: [{ column: "at", operator: "equals", value: `${time} ` }] };
  const apps = [
    node("clock", "crontab", { expr: "0 0 1 1 *" }, "add"),
    node("add", "data-table-insert", insert, "find"),
    node("find", "data-table-query", query),
  ];
  const run = await owner.post("/v1/workflow/test", { name: "Clock", desc: "", engine: "standard", apps });
  await endOfRun(owner, run.uid);
  const [{ at, text }] = await rowsOf(uid);
  assert.equal(at, `${text.replace(" ", "T")}+05:30`);
  assert.ok(Math.abs(Date.now() - new Date(at)) < 60_000, at);
  const { runtime } = (await owner.post("/v1/execution/get", run)).apps.find(({ instId }) => instId === "find");
  assert.equal(runtime.output[0].total, 1);
});

test("a run whose server is killed adds its rows once", async () => {
  const uid = await create({ name: "run" });
  const count = async (...status) => (await owner.post("/v1/execution/list", { status })).total;
  const failed = await count("error");
  const runs = [];
  for (let round = 0; round < 4; ++round) {
    const begin = Array.from({ length: 40 }, (_, at) => `${round}-${at}`);
    runs.push(...begin);
    await Promise.all(begin.map((run) => startNode(owner, "data-table-insert", { table_uid: uid, rows: [{ run }] })));
    await server.kill();
    await server.start();
  }
  await untilRunsEnd(owner);
  assert.deepEqual((await rowsOf(uid)).map(({ run }) => run).sort(), runs.sort());
  assert.equal(await count("error"), failed);
});
