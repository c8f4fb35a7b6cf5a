/*
 * Follows live terminals through real windows: Ada owns the team and the hosts, Bob joins from the
 * card of the host "shared", and Eve sends messages by hand from outside the vault. The setup
 * opens one terminal on a personal host and one on a host in the vault "Servers". The subtests
 * then run in order on the same windows, and each relies on what the one before left behind, such
 * as Bob's membership, the open tabs and Eve's announcement.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { call } from "typed-redux-saga";
import { modifyTeam } from "#shared/actions/team.ts";
import type { HostFields } from "#shared/records/host.ts";
import { SHARING_DISABLED_BY_TEAM } from "#shared/sharing/multiplayer-error.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { showHosts } from "#testing/hosts-screen.ts";
import { card } from "#testing/lists.ts";
import { trustServer } from "#testing/saved-host.ts";
import { pressInSharingMenu, startSharer, untilJoined, untilPeopleAre } from "#testing/sharing.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { closeTabByButton, runOnce, tabOf, untilEqual, untilTabsAre } from "#testing/tab-bar.ts";
import { startTeam } from "#testing/team.ts";
import { untilConnected, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";
import type { TeamChannel } from "../../../../background-process/src/realtime/team-channel.ts";

/**
 * The mark under test is this button on the card of the host "shared". Its presence means that a
 * live terminal is known there.
 */
const liveButton = (page: Page) => card(page, "shared").getByRole("button", { name: "Live" });
const sessionCount = (page: Page) =>
  page.evaluate(() => Object.keys(storeForUi.store.getState().multiplayer.connections).length);

test("teammates see and join each other's live terminals", { timeout: 600_000 }, async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service, "ada");
  const bob = await team.add("bob");
  // Eve is in the team but not in the vault, and her device says whatever she likes.
  const joined = Promise.withResolvers<TeamChannel>();
  // Collects what reaches Eve's channel from others. Her own messages are skipped, since the left
  // side of the `||` is true for them. The list must still be empty after Ada and Bob have shared
  // a terminal.
  const heard: string[] = [];
  const eve = await team.add("eve", "Editor", {
    isLive: true,
    // Hands the channel out of the saga, so that the test can publish on it directly as Eve.
    *companion(channel) {
      channel.on(
        "message",
        ({ message, info }) => info.userId === eve.userId || heard.push(JSON.stringify(message)),
      );
      yield* call(joined.resolve, channel);
    },
  });
  // Ada and Bob get the vault, and Eve does not. The later checks on what she can send and hear
  // depend on this.
  await team.owner.createVault("Servers", [team.owner, "Editor"], [bob, "Member"]);
  const eveChannel = await joined.promise;

  const ada = await startSharer(t, service, team.owner);
  const host = ada.page;
  const key = makeSshKey(t, "ed25519");
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${key.file}.pub`]);
  await trustServer(host, sshd);
  // Saves a key and a host, opens the host and waits for the connection. The `vault` fields are
  // spread into the key, the identity and the host alike, so the three belong together; without
  // them the records are personal.
  async function connectTo(label: string, vault: object = {}) {
    const ssh_key = await ada.ask("SET_SSHKEY", { entity: { ...vault, label, private_key: key.privateKey } });
    const ssh_config = {
      port: sshd.port,
      identity: { ...vault, is_visible: false, username: ownUserName, ssh_key },
    };
    await ada.ask("SAVE_HOST", { host: { ...vault, label, address: "127.0.0.1", ssh_config } });
    await ada.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
    // The record gets its `id` through the sync, and the messages below need it as `hostId`, so a
    // host without one is not accepted yet.
    const synced = await host.waitForFunction(
      (label) => storeForUi.store.getState().entities.hosts.find((each) => each.label === label && each.id),
      label,
    );
    const record = (await synced.jsonValue()) as HostFields;
    await openHosts(host, record);
    await tabOf(host, label).waitFor();
    await untilConnected(host);
    // The terminal just opened is the last entry, so this must run before another one is opened.
    const connectionId = await host.evaluate(
      () => Object.values(storeForUi.store.getState().terminals.all).at(-1)!.connectionId,
    );
    return { record, connectionId, hostId: record.id! };
  }
  const personal = await connectTo("personal");
  const shared = await connectTo("shared", team.owner.inVault("Servers"));
  // Bob's window starts only after both terminals are connected, so he has to learn of the live
  // one afterwards.
  const { page: guest } = await startSharer(t, service, bob);

  await t.test(
    "one who comes online later sees the mark, and no request from outside starts anything",
    async () => {
      await guest.evaluate(() => storeForUi.store.dispatch({ type: "vault/SELECT_VAULTS", payload: "all" }));
      await liveButton(guest).waitFor();
      // The forged requests name Ada's actual client, so they cannot be ignored merely for a wrong
      // target.
      const targetCentrifugeClientId = await host.evaluate(
        () => storeForUi.store.getState().multiplayer.centrifugeClientId,
      );
      const requestFor = ({ connectionId, hostId }: typeof shared) => ({
        type: "start-sharing-request",
        payload: { id: crypto.randomUUID(), connectionId, hostId, targetCentrifugeClientId },
      });
      const teamVaultId = eve.vault("Team").id!;
      // Two destinations and two terminals make four requests, which Eve is able to publish but
      // which must have no effect.
      for (const vaultId of [undefined, teamVaultId]) {
        for (const terminal of [personal, shared]) await eveChannel.publish(requestFor(terminal), vaultId);
      }
      // Publishing to the vault itself is refused, since Eve is not in it.
      await assert.rejects(eveChannel.publish(requestFor(shared), team.owner.vault("Servers").id!));
      const { connectionId, hostId } = shared;
      // Eve also claims that Ada's terminal has ended. The mark must survive this, and the check
      // below still expects its `connectionId`.
      await eveChannel.publish({ type: "live-session-ended", payload: { connectionId, hostId } });
      // Her own announcement comes last: once it shows, the rest has had its chance.
      const own = { connectionId: crypto.randomUUID(), hostId, participantAmount: 1 };
      await eveChannel.publish({ type: "live-sessions", payload: { hosts: [own] } });
      // Both windows now know Ada's terminal and the one that Eve announced, in this order. The
      // personal terminal is missing from both lists.
      for (const page of [host, guest]) {
        await untilEqual(
          () => page.evaluate(() => Object.keys(storeForUi.store.getState().multiplayer.connectionsPreview)),
          [connectionId, own.connectionId],
        );
      }
      // None of the requests has started a session on Ada's side: nothing is in progress, and
      // there are no connections.
      const isStarting = await host.evaluate(() =>
        Object.keys(storeForUi.store.getState().multiplayer.connectionsInProcessing),
      );
      assert.deepEqual([isStarting, await sessionCount(host)], [[], 0]);
    },
  );

  await t.test("a teammate joins from the card, and the count rises", async () => {
    await liveButton(guest).click();
    const terminals = guest.getByRole("menuitem");
    await terminals.getByText("ada@example.com").waitFor();
    // Eve's announcement is in the state but must not show in the menu, so only Ada's terminal is
    // counted.
    assert.equal(await terminals.count(), 1, "Nobody outside the vault has a terminal there");
    await guest.getByRole("menuitem", { name: /ada@example.com 1 participant Join/ }).click();
    await tabOf(guest, "shared").waitFor();
    await untilJoined(guest);
    await untilPeopleAre([host, guest], "ada@example.com*", "bob@example.com");
    await untilTerminalHasFocus(host);
    await runOnce(host, "echo together");
    await untilTerminalSays(guest, "=together=");

    await showHosts(guest);
    // Bob is connected now, so the same entry shows 2 participants instead of 1 and offers "Jump
    // to" instead of "Join".
    await liveButton(guest).click();
    await guest.getByRole("menuitem", { name: /2 participants Jump to/ }).click();
    await tabOf(guest, "shared").locator("[aria-current]").waitFor();

    // The terminal is shared already, so its owner answers with the same link.
    await closeTabByButton(tabOf(guest, "shared"));
    await showHosts(guest);
    // Ada's side has to notice that Bob has left, which takes the count from 2 back to 1. Only
    // then does the entry read as the next step expects.
    await untilEqual(
      () =>
        guest.evaluate(
          (id) => storeForUi.store.getState().multiplayer.connectionsPreview[id]?.participantAmount,
          shared.connectionId,
        ),
      1,
    );
    await liveButton(guest).click();
    await guest.getByRole("menuitem", { name: /1 participant Join/ }).click();
    await untilPeopleAre([host, guest], "ada@example.com*", "bob@example.com");
    // Checked after two joins, so that the messages of a whole sharing session had the chance to
    // arrive.
    assert.deepEqual(heard, [], "Nothing of the vault's terminals reaches a teammate outside it");
  });

  await t.test("a teammate who loses the vault is disconnected, and may come back with it", async () => {
    // A null role takes Bob out of the vault, which closes his tab and leaves Ada alone in her
    // session.
    await team.owner.setRole("Servers", bob, null);
    await untilTabsAre(guest, []);
    await untilPeopleAre([host], "ada@example.com*");
    await host.getByText("Disconnected: bob@example.com.").waitFor();
    // With the role back, the card shows the mark again, and Bob can join without Ada doing
    // anything.
    await team.owner.setRole("Servers", bob, "Member");
    await showHosts(guest);
    await liveButton(guest).click();
    await guest.getByRole("menuitem", { name: /1 participant Join/ }).click();
    await untilPeopleAre([host, guest], "ada@example.com*", "bob@example.com");
  });

  await t.test(
    "the mark goes when the owner stops sharing, closes the terminal or goes offline",
    async () => {
      // Ada's terminal stays open after this, so the mark goes because of the stop alone. Her tab
      // is closed afterwards to start the next case afresh.
      await pressInSharingMenu(host, "Stop multiplayer");
      await untilTabsAre(guest, []);
      await showHosts(guest);
      await liveButton(guest).waitFor({ state: "detached" });
      await closeTabByButton(tabOf(host, "shared"));
      await untilTabsAre(host, ["personal"]);

      // A newly opened terminal brings the mark back, which gives the following close something to
      // remove. The same is done once more before Ada's program quits.
      await openHosts(host, shared.record);
      await liveButton(guest).waitFor();
      await closeTabByButton(tabOf(host, "shared"));
      await liveButton(guest).waitFor({ state: "detached" });

      await openHosts(host, shared.record);
      await liveButton(guest).waitFor();
      await ada.program.quit();
      await liveButton(guest).waitFor({ state: "detached" });
    },
  );

  await t.test("a mark counts for as long as its owner may view the vault", async () => {
    // Ada's program has quit, so the mark can only come from the terminal that Eve announced in
    // the first subtest. It appears once she is in the vault and goes when she is taken out.
    await team.owner.setRole("Servers", eve, "Member");
    await liveButton(guest).waitFor();
    await team.owner.setRole("Servers", eve, null);
    await liveButton(guest).waitFor({ state: "detached" });
  });

  await t.test("a member is told when the team has turned Multiplayer off", async () => {
    await team.owner.ask(modifyTeam, { realtime_collaboration: false });
    // Both the sharing state and the team record must have changed in Bob's window before he tries
    // to share.
    await guest.waitForFunction(() => {
      const { multiplayer, user } = storeForUi.store.getState();
      return !multiplayer.isMultiplayerEnabled && !user.team?.realtime_collaboration;
    });
    await guest.keyboard.press("Control+L");
    await pressInSharingMenu(guest, "Copy link");
    await guest.getByText(SHARING_DISABLED_BY_TEAM).waitFor();
  });
});
