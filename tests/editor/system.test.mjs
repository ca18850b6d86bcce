// The pages of those who run a server: its version, its machines, and from where it is called.
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { administrator, person, query } from "../api/people.mjs";
import { node, until } from "../api/trials.mjs";
import { cityDatabase } from "../support/city_database.mjs";
import { startPublisher } from "../support/publisher.mjs";
import { expectVisible, withEditor } from "./browser.mjs";

const publisher = await startPublisher();
after(() => publisher.stop());

let server;
let browser;

const options = await publisher.options();
options.settings += "\nTrustedProxies = 127.0.0.0/8";
options.prepare = ({ folder }) => {
  mkdirSync(join(folder, "space"));
  const places = [
    { network: "81.0.0.0/8", country: "DE", city: "Berlin" },
    { network: "82.0.0.0/8", country: "BR" },
  ];
  writeFileSync(join(folder, "space/GeoLite2-City.mmdb"), cityDatabase(places));
};
withEditor((given) => ({ server, browser } = given), options);

test("the map shows from where a workflow is called", async () => {
  const admin = await administrator(server);
  const start = node("a", "sync-api", { method: "POST", module: "m", function: "f", login_verification: "None" }, "b");
  const apps = [start, node("b", "workflow-output", { workflow_output: "x" })];
  const shop = { name: "Shop", desc: "", engine: "standard", enabled: true, apps };
  const { triggerUrl } = await admin.post("/v1/workflow/create", shop);
  for (const address of ["81.1.1.1", "81.1.1.2", "82.1.1.1", "10.0.0.1"])
    await person(server).send("POST", new URL(triggerUrl).pathname, "{}", { "X-Forwarded-For": address });

  // Today is one of the last seven days, so this call isn't.
  const early = `insert into daily_country_count(project, workflow_id, country, count, date)
    select project, workflow_id, country, 5, date(date, '-7 days') from daily_country_count where country='Brazil'`;
  await until(() => query(server, `${early} returning id`) !== "", "calls aren't counted");

  const page = await browser.administrator({ locale: "de-DE" });
  await page.goto("/#/run_overview");
  await page.getByRole("link", { name: "Aufrufe nach Ländern" }).click();
  for (const line of ["Deutschland: 2", "Brasilien: 1"])
    await expectVisible(page.getByRole("listitem").filter({ hasText: line }));
  assert.equal(await page.locator("svg path.shade-5 title").textContent(), "Deutschland: 2");
  assert.ok((await page.locator("svg path").count()) > 150);
});

test("an administrator upgrades the server and sees the new version", async () => {
  const page = await browser.administrator();
  await page.goto("/#/setting/system");
  await expectVisible(page.getByText(/^This is v2\.4\.2\. v2\.10\.0 is available\.$/));
  await page.getByRole("button", { name: "Upgrade" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Upgrade" }).click();
  await expectVisible(page.getByText("Downloading upgrade package"));
  await expectVisible(page.getByText("Restarting automatically, please wait..."));
  await expectVisible(page.getByText(/^This is v2\.10\.0\. It is the latest version\.$/));
});
