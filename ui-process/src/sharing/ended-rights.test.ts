/*
 * Checks that people lose a shared terminal as soon as they lose the right to it, with Bob's real
 * window as the sharer and hand-written peers as the guests. The subtests build on each other and
 * must run in this order: they share the session, the current `link` and Dave's connection, which
 * lasts until Multiplayer is turned off. After that the feature is turned on again, and the last
 * subtest shares the terminal anew.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { leaveTeam, modifyTeam } from "#shared/actions/team.ts";
import { SHARING_DISABLED_BY_TEAM } from "#shared/sharing/multiplayer-error.ts";
import { connectByHand } from "#testing/hand-written-peer.ts";
import {
  peopleIn,
  pressInSharingMenu,
  shareTerminal,
  startRestartableCloud,
  startSharer,
  untilPeopleAre,
} from "#testing/sharing.ts";
import { openShells, runOnce, untilEqual } from "#testing/tab-bar.ts";
import { startTeam, Teammate } from "#testing/team.ts";

const BOB = "bob@example.com";

/**
 * Takes the first connection, which is enough because the host shares a single terminal here.
 */
const linkIn = (page: Page) =>
  page.evaluate(() => Object.values(storeForUi.store.getState().multiplayer.connections)[0]!.inviteLink);

test("whoever loses a right leaves a shared terminal at once", async (t) => {
  const cloud = await startRestartableCloud(t);
  const team = await startTeam(t, cloud, "ada");
  const [bob, carol, dave] = [await team.add("bob"), await team.add("carol"), await team.add("dave")];
  const eve = await Teammate.signUp(t, cloud, "eve");
  const { page: host } = await startSharer(t, cloud, bob);
  await host.waitForFunction(() => storeForUi.store.getState().user.team_members.length === 3);
  await openShells(host, "work");
  let link = await shareTerminal(host);
  // Reads `link` at the time of the call, so later joins use whichever link was stored last. It
  // gives undefined when the join is refused.
  const join = (user?: Teammate, username = "") =>
    connectByHand(t, host, link, { session: user?.facade.api.api_token, username });
  const request = { type: "request", requestType: "edit-access", requestId: crypto.randomUUID() };

  const carolsEnd = (await join(carol))!;
  const davesEnd = (await join(dave))!;

  await t.test("a stranger with an account cannot take a teammate's name", async () => {
    // Eve's session is valid, but the name she sends is Dave's. The host lists her as "Guest 1"
    // beside the real Dave.
    const stranger = (await join(eve, "dave@example.com"))!;
    await untilPeopleAre([host], `${BOB}*`, "carol@example.com", "dave@example.com", "Guest 1");
    // What a device watches ends when it is signed out, from wherever that is done.
    await eve.facade.api.logout(eve.facade.api.api_token);
    await stranger.untilDisconnected();
  });

  await t.test("a removed member loses control, and the old link ends", async () => {
    // The same person may watch a second time without their account.
    const nameless = (await join())!;
    // Carol asks for control and Bob accepts, which moves the star from his name to hers. The star
    // has to return to Bob once she is removed.
    await carolsEnd.send(request);
    await pressInSharingMenu(host, "Accept");
    await untilPeopleAre([host], BOB, "carol@example.com*", "dave@example.com", "Guest 2");
    // The host's device is offline at that moment, and catches up.
    await cloud.stop();
    await cloud.start();
    await carol.facade.api.getSignalingConfiguration(t.signal);
    await carol.ask(leaveTeam, undefined);
    await Promise.all([carolsEnd.untilDisconnected(), nameless.untilDisconnected()]);
    await untilPeopleAre([host], `${BOB}*`, "dave@example.com");
    await host.getByText("Disconnected: carol@example.com and Guest 2.").waitFor();
    assert.equal(await runOnce(host, "echo mine"), "mine");

    // `link` still holds the old value here, so this shows that Carol cannot return with it. It is
    // replaced only after the comparison below.
    assert.equal(await join(carol), undefined);
    assert.notEqual(await linkIn(host), link);
    link = await linkIn(host);
    // Dave stays connected while the link changes, and is told about the new one.
    assert.ok((await davesEnd.receivedTypes()).includes("link-renewed"));
    // The new link lets a nameless guest in, who leaves again so as not to appear in later lists.
    await (await join())!.close();
  });

  await t.test("no session outlives Multiplayer in the team", async () => {
    await team.owner.ask(modifyTeam, { realtime_collaboration: false });
    await davesEnd.untilDisconnected();
    await host.getByText(SHARING_DISABLED_BY_TEAM).waitFor();
    await untilEqual(() => peopleIn(host), []);
    // The last subtest needs Multiplayer again, so the host must have seen the change before it
    // shares.
    await team.owner.ask(modifyTeam, { realtime_collaboration: true });
    await host.waitForFunction(() => storeForUi.store.getState().multiplayer.isMultiplayerEnabled);
  });

  await t.test("when the sharer leaves the team, all teammates are disconnected", async () => {
    link = await shareTerminal(host);
    const again = (await join(dave))!;
    await untilPeopleAre([host], `${BOB}*`, "dave@example.com");
    await bob.ask(leaveTeam, undefined);
    await again.untilDisconnected();
    // Bob keeps his own terminal session after leaving the team, and only the teammates are gone
    // from it.
    await untilPeopleAre([host], `${BOB}*`);
    assert.equal(await join(dave), undefined);
  });
});
