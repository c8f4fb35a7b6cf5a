/*
 * Checks three pieces of the credentials logic with plain records and no rendering: which kinds
 * the add button offers, how typed text finds identities, and which other records reuse a login.
 * The first tests run through tables of cases, while the reuse tests build small sets of hosts and
 * groups and compare the exact results, order included.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { placedIn } from "#shared/vaults/test-team.ts";
import { matchIdentities } from "./autocomplete/match-identities.ts";
import { buildCredentialsSuggestions } from "./credential-kinds.ts";
import { findReusedCredentials } from "./suggestion/find-reused-credentials.ts";

// Each case holds the open fields, the mode, whether the identity has an attached key, and the
// expected kinds in order. Keyloom mode rules out the keys, an attached key brings in the
// password, and sharing drops "fido". Keyloom itself is not allowed in these cases, so it is never
// expected.
test("the add button offers the kinds that are not open and that the mode allows", () => {
  const cases = [
    [{ hasKeyloomMode: true }, null, false, ["username", "password"]],
    [{ key: "key", hasPassword: true }, null, true, ["certificate", "fido"]],
    [{ key: "key" }, null, true, ["password", "certificate", "fido"]],
    [{}, "credentials_sharing", false, ["key", "certificate"]],
  ] as const;
  for (const [open, credentialsMode, existingIdentityHasAttachedKey, offered] of cases) {
    const selectedCredentials = { hasUsername: false, hasPassword: false, hasKeyloomMode: false, ...open };
    const facts = {
      isKeyloomAllowed: false,
      selectedCredentials,
      credentialsMode,
      existingIdentityHasAttachedKey,
    };
    assert.deepEqual(buildCredentialsSuggestions(facts), offered);
  }
});

// "dep" matches the label and "OO" the username, both regardless of case. "sec" is only a part of
// the password and finds nothing, and the full password does not help when the username "admin"
// matches nothing.
test("an identity is found by a part of its name, but never by a part of its password", () => {
  const identities = [new Identity({ label: "Deploy", username: "root", password: "secret" })];
  const cases = [
    ["dep", "", 1],
    ["OO", "secret", 1],
    ["", "sec", 0],
    ["admin", "secret", 0],
  ] as const;
  for (const [username, password, count] of cases) {
    assert.equal(
      matchIdentities(identities, { username, password }).length,
      count,
      `${username} ${password}`,
    );
  }
});

// "old-deploy" also contains the typed text and stands first in the input, so only ranking can put
// "deploy" on top.
test("the identity of exactly the typed name comes first", () => {
  const identities = ["old-deploy", "deploy"].map((label) => new Identity({ label, username: "root" }));
  const [first] = matchIdentities(identities, { username: "Deploy", password: "" });
  assert.equal(first?.label, "deploy");
});

test("reused credentials are those of other records with the same login in the same vault", () => {
  const own = new Identity({ is_visible: false, username: "kim", password: "secret" });
  const heldBy = (identity: Identity, ...ids: number[]) => ({
    identity,
    entities: ids.map((local_id) => ({ type: "host" as const, local_id })),
  });
  // Host 5 has another password, host 6 lies in another vault, and host 1 is the record being
  // edited. That leaves 2 and 3, with the edited protocol, telnet, ahead of ssh.
  const suggestions = {
    ssh: [heldBy(own.clone({ password: "other" }), 5), heldBy(own.clone(placedIn(1)), 6), heldBy(own, 1, 2)],
    telnet: [heldBy(own, 1, 3)],
    proxy: [],
  };
  assert.deepEqual(findReusedCredentials(suggestions, [], new Host({ local_id: 1 }), "telnet", own), [
    { type: "host", local_id: 3, path: "telnet" },
    { type: "host", local_id: 2, path: "ssh" },
  ]);
});

test("credentials count as reused only where they are a whole login, without a part from a group", () => {
  const own = new Identity({ is_visible: false, username: "ubuntu" });
  const groupWith = (local_id: number, login: object) =>
    new Group({ local_id, ssh_config: { identity: { is_visible: false, ...login } } });
  const hostIn = (group: Group | null, local_id: number, identity: Identity | null = own) =>
    new Host({ local_id, group, ssh_config: { identity } });
  const withKey = groupWith(1, { ssh_key: { local_id: 1 } });
  const [completing, whole] = [groupWith(2, own), groupWith(3, own)];
  // Host 1 gets a key from its group, so its own username is not the whole login. Host 3 adds a
  // password to the username of group 2, which spoils that group as a match. Host 4 takes the
  // login of group 3 unchanged, so group 3 still counts.
  const hosts = [
    hostIn(withKey, 1),
    hostIn(null, 2),
    hostIn(completing, 3, new Identity({ is_visible: false, password: "secret" })),
    hostIn(whole, 4, null),
    hostIn(whole, 5),
  ];
  const entities = [1, 2, 5].map((local_id) => ({ type: "host" as const, local_id }));
  const groups = [2, 3].map((local_id) => ({ type: "group" as const, local_id }));
  const suggestions = { ssh: [{ identity: own, entities: [...entities, ...groups] }], telnet: [], proxy: [] };
  const othersOf = (root: Host | Group) =>
    findReusedCredentials(suggestions, [...hosts, withKey, completing, whole], root, "ssh", own).map(
      ({ type, local_id }) => `${type} ${local_id}`,
    );
  assert.deepEqual(othersOf(new Host({ ssh_config: { identity: own } })), ["host 2", "host 5", "group 3"]);
  assert.deepEqual(othersOf(whole), ["host 2", "host 5"]);
  // Neither record has a whole login of its own here, so nothing is offered even though others use
  // the same username.
  assert.deepEqual([hosts[0]!, completing].map(othersOf), [[], []]);
  // The form's host counts as it is there, not as it is stored.
  assert.deepEqual(othersOf(hostIn(null, 1)), ["host 2", "host 5", "group 3"]);
});
