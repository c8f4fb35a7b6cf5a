import { test } from "node:test";
import { connectByHand } from "#testing/hand-written-peer.ts";
import {
  joinByLink,
  openSharingMenu,
  overlayOf,
  shareTerminal,
  startRestartableCloud,
  startSharer,
  untilPeopleAre,
} from "#testing/sharing.ts";
import { openShells } from "#testing/tab-bar.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import type { MultiplayerShellBridge } from "./session/multiplayer-shell-bridge.ts";

test("a host from outside cannot pass for a teammate", async (t) => {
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

test("a request for control names the address of a teammate, who may have taken a colleague's name", async (t) => {
  const cloud = await startRestartableCloud(t);
  const { owner, add } = await startTeam(t, cloud, "ada");
  const [bob, mallory] = [await add("bob"), await add("mallory", "Member")];
  for (const { facade } of [bob, mallory]) {
    await facade.api.setFullName({ firstName: "Bob", lastName: "Berg" });
  }
  const { page } = await startSharer(t, cloud, owner);
  await openShells(page, "work");
  const session = mallory.facade.api.api_token;
  const guest = await connectByHand(t, page, await shareTerminal(page), { session });
  await guest!.send({ type: "request", requestType: "edit-access", requestId: crypto.randomUUID() });
  await overlayOf(page).getByRole("button", { name: "Bob Berg mallory@example.com" }).waitFor();
  const row = (await openSharingMenu(page)).getByRole("listitem", { name: "Bob Berg (mallory@example.com)" });
  await row.getByText("mallory@example.com").waitFor();
});
