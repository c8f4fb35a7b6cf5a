/*
 * Compares links for shared hosts with their exact text, then sends difficult texts through
 * building and parsing to see that they come back unchanged.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "../records/host.ts";
import { parseDeeplink, parseSharedHostLink } from "./deeplink.ts";
import { buildHostSharingLink } from "./host-sharing-link.ts";

test("a host link names the connection as it is inherited, and no secret", () => {
  const identity = { is_visible: false, username: "root", password: "secret" };
  const group = { ssh_config: { port: 2200, identity, proxy: { hostname: "gate", identity } } };
  const cases = [
    [{ address: "db", id: 7 }, "ip=db&port=22"],
    [
      { address: "db", label: "my db", os_name: "debian", id: 7, is_shared: true, ssh_config: {} },
      "ip=db&port=22&label=my%20db&id=7&os=debian",
    ],
    [{ address: "db", ssh_config: {}, group }, "ip=db&port=2200&username=root&proxy=true"],
  ] as const;
  // Falsy fields are left out: the first host has an id but is not shared, so its link has none.
  // The last takes its port and user name from the group.
  for (const [fields, fragment] of cases) {
    assert.equal(
      buildHostSharingLink(new Host(fields), "https://example.com/account"),
      `https://example.com/account/host-sharing#${fragment}`,
    );
  }
});

test("whatever a label or an address holds, the program reads it back from the link", () => {
  for (const text of ["a&b #1 + 100%", "x&ip=evil&id=1", "fe80::1%12", "50%ab and 5%", "%25", "ü/?=😀"]) {
    // Without an account site the link uses the program's own scheme, which parseDeeplink
    // requires.
    const link = buildHostSharingLink(new Host({ address: text, label: text }), "");
    const expected = { address: text, label: text, port: 22, username: null, os: null, id: null };
    assert.deepEqual(parseSharedHostLink(parseDeeplink(link).url), expected);
  }
});
