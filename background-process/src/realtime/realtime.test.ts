import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { test } from "node:test";
import { call, takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import { leaveTeam, modifyTeam } from "#shared/actions/team.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { sync } from "#shared/state/sync.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { ServiceProcess } from "../account/test-service-process.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { makeHost } from "../storage/test-actions.ts";
import { RealtimeClient } from "./realtime-client.ts";
import { RefreshThrottle } from "./refresh-throttle.ts";
import type { TeamChannel, TeamMessage } from "./team-channel.ts";

const live = { isLive: true };

const shows =
  (...labels: string[]) =>
  ({ entities }: RootState) =>
    String(entities.hosts.map(({ label }) => label).sort()) === String(labels);
const hasOnline =
  (...names: string[]) =>
  ({ presence }: RootState) =>
    String(presence.filter(({ isActive }) => isActive).map(({ username }) => username.split("@")[0])) ===
    String(names);

/** As a window's edit does it: the sync is asked for, and takes the place of a running one. */
async function rename({ store, device }: Teammate, label: string): Promise<void> {
  await store.setHost(store.getHosts()[0]!.clone({ label }));
  device.state.dispatch(sync.request("does-not-block-ui"));
}

test("an edit reaches the other devices unasked, also after the service was killed", async (t) => {
  const service = await ServiceProcess.start(t);
  const team = await startTeam(t, service, "owner", live);
  const { owner } = team;
  const [second, bob] = [await Teammate.signIn(t, service, owner.email, live), await team.add("bob")];
  await owner.store.setHost(makeHost("shared").clone(owner.inVault("Team")));
  await owner.store.setHost(makeHost("own"));
  await owner.sync();
  await Promise.all([second.until(shows("own", "shared")), bob.until(shows("shared"))]);
  await bob.until(hasOnline("bob", "owner"));

  await service.kill();
  await bob.until(hasOnline());
  await service.restart();
  // Nobody is connected yet to be told of this one.
  await rename(bob, "while away");
  await second.until(shows("own", "while away"));
  await bob.until(hasOnline("bob", "owner"));

  const failures: unknown[] = [];
  second.device.runner.run(function* () {
    yield* takeEvery(sync.failure, ({ payload }) => void failures.push(payload));
  });
  for (let count = 1; count <= 200; count++) {
    await rename(bob, `edit ${count}`);
    // Every tenth is waited for, so that notices keep coming while the others sync.
    if (count % 10 === 0) await bob.sync();
  }
  await second.until(shows("edit 200", "own"));
  assert.deepEqual(failures, []);
});

test("notices that come during a sync make one more, and cancel none", async (t) => {
  const { owner } = await startTeam(t, await startTestCloud(t));
  let count = 0;
  owner.device.runner.run(function* () {
    yield* takeEvery(sync.success, () => void count++);
  });
  const running = owner.ask(sync, "does-not-block-ui");
  await Promise.all([running, ...Array.from({ length: 50 }, () => owner.sync())]);
  assert.equal(count, 2);
});

/** Takes the place of a feature that speaks on the team's channel. */
class Listener extends EventEmitter {
  channel: TeamChannel | undefined;
  readonly heard: TeamMessage[] = [];

  readonly options = {
    isLive: true,
    companion: function* (this: Listener, channel: TeamChannel) {
      channel.on("message", (message) => this.#note(() => this.heard.push(message)));
      this.#note(() => Object.assign(this, { channel }));
      try {
        yield* call(() => new Promise(() => {}));
      } finally {
        this.#note(() => Object.assign(this, { channel: undefined }));
      }
    }.bind(this),
  };

  get messages(): unknown[] {
    return this.heard.map(({ message }) => message);
  }

  async until(isReached: (listener: this) => unknown): Promise<void> {
    while (!isReached(this)) await once(this, "change");
  }

  #note(change: () => unknown): void {
    change();
    this.emit("change");
  }
}

test("the team's channels follow who is in the team and in a vault", async (t) => {
  const service = await startTestCloud(t);
  const listeners = [new Listener(), new Listener(), new Listener()] as const;
  const [atOwner, atBob, atCy] = listeners;
  const team = await startTeam(t, service, "owner", atOwner.options);
  const { owner } = team;
  const bob = await team.add("bob", "Editor", atBob.options);
  const cy = await team.addWaiting("cy", atCy.options);
  await owner.until(({ presence }) => presence.length === 3);
  await owner.until(hasOnline("owner", "bob"));
  await team.grant(cy);
  await owner.until(hasOnline("owner", "bob", "cy"));
  const allAre = (isOn: boolean) =>
    Promise.all(listeners.map((listener) => listener.until(({ channel }) => Boolean(channel) === isOn)));
  await allAre(true);

  await bob.createVault("Lab", [bob, "Editor"], [cy, "Member"]);
  const labId = bob.vault("Lab").id!;
  await atBob.channel!.publish("for the lab", labId);
  await assert.rejects(atOwner.channel!.publish("from outside", labId), { status: 403 });
  await assert.rejects(atBob.channel!.publish("x".repeat(300_000)), { status: 413 });
  await atBob.channel!.publish("for all");
  await Promise.all(
    listeners.map((listener) => listener.until(({ messages }) => messages.includes("for all"))),
  );
  assert.deepEqual(
    listeners.map(({ messages }) => messages),
    [["for all"], ["for the lab", "for all"], ["for the lab", "for all"]],
  );
  assert.deepEqual(atCy.heard[0], { message: "for the lab", info: atBob.channel!.ownInfo, vaultId: labId });
  assert.equal(atBob.channel!.ownInfo.userId, bob.userId);

  await owner.ask(modifyTeam, { realtime_collaboration: false });
  await allAre(false);
  assert.ok(hasOnline("owner", "bob", "cy")(owner.state));
  await owner.ask(modifyTeam, { realtime_collaboration: true });
  await allAre(true);

  const second = await Teammate.signIn(t, service, bob.email, live);
  await second.until(hasOnline("bob", "owner", "cy"));
  await bob.ask(logout, undefined);
  await cy.ask(leaveTeam, undefined);
  await atCy.until(({ channel }) => !channel);
  await owner.until(hasOnline("owner", "bob"));
  await second.ask(logout, undefined);
  await owner.until(hasOnline("owner"));
  assert.deepEqual([cy.state.presence, bob.state.presence], [[], []]);
});

test("a client whose session has ended stops for good", async (t) => {
  const { facade } = await Teammate.signUp(t, await startTestCloud(t), "ada");
  const client = new RealtimeClient(facade.api);
  const stopped = client.run();
  await once(client, "notice");
  await facade.api.logout(facade.api.api_token);
  await stopped;
  assert.equal(client.isConnected, false);
});

test("a token is refreshed once in ten seconds, unless the last try has failed", (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const throttle = new RefreshThrottle();
  const isThrottledAfter = (status: number, ms: number) => {
    throttle.record(status);
    now += ms;
    return throttle.isRefreshRequestThrottled();
  };
  assert.equal(throttle.isRefreshRequestThrottled(), false);
  assert.deepEqual(
    [isThrottledAfter(200, 9999), isThrottledAfter(200, 10_000), isThrottledAfter(500, 0)],
    [true, false, false],
  );
});
