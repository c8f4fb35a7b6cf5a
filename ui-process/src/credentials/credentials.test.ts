import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { placedIn } from "#shared/vaults/test-team.ts";
import { matchIdentities } from "./autocomplete/match-identities.ts";
import { buildCredentialsSuggestions } from "./credential-kinds.ts";
import { findReusedCredentials } from "./suggestion/find-reused-credentials.ts";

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
  const suggestions = {
    ssh: [heldBy(own.clone({ password: "other" }), 5), heldBy(own.clone(placedIn(1)), 6), heldBy(own, 1, 2)],
    telnet: [heldBy(own, 1, 3)],
    proxy: [],
  };
  assert.deepEqual(findReusedCredentials(suggestions, new Host({ local_id: 1 }), "telnet", own), [
    { type: "host", local_id: 3, path: "telnet" },
    { type: "host", local_id: 2, path: "ssh" },
  ]);
});
