import assert from "node:assert/strict";
import { test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { dispatchAll, expectAction, storedHosts } from "#testing/forms.ts";
import { cardMenuEntries, chooseInCardMenu, dragCard, dropCard, hostSearch } from "#testing/hosts-screen.ts";
import { card, drawnLabels, grid } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { Teammate } from "#testing/team.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";

test("hosts and groups are dragged into a group and removed with it, on every device", async (t) => {
  const service = await startTestCloud(t);
  const device = await Teammate.signUp(t, service, "ann");
  const [archive, servers] = [new Group({ label: "web archive" }), new Group({ label: "web servers" })];
  await device.store.setGroup(archive);
  await device.store.setGroup(servers);
  const inner = new Group({ label: "web inner", parent_group: servers });
  await device.store.setGroup(inner);
  for (let number = 0; number < 200; number++) {
    const group = number === 199 ? servers : null;
    await device.store.setHost(new Host({ address: `web-${number}`, ssh_config: {}, group }));
  }
  await device.store.setHost(new Host({ address: "db" }));
  await device.sync();
  const untilDeviceHas = (hosts: number, groups: number) =>
    untilEqual(async () => {
      await device.sync();
      const { collections } = device.store;
      return [collections.hosts, collections.groups].map(({ models }) => [...models].length);
    }, [hosts, groups]);

  const page = await (await startProgram(t, { env: { BACKEND_URL: service.address } })).window(3);
  await page.getByPlaceholder("Type IP or Hostname").waitFor();
  await saveRecord(page, "LOGIN", device.login);
  await card(page, "db").waitFor();
  await hostSearch(page).fill("web");
  await card(page, "web inner").waitFor();
  await grid(page).press("Control+A");
  for (const label of ["web archive", "web inner"]) await card(page, label).click({ modifiers: ["Control"] });

  const firstMove = await expectAction(page, "MOVE_HOSTS_AND_GROUPS_TO_GROUP/request");
  for (const target of ["web inner", "web-1", "web archive"]) {
    assert.ok(await dragCard(page, "web-0", target));
    await dropCard(page);
  }
  // Neither the dragged group's own subtree nor a host has taken a drop.
  assert.partialDeepStrictEqual((await firstMove.seen()).payload, { targetGroup: { label: "web archive" } });
  await card(page, "web archive").getByText("200 Hosts").waitFor();
  // A host that was chosen together with its group has stayed in it.
  const kept = (await storedHosts(page)).find(({ address }) => address === "web-199");
  assert.equal(kept?.group?.label, "web servers");

  await card(page, "web inner").dblclick();
  await page.getByText("Add hosts to this group").waitFor();
  const path = page.getByRole("navigation", { name: "Path" }).getByRole("button");
  assert.deepEqual(await path.allInnerTexts(), ["All hosts", "web archive", "web servers", "web inner"]);

  await t.test("the path shortens when another device removes the opened group", async () => {
    await device.sync();
    await device.store.deleteGroup(inner);
    await untilDeviceHas(201, 2);
    await untilEqual(() => path.allInnerTexts(), ["All hosts", "web archive", "web servers"]);
  });

  await path.first().click();
  await chooseInCardMenu(page, "web archive", "Remove");
  await page.getByRole("dialog").getByText("web-0", { exact: true }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  assert.equal((await storedHosts(page)).length, 201);
  await card(page, "web archive").click({ button: "right" });
  await page.getByRole("menu").press("ArrowUp");
  // The key that has chosen the menu's last entry is held until the dialog gets its repetitions.
  await page.keyboard.down("Enter");
  await page.waitForFunction(() => document.activeElement?.closest("[role=dialog]"));
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.getByRole("dialog").getByText("200 Hosts").waitFor();
  assert.equal(
    await page
      .getByRole("dialog")
      .getByText(/^web-\d+$/)
      .count(),
    200,
  );
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await untilEqual(() => drawnLabels(page), ["db"]);
  await untilDeviceHas(1, 0);
});

test("a host that is changed while it is dragged keeps that change", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await saveRecord(page, "SAVE_GROUP", { label: "target" });
  const host = await saveRecord<Host>(page, "SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  await card(page, "web").waitFor();
  assert.ok(await dragCard(page, "web", "target"));
  await saveRecord(page, "SAVE_HOST", { host: { ...host, address: "192.0.2.2" } });
  const readHost = async () => (await storedHosts(page)).map(({ address, group }) => [address, group?.label]);
  await untilEqual(readHost, [["192.0.2.2", undefined]]);
  await dropCard(page);
  await untilEqual(readHost, [["192.0.2.2", "target"]]);
});

test("the records of a view-only vault stay as they are", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const records = { Own: {}, Audit: placedIn(2) };
  const make = <Kind>(build: (fields: object) => Kind, noun: string) =>
    Object.entries(records).map(([name, place], index) =>
      build({ ...place, local_id: 100 + index, label: `${name} ${noun}`, address: "a", ssh_config: {} }),
    );
  await dispatchAll(page, [
    ...teamActions({ Team: "Editor", Audit: "Member" }),
    updateEntities({
      hosts: make((fields) => new Host(fields), "host"),
      groups: make((fields) => new Group(fields), "group"),
    }),
  ]);

  assert.deepEqual(await cardMenuEntries(page, "Audit host"), [
    "Quick Connect",
    "Connect",
    "Add to Workspace",
    "View Host Details",
    "Copy Link",
  ]);
  assert.deepEqual((await cardMenuEntries(page, "Audit group")).slice(2), ["View Group Details"]);
  assert.equal(await dragCard(page, "Audit host", "Own group"), false);
  await dropCard(page);

  const firstDrop = await expectAction(page, "MOVE_HOSTS_AND_GROUPS_TO_GROUP/request");
  await card(page, "Own host").click();
  await card(page, "Audit host").click({ modifiers: ["Control"] });
  assert.deepEqual((await cardMenuEntries(page, "Own host")).slice(3), ["Move to", "Copy to"]);
  for (const target of ["Audit group", "Own group"]) {
    assert.ok(await dragCard(page, "Own host", target));
    await dropCard(page);
  }
  const { hosts, targetGroup } = (await firstDrop.seen()).payload as { hosts: Host[]; targetGroup: Group };
  assert.deepEqual([hosts.map(({ label }) => label), targetGroup.label], [["Own host"], "Own group"]);
  // The background process has never stored that group.
  await page.getByRole("alert").getByText("Nothing was moved to Own group").waitFor();

  await card(page, "Audit group").dblclick();
  await page.getByText("Add hosts to this group").waitFor();
  assert.ok(await page.getByRole("button", { name: "New host" }).isDisabled());
});
