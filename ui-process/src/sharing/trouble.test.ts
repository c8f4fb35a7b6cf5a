import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { readInviteLink } from "#shared/sharing/invite-link.ts";
import { SERVICE_UNREACHABLE } from "#shared/sharing/multiplayer-error.ts";
import { connectByHand } from "#testing/hand-written-peer.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import {
  browserProcessesOf,
  closeSharingMenu,
  followLink,
  joinByLink,
  pressInSharingMenu,
  shareTerminal,
  sharingMenuOf,
  signalAll,
  startGuest,
  startRestartableCloud,
  startSharer,
  untilPeopleAre,
  untilScreensAreEqual,
} from "#testing/sharing.ts";
import { registerAt } from "#testing/signalling-client.ts";
import { closeTabByButton, openShells, runOnce, tabsOf, untilEqual, untilTabsAre } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { terminalText, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import type { MultiplayerShellBridge } from "./session/multiplayer-shell-bridge.ts";

const ADA = "ada@example.com";

test("a shared terminal withstands floods, bad guests and a lost service", {
  timeout: 600_000,
}, async (t) => {
  const folder = temporaryFolder(t);
  const cloud = await startRestartableCloud(t);
  const [ada, bob] = await Promise.all([startSharer(t, cloud), startGuest(t, cloud)]);
  const [host, guest] = [ada.page, bob.page];
  await openShells(host, "work");
  let link = "";

  async function type(line: string): Promise<void> {
    await untilTerminalHasFocus(host);
    await host.keyboard.type(`${line}\n`);
  }
  async function leave(): Promise<void> {
    await closeTabByButton(tabsOf(guest));
    await untilTabsAre(guest, []);
    await untilPeopleAre([host], `${ADA}*`);
  }
  const ownerOf = () =>
    host.evaluate(
      () => Object.values(storeForUi.store.getState().multiplayer.connections)[0]!.currentControlOwner!,
    );

  await t.test("without the service a start and a join say why, and work as soon as it is back", async () => {
    await cloud.stop();
    await pressInSharingMenu(host, "Copy link");
    await host.getByText(SERVICE_UNREACHABLE).waitFor();
    await closeSharingMenu(host);
    await cloud.start();
    link = await shareTerminal(host);

    await cloud.stop();
    await followLink(bob, link);
    await guest.getByText(SERVICE_UNREACHABLE).waitFor();
    await cloud.start();
  });

  /** A host that is not registered has its offers refused by the service itself, before any answer of the host. */
  async function untilHostIsRegistered(): Promise<void> {
    await untilEqual(async () => {
      const probe = await registerAt(t, cloud, { role: "participant" });
      const { peerId: to, password } = readInviteLink(link);
      const sdp = await guest.evaluate(async () => {
        const connection = new RTCPeerConnection();
        connection.createDataChannel("probe");
        const offer = await connection.createOffer();
        connection.close();
        return offer.sdp;
      });
      const metadata = { participantId: crypto.randomUUID(), username: "", password };
      probe.send({ to, signal: { type: "offer", connectionId: crypto.randomUUID(), sdp, metadata } });
      return (await probe.next()).signal.type;
    }, "answer");
  }

  await t.test("who joins during a stream of numbered lines misses none and sees none twice", async () => {
    await untilHostIsRegistered();
    // The stream stops a few lines after the join, so that the seam is still in the guest's scrollback.
    const script = join(folder, "count.mjs");
    writeFileSync(
      script,
      `let [line, last] = [0, Infinity];
       process.stdin.once("data", () => (last = line + 50));
       // Every write ends in the middle of an escape sequence.
       process.stdout.write("\\x1b[3");
       setInterval(() => {
         process.stdout.write("2mline " + ++line + "\\n\\x1b[3");
         if (line === last) process.stdout.write("9mcounted\\n", () => process.exit());
       }, 10);`,
    );
    await type(`clear; stty -echo; ${process.execPath} ${script}; stty echo`);
    await untilTerminalSays(host, "line 60");
    await guest.evaluate(() => {
      const keepAll = setInterval(() => {
        for (const { terminalApi } of singletonsForUi.mediatorPool.values())
          terminalApi.setScrollback(50_000);
      }, 100);
      addEventListener("counted", () => clearInterval(keepAll));
    });
    await joinByLink(bob, link);
    await host.keyboard.press("Enter");
    const lines = (await untilTerminalSays(guest, "counted")).split("\ncounted")[0]!.split("\n");
    await guest.evaluate(() => dispatchEvent(new Event("counted")));
    const start = Number(lines[0]!.split(" ")[1]);
    assert.ok(start > 1, "The host's scrollback is not shared");
    assert.deepEqual(
      lines,
      lines.map((_, index) => `line ${start + index}`),
    );
    await untilScreensAreEqual(host, guest);
    await leave();
  });

  await t.test("who joins a full-screen program gets its colours and its scroll region", async () => {
    const script = join(folder, "paint.mjs");
    writeFileSync(
      script,
      `const { columns, rows } = process.stdout;
       let text = "\\x1b[?1049h\\x1b[H";
       for (let cell = 0; cell < columns * (rows - 1); cell++) {
         const color = [cell % 256, (cell * 7) % 256, (cell * 13) % 256].join(";");
         text += "\\x1b[38;2;" + color + ";48;2;" + color + "m#";
       }
       process.stdout.write(text + "\\x1b[m\\x1b[3;8r\\x1b[8Hpainted");
       process.stdin.once("data", () => {
         process.stdout.write("\\n\\nscrolled");
         process.stdin.once("data", () => process.stdout.write("\\x1b[r\\x1b[?1049l", () => process.exit()));
       });`,
    );
    await type(`${process.execPath} ${script}`);
    await untilTerminalSays(host, "painted");
    const size = await host.evaluate(
      () => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.serialize(0).length,
    );
    assert.ok(size > 3 * 16_000, "The screen takes several frames");
    await joinByLink(bob, link);
    await untilScreensAreEqual(host, guest);
    await host.keyboard.press("Enter");
    await untilTerminalSays(host, "scrolled");
    await untilScreensAreEqual(host, guest);
    await host.keyboard.press("Enter");
    await untilTerminalSays(host, "paint.mjs");
    await untilScreensAreEqual(host, guest);
  });

  await t.test("nothing that a hostile peer sends reaches the shell or the other guest", async (t) => {
    const owner = await ownerOf();
    assert.equal(await connectByHand(t, guest, link, { password: "0".repeat(64) }), undefined);
    assert.equal(await connectByHand(t, guest, link, { participantId: owner.participantId }), undefined);
    const witness = (await connectByHand(t, guest, link))!;
    assert.equal(await connectByHand(t, guest, link, { participantId: witness.participantId }), undefined);
    const mallory = (await connectByHand(t, guest, link, { userId: owner.userId, username: ADA }))!;
    const people = [`${ADA}*`, "Guest 2", "Guest 3"];
    await untilPeopleAre([host, guest], ...people, "Guest 4");

    const asHost = { senderId: owner.participantId, peerId: owner.peerId };
    for (const forged of [{}, asHost, { senderId: owner.participantId }]) {
      for (const type of ["terminal-input", "terminal-output", "terminal-init-data"]) {
        await mallory.send({ type, content: "echo planted\r" }, forged);
      }
      for (const action of ["grant", "take"]) {
        await mallory.send({ type: "access-control", action, controlOwner: mallory.participantId }, forged);
      }
      await mallory.send({ type: "close-connection" }, forged);
      await mallory.send({ type: "peer-disconnected" }, forged);
      await mallory.send({ type: "session-state", peers: [] }, forged);
    }
    const request = () => ({ type: "request", requestType: "edit-access", requestId: crypto.randomUUID() });
    await mallory.send(request(), { senderId: witness.participantId });
    await mallory.sendRaw(
      "",
      "%%%",
      btoa("{"),
      btoa("null"),
      btoa('{"type":"request"}'),
      "A".repeat(200_000),
    );
    // The channel keeps its order: once this request shows, all of the above has had its chance.
    const last = request();
    await mallory.send(last);
    await untilPeopleAre([host], ...people, "Guest 4?");
    assert.equal(await runOnce(host, "echo clean"), "clean");
    await untilScreensAreEqual(host, guest);
    assert.doesNotMatch(await terminalText(host), /planted/);
    await untilPeopleAre([guest], ...people, "Guest 4");
    const expected = [
      "host-settings",
      "terminal-init-data",
      "peer-connected",
      "session-state",
      "terminal-output",
      "ping",
    ];
    assert.deepEqual(
      (await witness.receivedTypes()).filter((type) => !expected.includes(type)),
      [],
    );

    // With control, bytes that are no text arrive as they are; the rest stays forbidden.
    const file = join(folder, "bytes");
    await type(`stty raw; echo ready$?; head -c 3 > ${file}; stty sane; echo taken$?`);
    await untilTerminalSays(host, "ready0");
    await pressInSharingMenu(host, "Accept");
    await untilPeopleAre([host, guest], ADA, "Guest 2", "Guest 3", "Guest 4*");
    await closeSharingMenu(host);
    await witness.send({ type: "terminal-input", content: "abc" }, { senderId: mallory.participantId });
    await witness.send(request());
    await untilPeopleAre([host], ADA, "Guest 2", "Guest 3?", "Guest 4*");
    for (const forged of [{ senderId: owner.participantId }, { peerId: owner.peerId }]) {
      await mallory.send({ type: "terminal-input", content: "xyz" }, forged);
    }
    await mallory.send({ type: "terminal-output", content: "def" });
    await mallory.send({ type: "close-connection" });
    await mallory.send({ type: "terminal-input", content: { base64: "/wCA" } });
    await untilTerminalSays(host, "taken0");
    assert.deepEqual([...readFileSync(file)], [0xff, 0x00, 0x80]);
    await mallory.send({ type: "access-control", action: "grant", controlOwner: crypto.randomUUID() });
    await untilPeopleAre([host, guest], ...people, "Guest 4");

    await witness.close();
    await untilPeopleAre([host, guest], `${ADA}*`, "Guest 2", "Guest 4");
    // A guest who only makes work is thrown out, whatever they send.
    await mallory.send(request(), {}, 100);
    await untilPeopleAre([host, guest], `${ADA}*`, "Guest 2");
    const id = crypto.randomUUID();
    const ping = btoa(JSON.stringify({ type: "ping", id, pingId: id, timestamp: new Date().toISOString() }));
    const rubbish = btoa(`[${"[],".repeat(60_000)}[]]`);
    for (const frames of [Array(400).fill(ping), Array(20).fill(rubbish)]) {
      const flooder = (await connectByHand(t, guest, link))!;
      await flooder.sendRaw(...frames);
      await flooder.untilDisconnected();
    }
    const impostor = (await connectByHand(t, guest, link))!;
    const input = { type: "terminal-input", content: "x" };
    await impostor.send(input, { senderId: owner.participantId }, 200);
    await impostor.send(input, {}, 200);
    await impostor.untilDisconnected();
  });

  const browser = browserProcessesOf(bob.program);
  t.after(() => signalAll(browser, "SIGCONT"));
  /** Each holds the guest up, and returns how to let it go on. */
  const stalls: Record<string, () => Promise<() => unknown>> = {
    async "stands still"() {
      signalAll(browser, "SIGSTOP");
      return () => signalAll(browser, "SIGCONT");
    },
    async "receives but does not draw"() {
      const release = await guest.evaluateHandle(() => {
        const { terminal } = [...singletonsForUi.mediatorPool.values()][0]!.terminalApi;
        const { write } = terminal;
        const held: Parameters<typeof write>[] = [];
        terminal.write = (...call) => void held.push(call);
        return () => {
          terminal.write = write;
          for (const call of held) terminal.write(...call);
        };
      });
      return () => release.evaluate((release) => release());
    },
  };
  for (const [index, [name, stall]] of Object.entries(stalls).entries()) {
    await t.test(`a guest that ${name} misses most of a flood, and gets the screen afterwards`, async () => {
      // Each of these takes eight bytes of a frame and is drawn in no time, so a million of them make 8 MB.
      const file = join(folder, "flood");
      writeFileSync(file, "\x01".repeat(2_300_000));
      const received = await guest.evaluateHandle(() => {
        const count = { length: 0 };
        [...singletonsForUi.mediatorPool.values()][0]!.onShellOutput.subscribe(
          ({ length }) => (count.length += length),
        );
        return count;
      });
      await untilTerminalHasFocus(host);
      await host.keyboard.type(`clear; cat ${file}; seq 30; echo flood${index}:$?`);
      await untilTerminalSays(host, `flood${index}:$?`);
      const goOn = await stall();
      await host.keyboard.press("Enter");
      await untilTerminalSays(host, `flood${index}:0`);
      await goOn();
      await untilScreensAreEqual(host, guest);
      assert.ok((await received.evaluate(({ length }) => length)) < 1_200_000, "The host stops at 8 MB");
      await runOnce(host, `echo follows${index}`);
      await untilTerminalSays(guest, `=follows${index}=`);
    });
  }

  await t.test("a guest that hears nothing more of its host joins anew", async () => {
    // As on a line that fails for a while. The one that gives up first is now the guest, now the host.
    await host.evaluate(() => {
      const [mediator] = singletonsForUi.mediatorPool.values();
      const { sender } = (mediator!.multiplayerShellBridge as MultiplayerShellBridge).multiplayerApi;
      for (const connection of sender!.multiplayerProtocol.connections.values()) connection.send = () => {};
    });
    await runOnce(host, "echo unheard");
    await untilTerminalSays(guest, "=unheard=", 120_000);
    await untilScreensAreEqual(host, guest);
  });

  await t.test(
    "what the host clears is cleared for its guests, who clear only their scrollback",
    async () => {
      const clear = (page: Page) =>
        page.evaluate(() => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.clear());
      await clear(host);
      await untilScreensAreEqual(host, guest);
      await host.keyboard.type("seq 100; echo counted$?\n");
      await untilTerminalSays(host, "counted0");
      await untilScreensAreEqual(host, guest);
      await clear(guest);
      await untilScreensAreEqual(host, guest);
      const lines = await guest.evaluate(() => {
        const { terminal } = [...singletonsForUi.mediatorPool.values()][0]!.terminalApi;
        return [terminal.buffer.active.length, terminal.rows];
      });
      assert.equal(lines[0], lines[1]);
    },
  );

  await t.test("a session outlives a restart of the service, and its link still works", async () => {
    await cloud.stop();
    assert.equal(await runOnce(host, "echo away"), "away");
    await untilTerminalSays(guest, "=away=");
    await cloud.start();
    await untilHostIsRegistered();
    await leave();
    await joinByLink(bob, link);
    await untilScreensAreEqual(host, guest);
  });

  await t.test("closing the host's window ends the session", async () => {
    await ada.program.startAgain(["--new-window"]);
    const other = await ada.program.window(4);
    await host.close({ runBeforeUnload: true });
    await untilTabsAre(guest, []);
    await untilPeopleAre([other]);

    await openShells(other, "next");
    await joinByLink(bob, await shareTerminal(other));
    await sharingMenuOf(other).waitFor({ state: "detached" });
  });

  await t.test("logging out stops all sharing", async () => {
    const other = await ada.program.window(4);
    await requestInPage(other, "LOGOUT");
    await untilTabsAre(guest, []);
  });
});
