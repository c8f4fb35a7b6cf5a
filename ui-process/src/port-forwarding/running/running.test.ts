import assert from "node:assert/strict";
import { execFileSync, spawnSync } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { test } from "node:test";
import { logout } from "#shared/actions/account.ts";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { selectVaults } from "#shared/state/vaults.ts";
import { teamActions } from "#shared/vaults/test-team.ts";
import { answer, connectionFlow, saveRecord } from "#testing/connection-flow.ts";
import { dispatchAll, panel, storedHosts } from "#testing/forms.ts";
import { freePort, isPortOpen } from "#testing/free-port.ts";
import { chooseInCardMenu, showHosts } from "#testing/hosts-screen.ts";
import { card } from "#testing/lists.ts";
import {
  openForwardingScreen,
  runningMark,
  saveRule,
  startDownloadServer,
  startOnForwardingScreen,
  startRule,
} from "#testing/port-forwarding.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { startSshDevice } from "#testing/ssh-device.ts";
import { dropSessions, type Sshd, startSshd } from "#testing/sshd.ts";
import { openShells, untilEqual } from "#testing/tab-bar.ts";

const untilClosed = (port: number) => untilEqual(() => isPortOpen(port), false);
const untilNoLogin = ({ pid }: Sshd) => untilEqual(() => spawnSync("pgrep", ["-P", String(pid)]).status, 1);

test("a rule shows the link by which its user has to confirm the login", async (t) => {
  const { page } = await startOnForwardingScreen(t);
  const device = await startSshDevice(t, {
    onLogin(attempt) {
      if (attempt.method !== "keyboard-interactive") attempt.reject(["keyboard-interactive"]);
      else attempt.prompt([], "", "Open https://login.example", () => {});
    },
  });
  await trustServer(page, device);
  const host = await saveHostAt(page, "gate", device.port, { username: "ada" });
  await saveRule(page, "gate", host, { remote_port: 80 });
  await card(page, "gate").dblclick();
  // The server has to be silent for half a minute.
  await connectionFlow(page).getByText("Open https://login.example").waitFor({ timeout: 120_000 });
});

test("starting and stopping tunnels", async (t) => {
  const { program, page } = await startOnForwardingScreen(t);
  const web = await startDownloadServer(t, 1);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const host = await saveHost("gate");
  const toWeb = { remote_port: web.port };
  const main = await saveRule(page, "main", host, toWeb);
  const stop = async (label: string) => {
    await card(page, label).dblclick();
    await runningMark(page, label).waitFor({ state: "detached" });
  };
  const cancel = async () => {
    await page.getByRole("button", { name: "close-form" }).click();
    await page.getByText("Starting forwarding: ").waitFor({ state: "detached" });
  };

  await t.test("a failed start shows its reason and leaves no port open", async () => {
    const strict = await startServerWithKey(t, page, ["AllowTcpForwarding no"]);
    await trustServer(page, strict.sshd);
    const refusing = await startSshd(t, [
      "PubkeyAuthentication no",
      "KbdInteractiveAuthentication no",
      "MaxAuthTries 1",
    ]);
    await trustServer(page, refusing);
    const stranger = await saveHostAt(page, "stranger", refusing.port, {
      username: "nobody",
      password: "wrong",
    });
    const cases = [
      ["taken", host, { local_port: web.port }, /is already in use/],
      ["elsewhere", host, { bound_address: "203.0.113.7" }, /does not have the address 203\.0\.113\.7/],
      ["refused", await strict.saveHost("strict"), { pf_type: "Remote Rule" }, /can not listen on/],
      ["password", stranger, {}, /Too many authentication failures|No more authentication methods/],
    ] as const;
    for (const [label, through, fields, reason] of cases) {
      const { port } = await saveRule(page, label, through, { ...toWeb, ...fields });
      await card(page, label).dblclick();
      await page.getByText(`Starting forwarding: ${label}`).waitFor();
      await connectionFlow(page).getByText(reason).first().waitFor();
      await cancel();
      assert.equal(await runningMark(page, label).count(), 0);
      assert.equal(await isPortOpen(port), port === web.port);
    }
    await card(page, "taken").dblclick();
    await connectionFlow(page).getByText("is already in use").first().waitFor();
    await page.getByRole("button", { name: "Edit rule" }).click();
    await panel(page).locator("input[value=taken]").waitFor();
    await page.getByRole("button", { name: "close-form" }).click();
    await panel(page).waitFor({ state: "detached" });

    await startRule(page, "main");
    assert.ok(await web.throughPort(main.port));
  });

  await t.test("a rule whose server forbids its connections runs, and says once why they fail", async () => {
    const strict = await startServerWithKey(t, page, ["AllowTcpForwarding no"]);
    await trustServer(page, strict.sshd);
    const through = await strict.saveHost("forbidding");
    const notices = page.getByRole("alert").filter({ hasText: "Forwarding refused: " });
    const cases = [
      ["to one target", "Local Rule", web.throughPort],
      ["to any target", "Dynamic Rule", web.throughProxy],
    ] as const;
    for (const [label, pf_type, download] of cases) {
      const { port } = await saveRule(page, label, through, { ...toWeb, pf_type });
      await startRule(page, label);
      await assert.rejects(download(port));
      const reason = `The server does not forward connections to 127.0.0.1:${web.port}`;
      await notices.filter({ hasText: label }).getByText(reason).waitFor();
      await assert.rejects(download(port));
      assert.equal(await notices.count(), 1);
      await notices.getByRole("button").click();
      await notices.waitFor({ state: "detached" });
      await stop(label);
    }
  });

  await t.test("a rule that is edited while it runs still shows the port that is open", async () => {
    const edited = await freePort();
    const { port, ...rule } = main;
    await saveRecord(page, "SAVE_PORT_FORWARDING_RULE", { ...rule, local_port: edited });
    await page.waitForFunction(
      (edited) =>
        storeForUi.store
          .getState()
          .entities.portForwardingRules.some(({ local_port }) => local_port === edited),
      edited,
    );
    await card(page, "main").getByText(String(port)).waitFor();
    assert.ok(await web.throughPort(port));
    await saveRecord(page, "SAVE_PORT_FORWARDING_RULE", rule);
  });

  await t.test("stopping closes the port, its open connections and the login", async () => {
    const client = connect(main.port, "127.0.0.1")
      .on("error", () => {})
      .resume();
    await once(client, "connect");
    const closed = new Promise((resolve) => client.once("close", resolve));
    await stop("main");
    await Promise.all([closed, untilClosed(main.port), untilNoLogin(sshd)]);
  });

  await t.test("a start that is cancelled after its port has opened leaves nothing behind", async () => {
    // The second in which a start can be cancelled lasts until the test has done so.
    const held = await page.evaluateHandle(() => {
      const { setTimeout } = window;
      window.setTimeout = ((work: () => void, delay = 0) =>
        delay === 1000 ? 0 : setTimeout(work, delay)) as never;
      return { release: () => void Object.assign(window, { setTimeout }) };
    });
    await card(page, "main").dblclick();
    await untilEqual(() => isPortOpen(main.port), true);
    assert.equal(await runningMark(page, "main").count(), 0);
    await card(page, "main").dblclick();
    await held.evaluate(({ release }) => release());
    await Promise.all([untilClosed(main.port), untilNoLogin(sshd)]);
  });

  await t.test("a tunnel that ends by itself shows as stopped, says why once, and starts again", async () => {
    const killServiceHosts = () => {
      const found = execFileSync("pgrep", ["-P", String(program.process.pid), "-f", "service-process"]);
      for (const pid of String(found).trim().split("\n")) process.kill(Number(pid), "SIGKILL");
    };
    const notices = page.getByRole("alert").filter({ hasText: "Forwarding stopped: main" });
    for (const breakIt of [() => dropSessions(sshd), killServiceHosts]) {
      await startRule(page, "main");
      await breakIt();
      await runningMark(page, "main").waitFor({ state: "detached" });
      await notices.waitFor();
      await untilClosed(main.port);
      await notices.getByRole("button").click();
      await notices.waitFor({ state: "detached" });
    }
    await startRule(page, "main");
    assert.ok(await web.throughPort(main.port));
    await stop("main");
  });

  await t.test("a rule whose host is not stored leaves the queue with a notice", async () => {
    const hosts = await storedHosts(page);
    await dispatchAll(page, [markLocal(updateEntities({ hosts: [] }))]);
    await card(page, "main").dblclick();
    await page.getByRole("alert").getByText("Forwarding not started: main").waitFor();
    await page.waitForFunction(() => storeForUi.store.getState().portForwardings.length === 0);
    await dispatchAll(page, [markLocal(updateEntities({ hosts: hosts.map((each) => new Host(each)) }))]);
  });

  await t.test("the question about removing a host names its rules and the hosts behind it", async () => {
    await saveHost("behind gate", { host_chain: { hosts_chain: [host] } });
    await showHosts(page);
    await chooseInCardMenu(page, "gate", "Remove");
    for (const label of ["main", "behind gate"])
      await page.getByRole("dialog").getByText(label, { exact: true }).waitFor();
    await page.keyboard.press("Escape");
    await openForwardingScreen(page);
  });

  await t.test(
    "rules stop with their host's group, when another window stops or removes them, and with their window",
    async () => {
      const group = await saveRecord<GroupFields>(page, "SAVE_GROUP", new Group({ label: "lab" }));
      const grouped = await saveHost("grouped");
      await saveRecord(page, "SAVE_HOST", { host: { ...grouped, group } });
      const [inGroup, other] = [
        await saveRule(page, "in group", grouped, toWeb),
        await saveRule(page, "other", host, toWeb),
      ];
      await startRule(page, "in group");
      await startRule(page, "other");
      await saveRecord(page, "DELETE_HOSTS_AND_GROUPS", { hosts: [], groups: [group] });
      await untilClosed(inGroup.port);
      assert.ok(await web.throughPort(other.port));

      await program.startAgain(["--new-window"]);
      const second = await program.window(4);
      await openForwardingScreen(second);
      await runningMark(second, "other").waitFor();
      await card(second, "other").dblclick();
      await runningMark(page, "other").waitFor({ state: "detached" });
      await untilClosed(other.port);

      await startRule(page, "other");
      await runningMark(second, "other").waitFor();
      await card(second, "other").click();
      await second.keyboard.press("Delete");
      await second.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
      await untilClosed(other.port);

      await startRule(second, "main");
      await runningMark(page, "main").waitFor();
      await second.close();
      await untilClosed(main.port);
      await runningMark(page, "main").waitFor({ state: "detached" });

      await startRule(page, "main");
      await page.reload();
      await page.getByText("Forwarding stopped: main").waitFor();
      await openForwardingScreen(page);
      await untilClosed(main.port);
      await runningMark(page, "main").waitFor({ state: "detached" });
    },
  );

  await t.test("rules start in turn, go on out of sight, and end on logout", async () => {
    const [asking, cancelled] = [await startServerWithKey(t, page), await startServerWithKey(t, page)];
    const first = await saveRule(page, "queue 1", await asking.saveHost("asking"), toWeb);
    const second = await saveRule(page, "queue 2", await cancelled.saveHost("cancelled"), toWeb);
    const third = await saveRule(page, "queue 3", host, toWeb);
    const running = await saveRule(page, "queue 4", host, toWeb);
    await startRule(page, "queue 4");
    await runningMark(page, "queue 4").waitFor();
    await card(page, "queue 1").click();
    await card(page, "queue 3").click({ modifiers: ["Shift"] });
    await card(page, "queue 4").click({ modifiers: ["Control"] });
    await page.keyboard.press("Enter");
    await page.getByText("Starting forwarding: queue 1").waitFor();
    await connectionFlow(page).and(page.locator(":focus-within")).waitFor();
    await answer(page, /can not be established/);
    await page.getByText("Starting forwarding: queue 2").waitFor();
    await connectionFlow(page)
      .getByText(/can not be established/)
      .waitFor();
    await page.getByRole("button", { name: "close-form" }).click();

    // A vault that is new to the window gets selected, so the choice has to wait for it.
    await dispatchAll(page, teamActions({ Team: "Editor" }));
    await page.waitForFunction(() => storeForUi.store.getState().vault.items.length === 1);
    await dispatchAll(page, [markLocal(selectVaults([]))]);
    await page.getByText("No vaults selected").filter({ visible: true }).first().waitFor();
    await openShells(page, "shell");
    await page.waitForFunction(() => {
      const statuses = storeForUi.store.getState().portForwardings.map(({ status }) => status);
      return statuses.join() === "connected,connected,connected";
    });
    for (const { port } of [first, third, running]) assert.ok(await web.throughPort(port));
    assert.equal(await isPortOpen(second.port), false);

    await dispatchAll(page, [markLocal(logout.request({} as never))]);
    await Promise.all([untilClosed(first.port), untilClosed(third.port)]);
  });
});
