/*
 * Exercises the life of a connection attempt without any network: the connector only records the
 * connection it is given, or fails at once. Tests call connect, startOver, reconnect and succeed
 * as the views would, play the server through the delegate of the recorded connection, and then
 * read the attempt's state and the recorded calls. The store is a plain object whose getState can
 * return something new each time, which is how a test changes saved data between two attempts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { Connection } from "#shared/connecting/connection.ts";
import { Host } from "#shared/records/host.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { ConnectionAttempt } from "./connection-attempt.ts";
import { rememberLoginPlaces } from "./login-places.ts";
import { type Credentials, withCredentials } from "./with-credentials.ts";

test("starting over connects to the edited host, and so does every later attempt", async (t) => {
  useTestEnvironment(t);
  const host = new Host({ address: "old.example", ssh_config: { identity: { username: "root" } } } as never);
  // Called without a state, the reducer returns its initial one. As dispatch below only hands the
  // action back, this state stays the same for the whole test.
  const state = rootReducer(undefined, { type: "" });
  const store = { getState: () => state, dispatch: (action: unknown) => action };
  const connection = new Connection({ protocol: "ssh", host });
  const reported: string[] = [];
  const onConnectionUpdate = ({ host }: Connection) => reported.push(host.address);
  const addresses: string[] = [];
  const connector = (given: Connection) => addresses.push(given.host.address);
  const attempt = new ConnectionAttempt({ connection, connector, store: store as never, onConnectionUpdate });
  await attempt.connect();
  await attempt.startOver({ updatedHost: host.clone({ address: "new.example" }) });
  // No host is given here, so the third address proves that the edit was kept from the call
  // before.
  await attempt.startOver();
  assert.deepEqual(addresses, ["old.example", "new.example", "new.example"]);
  // Only the change of host is reported: neither the first connect nor the plain restart adds an
  // entry.
  assert.deepEqual(reported, ["new.example"], "the terminal is told of its new host");
});

test("starting over is reported, but a reconnect only by whoever asks for it", async (t) => {
  useTestEnvironment(t);
  const state = rootReducer(undefined, { type: "" });
  const store = { getState: () => state, dispatch: (action: unknown) => action };
  const events: string[] = [];
  // Both events go into one list, so that their order can be checked as well as their number.
  const analyticsHelper = {
    setConnectionInstance() {},
    connectionFailed: () => events.push("failed"),
    connectionInitiated: () => events.push("initiated"),
  };
  const connection = new Connection({ protocol: "local", analyticsHelper: analyticsHelper as never });
  const attempt = new ConnectionAttempt({ connection, connector() {}, store: store as never });
  await attempt.reconnect();
  // Still being empty here also ensures that the two events below come from starting over alone.
  assert.deepEqual(events, []);
  await attempt.startOver();
  // The old attempt is closed as failed before the new one is announced.
  assert.deepEqual(events, ["failed", "initiated"]);
});

test("a failure that nobody has waited for comes as a surprise, so that no typed Enter starts over", async (t) => {
  useTestEnvironment(t);
  const state = rootReducer(undefined, { type: "" });
  const attempt = new ConnectionAttempt({
    connection: new Connection({ protocol: "local" }),
    // The connector fails every time, so the two attempts below differ only in who has asked for
    // them.
    connector: () => Promise.reject(new Error("Nobody is there")),
    store: { getState: () => state, dispatch: (action: unknown) => action } as never,
    isExpected: false,
  });
  // The await returns normally although the connector rejects: the failure ends up in the
  // attempt's state and is not thrown at the caller.
  await attempt.connect();
  assert.notEqual(attempt.state.get().surprisedAt, undefined);
  await attempt.startOver();
  // This attempt has failed too, but the user started it and expects a result, so the mark of
  // surprise is gone.
  assert.equal(attempt.state.get().surprisedAt, undefined);
});

test("a reconnect reads the saved host anew, and tells of it", async (t) => {
  useTestEnvironment(t);
  const initial = rootReducer(undefined, { type: "" });
  const host = new Host({
    local_id: 1,
    address: "old.example",
    ssh_config: { identity: { username: "root" } },
  });
  // getState reads this variable at each call, so assigning it later acts like an edit of the
  // saved host during the session.
  let saved = host;
  const store = {
    getState: () => ({ ...initial, entities: { ...initial.entities, hosts: [saved] } }),
    dispatch: (action: unknown) => action,
  };
  const connection = new Connection({ protocol: "ssh", host });
  const addresses: string[] = [];
  const reported: string[] = [];
  const attempt = new ConnectionAttempt({
    connection,
    connector: (given) => addresses.push(given.host.address),
    store: store as never,
    onConnectionUpdate: ({ host }) => reported.push(host.address),
  });
  await attempt.connect();
  // Marks the session as open, so that what follows is a reconnect after a success and not a retry
  // of a failed attempt.
  attempt.succeed();
  saved = host.clone({ address: "new.example" });
  await attempt.reconnect();
  // The connection was created with the old host; the second address can only come from the store.
  // The first connect reports nothing, as its host had not changed.
  assert.deepEqual([addresses, reported], [["old.example", "new.example"], ["new.example"]]);
});

test("a host that is not stored any more stays within reach, unless its vault was closed to the user", async (t) => {
  useTestEnvironment(t);
  const initial = rootReducer(undefined, { type: "" });
  const vault = { id: 7, name: "Lab", isDefault: false, encryptionKeyId: 70, role: "Editor" as const };
  let items = [vault];
  // Only the list of vaults varies. The hosts of the test are never put into the store, so each
  // counts as no longer stored.
  const store = {
    getState: () => ({ ...initial, vault: { ...initial.vault, items } }),
    dispatch: (action: unknown) => action,
  };
  // The first two hosts carry the key 70 of the vault and lose their access with it, whether or
  // not they have a local id. The other two belong to no shared vault, so its closing must not
  // affect them.
  const cases: [kind: string, host: object, endsWithVault: boolean][] = [
    ["deleted from the vault", { local_id: 1, is_shared: true, encrypted_with: 70 }, true],
    ["a duplicate of that one", { is_shared: true, encrypted_with: 70 }, true],
    ["deleted from the personal vault", { local_id: 1 }, false],
    ["never saved", {}, false],
  ];
  for (const [kind, fields, endsWithVault] of cases) {
    // The round before has emptied the list; without this reset the next host would start with its
    // vault already closed.
    items = [vault];
    let attempts = 0;
    const rejections: string[] = [];
    const ssh_config = { identity: { username: "root" } };
    const host = new Host({ address: "a.example", ssh_config, ...fields } as never);
    const attempt = new ConnectionAttempt({
      connection: new Connection({ protocol: "ssh", host }),
      connector: () => void attempts++,
      store: store as never,
      onRejected: ({ message }) => rejections.push(message),
    });
    await attempt.connect();
    assert.equal(attempts, 1, kind);
    attempt.succeed();
    // From here on the user has no access to the vault, while the attempt still holds the host in
    // memory.
    items = [];
    await attempt.reconnect();
    // The first connect counts as one. A host that ends with its vault stays at one and is
    // rejected once; the others reach the connector again and make it two.
    assert.equal(attempts, endsWithVault ? 1 : 2, kind);
    assert.equal(rejections.length, endsWithVault ? 1 : 0, kind);
  }
});

test("a shared host is reached through no jump host of another shared vault, and not past it either", async (t) => {
  useTestEnvironment(t);
  const initial = rootReducer(undefined, { type: "" });
  // Both vaults are open to the user, so a refusal below comes from mixing them and not from a
  // lack of access.
  const vaults = [70, 80].map((key) => ({
    id: key,
    name: `${key}`,
    isDefault: false,
    encryptionKeyId: key,
    role: "Editor" as const,
  }));
  // Null makes a personal host, which is neither shared nor encrypted with a vault's key.
  const inVault = (key: number | null) => ({ is_shared: key !== null, encrypted_with: key });
  // Refused is only the way from one shared vault through another. A personal host on either side
  // is allowed, as the last two rows show, and rows without a protocol use ssh.
  const cases: [host: number | null, jump: number | null, isRefused: boolean, protocol?: "mosh"][] = [
    [70, 80, true],
    [70, 80, true, "mosh"],
    [70, 70, false],
    [70, null, false],
    [null, 80, false],
  ];
  for (const [vault, vaultOfJump, isRefused, protocol = "ssh"] of cases) {
    const jump = new Host({ local_id: 2, label: "bastion", address: "b.example", ...inVault(vaultOfJump) });
    const ssh_config = { identity: { username: "root" }, host_chain: { hosts_chain: [jump] } };
    const host = new Host({ local_id: 1, address: "a.example", ...inVault(vault), ssh_config });
    const state = {
      ...initial,
      vault: { ...initial.vault, items: vaults },
      entities: { ...initial.entities, hosts: [host, jump] },
    };
    let attempts = 0;
    const rejections: string[] = [];
    const attempt = new ConnectionAttempt({
      connection: new Connection({ protocol, host }),
      connector: () => void attempts++,
      store: { getState: () => state, dispatch: (action: unknown) => action } as never,
      onRejected: ({ message }) => rejections.push(message),
    });
    await attempt.connect();
    const reason = 'The jump host "bastion" lies in another vault than this host';
    // For a refused row the count of 0 matters as much as the message: the host must not be
    // dialled directly with the jump host left out.
    assert.deepEqual([attempts, rejections], isRefused ? [0, [reason]] : [1, []], `${vault}, ${vaultOfJump}`);
  }
});

test("a reconnect uses what has opened the session, and nothing that the server had refused", async (t) => {
  useTestEnvironment(t);
  const state = rootReducer(undefined, { type: "" });
  const store = { getState: () => state, dispatch: (action: unknown) => action };
  const host = new Host({ address: "a.example", ssh_config: { identity: { username: "root" } } } as never);
  const connection = new Connection({ protocol: "ssh", host });
  const attempts: Connection[] = [];
  const connector = (given: Connection) => attempts.push(given);
  // Each question takes one resolver from this queue, which lets the loop below wait until the
  // attempt has really asked.
  const asked: (() => void)[] = [];
  const onQuestion = () => asked.shift()?.();
  const attempt = new ConnectionAttempt({ connection, connector, store: store as never, onQuestion });
  await attempt.connect();
  // The connector receives this delegate with the connection, so calling it is how the test speaks
  // for the server.
  const { delegate } = attempts[0]!;
  const answers: [Credentials, "refused" | "accepted"][] = [
    [{ ssh_key: new SshKey({ label: "refused" }) }, "refused"],
    [{ password: "right" }, "accepted"],
  ];
  for (const [credentials, verdict] of answers) {
    await new Promise<void>((resolve) => {
      // Queued before the request, since a question announced at once would otherwise find no
      // resolver and the wait would never end.
      asked.push(resolve);
      delegate.requestAuthMethod(["password", "publickey"], () => {});
    });
    // Read anew in each round, because the answer has to build on what the verdict before has left
    // in the state.
    const { connection } = attempt.state.get();
    const given = withCredentials(connection.host, "ssh", credentials);
    attempt.setConnection(connection.clone({ host: given }));
    // The verdict has to follow setConnection, as it judges the answer that was given last.
    delegate.onAnswersJudged(verdict);
  }
  attempt.succeed();
  await attempt.reconnect();
  const { username, password, ssh_key } = attempts[1]!.host.getMergedSshConfig().identity;
  // The user name comes from the host and the password from the accepted answer, while the refused
  // key is absent from the second connection.
  assert.deepEqual([username, password, ssh_key], ["root", "right", null]);
});

test("the log comes up while a server waits for its user, and makes way for the next question", async (t) => {
  useTestEnvironment(t);
  const host = new Host({ address: "a.example", ssh_config: { identity: { username: "root" } } } as never);
  const state = rootReducer(undefined, { type: "" });
  const attempts: Connection[] = [];
  // A promise resolves only once, so this is replaced before the second question. The callback
  // below looks the variable up when it runs and therefore finds the new one.
  let asked = Promise.withResolvers<void>();
  const attempt = new ConnectionAttempt({
    connection: new Connection({ protocol: "ssh", host }),
    connector: (given) => attempts.push(given),
    store: { getState: () => state, dispatch: (action: unknown) => action } as never,
    onQuestion: () => asked.resolve(),
    isExpected: false,
  });
  await attempt.connect();
  const { delegate } = attempts[0]!;
  delegate.onUserAwaited(true);
  assert.equal(attempt.state.get().isShowLogs, true);
  assert.ok(attempt.state.get().surprisedAt, "an Escape for the terminal does not close it");
  delegate.requestAuthMethod(["password"], () => {});
  await asked.promise;
  // Lets the promise callbacks that are already waiting run, so that the state is read after the
  // question has taken effect.
  await setImmediate();
  assert.equal(attempt.state.get().isShowLogs, false);

  delegate.onUserAwaited(true);
  attempt.toggleLogs();
  // The log is already up, so the first toggle closes it and the second opens it by the user's own
  // choice. Only a log that came up by itself makes way for a question.
  attempt.toggleLogs();
  asked = Promise.withResolvers<void>();
  delegate.requestAuthMethod(["password"], () => {});
  await asked.promise;
  await setImmediate();
  assert.equal(attempt.state.get().isShowLogs, true, "the user has opened it");
});

test("nothing is dialled at a place where the user has not logged in before until they agree", async (t) => {
  useTestEnvironment(t);
  const initial = rootReducer(undefined, { type: "" });
  const host = new Host({ id: 30, local_id: 30, address: "web", is_shared: true, encrypted_with: 7 });
  let saved = host;
  const store = {
    getState: () => ({ ...initial, entities: { ...initial.entities, hosts: [saved] } }),
    dispatch: (action: unknown) => action,
  };
  const dialled: string[] = [];
  const attempt = new ConnectionAttempt({
    connection: new Connection({ protocol: "ssh", host }),
    connector: (given) => dialled.push(given.host.address),
    store: store as never,
    // As for files, port forwardings and the export of a key.
    disableLocalSteps: true,
  });
  await attempt.connect();
  attempt.succeed();
  // Same host, new address: the login that succeeded was at "web", not here.
  saved = host.clone({ address: "elsewhere" });
  await attempt.reconnect();
  // The reconnect returns with the question open and without having called the connector.
  assert.equal(attempt.state.get().flow.question?.name, "movedHosts");
  assert.ok(attempt.state.get().surprisedAt, "no key that is typed for the shell answers");
  assert.deepEqual(dialled, ["web"]);
  // Stands for the user's consent: once the places of this connection are remembered, connecting
  // to them asks no more.
  rememberLoginPlaces(attempt.activeConnection);
  // The active connection already has the new address, so passing it on dials "elsewhere" and not
  // the host of the first attempt.
  await attempt.connect(attempt.activeConnection);
  assert.deepEqual(dialled, ["web", "elsewhere"]);
});
