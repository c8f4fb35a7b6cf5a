import { test } from "node:test";
import {
  joinByLink,
  shareTerminal,
  startRestartableCloud,
  startSharer,
  untilPeopleAre,
} from "#testing/sharing.ts";
import { openShells } from "#testing/tab-bar.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import type { MultiplayerShellBridge } from "./session/multiplayer-shell-bridge.ts";

test("a host from outside cannot pass for a teammate", { timeout: 200_000 }, async (t) => {
  const cloud = await startRestartableCloud(t);
  const team = await startTeam(t, cloud, "ada");
  const [bob, eve] = [await team.add("bob"), await Teammate.signUp(t, cloud, "eve")];
  const [{ page: host }, guest] = [await startSharer(t, cloud, eve), await startSharer(t, cloud, bob)];
  await openShells(host, "work");
  const link = await shareTerminal(host);
  // Her program gives her the account and the address of his teammate.
  await host.evaluate((userId) => {
    const [mediator] = singletonsForUi.mediatorPool.values();
    const { participants } = (mediator!.multiplayerShellBridge as MultiplayerShellBridge).multiplayerApi;
    const [eve] = participants.values();
    participants.set(eve!.participantId, { ...eve!, userId, username: "ada@example.com" });
  }, team.owner.userId);
  await joinByLink(guest, link);
  await untilPeopleAre([guest.page], "Outside your team: ada@example.com*", "Guest 1");
});
