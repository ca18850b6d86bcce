import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { startDatabase, startStallingRelay } from "../support/databases.mjs";
import { startServer } from "../support/server.mjs";
import * as tds from "../support/sql_server.mjs";
import { administrator } from "../api/people.mjs";
import { repeatNode, startNode, stopNode, tryNode, until } from "../api/trials.mjs";

let server;
let owner;
const databases = {};
before(async () => {
  server = await startServer();
  owner = await administrator(server);
  databases.mssql = await tds.startSqlServer({ user: "sä", password: "p;w{d}=@/ '\"Ž🍎", database: "crm;x=果" });
  [databases.mysql, databases.postgres] = await Promise.all([startDatabase("mariadb"), startDatabase("postgres")]);
});
after(async () => {
  await Promise.all(Object.values(databases).map((database) => database.stop()));
  await server?.stop();
});

// A busy machine may not move that much within a statement's ten seconds: then it gets another try.
async function isTooMuch(failure) {
  let words = await failure();
  for (let tries = 0; tries < 2 && words.includes("within 10 s"); ++tries) words = await failure();
  assert.match(words, /more than 64 MiB/);
}

// An author with a credential for a database. In their statements <name> is the expression that reads `data.name`.
async function author(type, account = databases[type].account) {
  const cred = await owner.post("/v1/credential/create", {
    name: type,
    template: "database-config",
    parameters: account,
  });
  const settings = (sql, more) => ({
    cred,
    db_type: type,
    sql: sql.replace(/<(\w+)>/g, "{{start.output.0.$1}}"),
    ...more,
  });
  const run = (sql, data, more) => tryNode(owner, "database", settings(sql, more), data);
  return {
    async output(...wanted) {
      const { output, error } = await run(...wanted);
      assert.equal(error, "", wanted[0]);
      return output;
    },
    failure: async (...wanted) => (await run(...wanted)).error,
    repeat: (times, sql) => repeatNode(owner, times, "database", settings(sql)),
    start: (sql) => startNode(owner, "database", settings(sql)),
    stop: (isAtWork, sql) => stopNode(owner, isAtWork, "database", settings(sql)),
  };
}

const word = "it's; drop table fruit -- \\ \" ? $1 {fn now()} 果🍎\n";

// Columns, what is put into them, and the text that the database gives for it.
const values = {
  mysql: [
    ["bigint unsigned", "18446744073709551615"],
    ["decimal(30,10)", "12345678901234567890.1234567890"],
    ["double", "0.1"],
    ["float", "1.5e20"],
    ["int(5) zerofill", "00042"],
    ["datetime(6)", "2026-01-02 03:04:05.678900"],
    ["time", "-838:59:59"],
    ["json", '{"b": 1.0,  "a": []}'],
    ["blob", "a\0b"],
    ["varchar(200) character set utf8mb4 collate utf8mb4_unicode_ci", word],
    ["varchar(20) character set latin1", "grün"],
    ["text", ""],
  ],
  postgres: [
    ["bigint", "-9223372036854775808"],
    ["numeric(30,10)", "12345678901234567890.1234567890"],
    ["double precision", "0.1"],
    ["real", "1.5e+20"],
    ["boolean", "true", "t"],
    ["timestamp", "2026-01-02 03:04:05.6789"],
    ["interval", "P1DT2H", "1 day 02:00:00"],
    ["jsonb", '{"b":1.0,"a":[]}', '{"a": [], "b": 1.0}'],
    ["bytea", "a", "\\x61"],
    ["int[]", "{1,NULL}"],
    ["text", word],
    ["text", ""],
  ],
};

// Places where a value may stand, and what comes of it.
const places = {
  both: [
    ["'<word>'", word],
    ["<word>", word],
    ["'it''s <n>, <n>%'", "it's 3, 3%"],
    ["/* it's <word> */ <n> -- it's <word>\n", "3"],
    ["concat('<n>', <n>, '?', '$1')", "33?$1"],
    ["case when <n> in (1, <n>) and '<word>'like 'it%' then 'yes' end", "yes"],
    ["cast(<n> as decimal(5,2))", "3.00"],
    ["date '<day>' + interval '1' day > timestamp '<day> 12:00:00' and <word> is not null", /^[1t]$/],
  ],
  mysql: [
    ['"<word>" # it\'s <word>\n', word],
    ["'a\\'<n>\\\\'", "a'3\\"],
    ["date(<day>) + interval <n> day", "2026-01-05"],
    ["json_object('a', '<n>')", '{"a": "3"}'],
  ],
  postgres: [
    ["'a\\' || <n>", "a\\3"],
    ["E'a\\'<n>\\f\\%'", "a'3\f%"],
    ["$$it's$$ || $a$ $$ $a$ || <n>", "it's $$ 3"],
    ["/* a /* b */ it's <word> */ <n>::int + '<n>'::int", "6"],
    ["interval '<n> days'", "3 days"],
    ["json_build_object('a', '<n>', 'b', <n>::int, 'c', <day>)", '{"a" : "3", "b" : 3, "c" : "2026-01-02"}'],
    ["'{\"a\": <n>}'::jsonb ? 'a'", "t"],
    ["'{\"a\": \"<word>\"}'::jsonb ->> 'a'", word],
    ["jsonb_set('{}', '{a}', '\"<word>\"') ->> 'a'", word],
  ],
};

for (const type of ["mysql", "postgres"]) {
  const isMysql = type === "mysql";

  test(`${type} gives every value back as its own text`, async () => {
    const { output } = await author(type);
    const each = (make) => values[type].map(([kind, given, text = given], at) => make(`c${at}`, kind, given, text));
    assert.equal(await output(` create table kinds (${each((name, kind) => `${name} ${kind}`)})\n`), "ok");
    const data = Object.fromEntries(each((name, _, given) => [name, given]));
    const one = { lastInsertId: 0, rowAffected: 1 };
    assert.deepEqual(await output(`insert into kinds values (${each((name) => `<${name}>`)})`, data), one);
    assert.deepEqual(await output(`INSERT into kinds values (${each(() => "<none>")})`, { none: null }), one);
    const row = Object.fromEntries(each((name, _, __, text) => [name, text]));
    assert.deepEqual(await output("select * from kinds limit 1000"), [
      row,
      Object.fromEntries(each((name) => [name, ""])),
    ]);
    for (const name of Object.keys(data).filter((name) => name !== "c3"))
      assert.deepEqual(await output(`select * from kinds where ${name} = '<${name}>' limit 5`, data), [row], name);
    assert.deepEqual(await output("select * from kinds where c0 = <n> limit 5", { n: 1 }), []);
    const alike = "select 1 as a, 2 as a, 3 as a_2, 4 as a limit 1";
    assert.deepEqual(await output(alike), [{ a: "1", a_3: "2", a_2: "3", a_4: "4" }]);
    assert.deepEqual(await output("select '<none>' as a, date '<none>' is null as b limit 1", { none: null }), [
      { a: "", b: isMysql ? "1" : "t" },
    ]);
  });

  test(`${type} takes values in every kind of place`, async (t) => {
    const { output, failure } = await author(type);
    const data = { word, n: 3, day: "2026-01-02" };
    for (const [place, text] of [...places.both, ...places[type]])
      await t.test(JSON.stringify(place), async () => {
        const [{ v }] = await output(`select ${place} as v limit 1`, data);
        (text instanceof RegExp ? assert.match : assert.equal)(v, text);
      });
    await t.test("and nowhere else", async () => {
      for (const place of ["from <word>", "order by <n>", "as `<word>`", "from a.<word>", "<word>"])
        assert.match(await failure(`select 1 ${place} limit 1`, data), /stands for a value/, place);
    });
    await t.test("one expression is the whole statement", async () => {
      for (const sql of ["<all>", " <all>\n"])
        assert.deepEqual(await output(sql, { all: " select 'a' as v\nlimit 1" }), [{ v: "a" }]);
    });
  });

  test(`${type} tells what a statement has changed`, async (t) => {
    const { output, failure } = await author(type);
    await output("create table fruit (id serial, name varchar(20) unique)");
    const changes = (id, rowAffected) => ({ lastInsertId: isMysql ? id : 0, rowAffected });
    assert.deepEqual(await output("insert into fruit (name) values (<a>), ('pear');", { a: "fig" }), changes(1, 2));
    assert.match(await failure("insert into fruit (name) values (<a>)", { a: "fig" }), /duplicate/i);
    assert.deepEqual(await output("update fruit set name = <a> where id = 99", { a: "x" }), changes(0, 0));
    await t.test("also with rows to give", async () => {
      const returned = await output("insert into fruit (name) values (<a>) returning id, name", { a: "plum" });
      assert.deepEqual(returned, { ...changes(0, 1), rows: [{ id: "4", name: "plum" }] });
      const deleted = await output("delete from fruit where id < <n> returning id", { n: 4 });
      assert.deepEqual(deleted, { ...changes(0, 2), rows: [{ id: "1" }, { id: "2" }] });
      assert.deepEqual(await output("delete from fruit where id = 99 returning id"), { ...changes(0, 0), rows: [] });
    });
    await t.test("or that it failed in the end", async () => {
      const body = isMysql
        ? "begin select 1; signal sqlstate '45000' set message_text = 'too late'; end"
        : "language plpgsql as $$ begin raise notice 'chatter'; raise 'too late'; end $$";
      await output(`create procedure late() ${body}`);
      assert.match(await failure("call late()"), /too late/);
      assert.doesNotMatch(server.output, /NOTICE/);
    });
  });

  test(`${type} gives a table page by page, and deletes nothing before there is a page`, async () => {
    const { output, repeat } = await author(type);
    await output("create table pages (id int)");
    await output("insert into pages values (1), (2), (3), (4), (5)");
    const last = "{{work.output.-1.-1.id}}";
    const from = isMysql ? last : `coalesce(${last}, 0)`;
    const pages = await repeat(4, `select id from pages where id > ${from} order by id limit 2`);
    assert.deepEqual(
      pages.map((rows) => rows.map(({ id }) => id)),
      [["1", "2"], ["3", "4"], ["5"], []],
    );
    await repeat(1, `delete from pages where id > ${last}`);
    assert.deepEqual(await output("select count(*) as n from pages limit 1"), [{ n: "5" }]);
  });

  test(`${type} gives the rows of every statement that has some`, async () => {
    const { output } = await author(type);
    const row = [{ a: "1" }];
    for (const sql of [
      "with x as (select 1 as a) select * from x",
      "-- of today\nselect 1 as a",
      "(select 1 as a)",
      "select 1 as a fetch first 1 rows only",
      "select 1 as a fetch first row only",
    ])
      assert.deepEqual(await output(sql), row, sql);
    assert.equal((await output("values (1, 2), (3, 4)")).length, 2);
    assert.deepEqual(await output("with x as (select 1 as a) select * from x where a > 1"), []);
  });

  test(`${type} gives no more rows than allowed`, async (t) => {
    const { output, failure } = await author(type);
    const numbers = isMysql ? "seq_1_to_99999999999" : "(select generate_series(1, 99999999999) as seq) as s";
    assert.equal(await failure("select 1"), "no limit found in sql statement");
    for (const limit of ["1001", "0, 1001", "<many>"])
      assert.match(await failure(`select 1 limit ${limit}`, { many: 1001 }), /^limit too large/);
    for (const limit of ["<n> offset <n>", "'<n>' offset 2"])
      await t.test(limit, async () =>
        assert.deepEqual(await output(`select seq from ${numbers} limit ${limit}`, { n: 2 }), [
          { seq: "3" },
          { seq: "4" },
        ]),
      );
    // The rule is content with any "limit".
    for (const columns of ["repeat('x', 100000)", "'' as a", ...(isMysql ? [] : ["repeat(repeat('x', 1000), 150000)"])])
      await t.test(columns, () => isTooMuch(() => failure(`select ${columns} from ${numbers} /* limit 1 */`)));
  });

  test(`${type} takes back what nobody waits for any more`, async (t) => {
    const { output, failure, stop } = await author(type);
    await output("create table slow (n int)");
    // One that never looks whether its client is still there.
    const slow = `insert into slow select ${isMysql ? "max(crc32(seq)) from seq_1_to_99999999999" : "1 from pg_sleep(100)"}`;
    const running = isMysql
      ? "select id from information_schema.processlist where info like 'insert%' limit 9"
      : "select pid from pg_stat_activity where state = 'active' and query like 'insert%' limit 9";
    const works = async () => (await output(running)).length > 0;
    const rests = () => until(async () => !(await works()), "the database works on");
    await t.test("at the time limit", async () => {
      assert.equal(await failure(slow, {}, { timeout: 0.5 }), "no answer from the database within 1 s");
      await rests();
    });
    await t.test("at a stop", async () => {
      await stop(works, slow);
      await rests();
    });
    assert.deepEqual(await output("select * from slow limit 1"), []);
  });
}

test("a database that stalls holds nobody", { concurrency: true }, async (t) => {
  const sql = "select 'mark' as top, 1 as a /* top 1 */ limit 1";
  const stalling = (type, stallsAt, connectLimit, check) =>
    t.test(`${type} at ${stallsAt || "the login"}, ${connectLimit} s`, async (each) => {
      const relay = await startStallingRelay(databases[type].account, stallsAt);
      each.after(relay.stop);
      await check(await author(type, { ...relay.account, "connect-timeout": connectLimit }), () => relay.stalled > 0);
    });
  databases.mssql.answer = (_, send) => send(tds.error(1, "a long answer ".repeat(10)));
  await Promise.all(
    ["mysql", "postgres", "mssql"].flatMap((type) => [
      stalling(type, "", 2, async ({ failure }) =>
        assert.equal(await failure(sql), "the database can't be reached within 2 s"),
      ),
      stalling(type, "mark", 60, async ({ failure }) =>
        assert.equal(await failure(sql, {}, { timeout: 2 }), "no answer from the database within 2 s"),
      ),
      stalling(type, "", 1e18, ({ stop }, isStalled) => stop(isStalled, sql)),
      stalling(type, "mark", 61, ({ stop }, isStalled) => stop(isStalled, sql)),
    ]),
  );
});

test("SQL Server gets values beside the statement", async (t) => {
  const peer = databases.mssql;
  const { output, failure, stop } = await author("mssql");
  const { types } = tds;
  const answers = (...parts) => (peer.answer = (_, send) => send(Buffer.concat(parts)));

  await t.test("and gives rows", async () => {
    const cases = {
      größe: [types.nvarchar, word, word],
      long: [types.nvarchar, "🍎a\0".repeat(5000), "🍎a\0".repeat(5000)],
      empty: [types.nvarchar, "", ""],
      big: [types.bigint, -(2n ** 63n), "-9223372036854775808"],
      price: [types.decimal, 123456789012345678901234567890n, "12345678901234567890.1234567890"],
      float: [types.float, 0.1, "0.1"],
      real: [types.real, 0.1, "0.1"],
      flag: [types.bit, 1, "1"],
      day: [types.date, "2026-01-02", "2026-01-02"],
      money: [types.money, 123456789n, "12345.6789"],
      time: [types.datetime, ["2026-01-02", 301], "2026-01-02 00:00:01.003"],
      exact: [types.datetime2, ["2026-01-02", 12345678], "2026-01-02 00:00:01.2345678"],
      western: [types.varchar, "grün", "grün"],
      bytes: [types.varbinary, Buffer.alloc(5000, 0xab), "ab".repeat(5000)],
    };
    const part = (at) => Object.fromEntries(Object.entries(cases).map(([name, each]) => [name, each[at] ?? ""]));
    const named = part(0);
    answers(
      tds.columns(named),
      tds.row(named, Object.values(part(1))),
      tds.row(
        named,
        Object.keys(cases).map(() => null),
      ),
      tds.done({ count: 2 }),
    );
    const data = { word, n: 5, none: "", long: "é".repeat(9000) };
    const rows = await output(
      "select top (<n>) * from [it's?] where a = N'%<word>%' /* ? */ and b in (<none>, <long>)",
      data,
    );
    assert.deepEqual(peer.statements.at(-1), {
      text: "select top (5) * from [it's?] where a = @P1 /* ? */ and b in (@P2, @P3)",
      declared: "@P1 NVARCHAR(4000),@P2 NVARCHAR(4000),@P3 NVARCHAR(MAX)",
      values: [`%${word}%`, "", data.long],
    });
    assert.deepEqual(rows, [part(2), part(3)]);
    assert.equal(await failure("select * from fruit limit 5"), "no limit found in sql statement");
    assert.match(await failure("select a order by a offset 0 rows fetch next 1001 rows only"), /^limit too large/);
  });

  await t.test("counts", async () => {
    for (const [count, rowAffected] of [
      [3, 3],
      [0, 0],
      [undefined, 0],
    ]) {
      answers(tds.done({ count }));
      assert.deepEqual(await output("update fruit set a = <word>", { word }), { lastInsertId: 0, rowAffected });
    }
    assert.equal(await output("create table fruit (a int)"), "ok");
    assert.deepEqual(peer.statements.at(-1), { text: "create table fruit (a int)" });
  });

  const one = { a: types.bigint };
  const rows = [tds.columns(one), tds.row(one, [1])];
  const refusal = tds.error(8134, "Divide by zero error encountered.");
  for (const [when, sql, ...first] of [
    ["at once", "select top 1 a"],
    ["after a row", "select top 2 a", ...rows],
    ["after all rows", "select top 2 a; select b", ...rows, tds.done({ count: 1, more: true })],
    ["after a count", "insert a; insert b", tds.done({ count: 1, more: true })],
    ["after rows that nobody reads", "exec work", ...rows],
  ])
    await t.test(`fails ${when}`, async () => {
      answers(...first, refusal);
      assert.equal(await failure(sql), "Divide by zero error encountered.");
    });

  await t.test("can't take the server down with nonsense", async () => {
    // A whole number of three bytes, on which the driver aborts.
    answers(tds.columns({ a: { declared: Buffer.from([0x26, 3]) } }), tds.done());
    assert.match(await failure("select top 1 a"), /^the driver for SQL Server has broken down/);
  });

  await t.test("is left when nobody waits any more", async () => {
    peer.answer = () => {};
    assert.equal(await failure("exec slow", {}, { timeout: 1 }), "no answer from the database within 1 s");
    await stop(() => peer.statements.at(-1).text === "exec slower", "exec slower");
    await until(() => peer.sockets.size === 0, "the database works on");
  });

  await t.test("can't fill the memory", async () => {
    const text = { a: types.nvarchar };
    const piece = Buffer.concat([Buffer.from([0, 0, 16, 0]), Buffer.alloc(1 << 20, "x\0")]);
    const endless = Buffer.from([0xd1, 0xfe, ...Array(7).fill(0xff)]);
    for (const [first, again] of [
      [endless, piece],
      [Buffer.alloc(0), tds.row(text, ["x".repeat(1 << 19)])],
    ]) {
      peer.answer = async (_, send) => {
        for (let more = await send(Buffer.concat([tds.columns(text), first]), false); more;)
          more = await send(again, false);
      };
      await isTooMuch(() => failure("select top 1 a"));
    }
  });
});

test("a wrong setting is told in plain words", async (t) => {
  const sql = "select 1 /* top 1 */ limit 1";
  const smtp = await owner.post("/v1/credential/create", {
    name: "Mail",
    template: "smtp",
    parameters: { host: "h", port: 25, password: "p" },
  });
  for (const [type, account, settings, words] of [
    ["mysql", {}, { sql: " sel " }, /error:invalid sql$/],
    ["mysql", {}, { db_type: "MySQL" }, /^db is nil: there is no kind of database "MySQL"/],
    ["mysql", {}, { cred: -1 }, /invalid credential id:-1 in app name:Node $/],
    ["mysql", {}, { cred: smtp }, /database-config credential is required, not smtp credential$/],
    ["mysql", { password: "wrong" }, {}, /^Access denied for user 'quenrift'/],
    ["mysql", { database: "a/b?c" }, {}, /^Unknown database 'a\/b\?c'/],
    ["mysql", { charset: "klingon" }, {}, /character set klingon/],
    ["mysql", { port: 1 }, {}, /^Can't connect to server/],
    ["mysql", {}, { sql: "load data local infile '/etc/passwd' into table fruit" }, /local infile capability/],
    ["postgres", { password: "wrong" }, {}, /password authentication failed for user "quenrift"/],
    ["postgres", { password: "" }, {}, /no password supplied/],
    ["postgres", { database: "port=1 dbname=x" }, {}, /database "port=1 dbname=x" does not exist/],
    ["postgres", { host: "/run/postgresql" }, {}, /^the host must be a name or an address$/],
    ["postgres", { host: "127.0.0.2,/run/postgresql" }, {}, /^the host must be a name or an address$/],
    ["postgres", {}, { sql: "copy fruit from stdin" }, /can't copy data/],
    ["mssql", { password: "wrong" }, {}, /^Login failed for user 'sä'.$/],
    // The driver manager would load the library that a login names to it.
    ["mssql", { password: "};Driver=elsewhere;q=x" }, {}, /^Login failed for user 'sä'.$/],
    ["mssql", { password: "p}Driver=elsewhere;q=x" }, {}, /^Login failed for user 'sä'.$/],
    ["mssql", { password: "pŽ;Driver=elsewhere;q=x" }, {}, /^Login failed for user 'sä'.$/],
    ["mssql", { user: "Ž;Driver=elsewhere;q=x" }, {}, /^Login failed for user 'Ž;Driver=elsewhere;q=x'.$/],
    ["mssql", { database: "Ž;Driver=elsewhere;q=x" }, {}, /^Login failed for user 'sä'.$/],
    ["mssql", { database: "crm\nDriver=elsewhere" }, {}, /must be short names without line breaks$/],
    ["mssql", { host: "h\nDriver=elsewhere" }, {}, /must be short names without line breaks$/],
    ["mssql", { port: 1 }, {}, /^Unable to connect/],
  ])
    await t.test(`${type} ${JSON.stringify({ ...account, ...settings })}`, async () => {
      const { failure } = await author(type, { ...databases[type].account, ...account });
      assert.match(await failure(sql, {}, settings), words);
    });
  assert.doesNotMatch(server.output, /password file/);
});

test("a server that is killed leaves no driver behind", async () => {
  const peer = databases.mssql;
  peer.answer = () => {};
  await (await author("mssql")).start("exec slowest");
  await until(() => peer.statements.at(-1)?.text === "exec slowest", "the node doesn't begin");
  await server.kill();
  await until(() => peer.sockets.size === 0, "the driver waits on");
});
