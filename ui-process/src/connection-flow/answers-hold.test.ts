/*
 * Checks when answers typed during a connection may be used again after the saved host has
 * changed. A helper builds saved hosts that differ in one setting, and the function under test
 * compares three states: the host as saved now, as it was before the questions, and with the
 * answers filled in.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Init } from "#shared/records/base-entity.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { doAnswersHold } from "./answers-hold.ts";
import { withCredentials } from "./with-credentials.ts";

const gateway = new Host({ local_id: 2, address: "gateway", ssh_config: { identity: { username: "me" } } });

/** A saved host behind another one, whose password stands in its group. */
function save(
  { address = "server", username = "root", groupPassword = "", ...settings }: Record<string, unknown> = {},
  hops = [gateway],
): Host {
  const host = new Host({
    local_id: 1,
    address,
    group: { local_id: 3, ssh_config: { identity: { is_visible: false, password: groupPassword } } },
    ssh_config: {
      identity: { is_visible: false, username },
      host_chain: { hosts_chain: hops },
      ...settings,
    },
  } as Init<HostFields>);
  // The path is set explicitly because the comparison walks connectionPath, not the chain in the
  // settings.
  return withConnectionPath(host, hops);
}

test("an answer holds while the saved host lacks it, and leads to the same login on the same way", () => {
  const before = save({ username: "" });
  const answered = withCredentials(before, "ssh", { username: "root", password: "typed" });
  // Each login value must equal the one from before or the one answered. A saved user root matches
  // the answer, so the typed password still holds; the password "corrected" matches neither. Label
  // and system are not compared at all. Every host adds seven values, so a way with one hop gives
  // 14, with two 21 and with none 7, and a different length already decides against the answers.
  const cases: [change: string, saved: Host, holds: boolean][] = [
    ["none", before, true],
    ["another label", before.clone({ label: "new", os_name: "linux" }), true],
    ["one of the answers was saved", save(), true],
    ["all answers were saved", save({ groupPassword: "typed" }), false],
    ["the group's password", save({ groupPassword: "corrected" }), false],
    ["another address", save({ address: "elsewhere" }), false],
    ["another port", save({ port: 2222 }), false],
    ["another user", save({ username: "admin" }), false],
    ["a proxy", save({ proxy: { type: "http", hostname: "proxy", port: 3128 } }), false],
    ["another address on the way", save({}, [gateway.clone({ address: "elsewhere" })]), false],
    ["a further host on the way", save({}, [gateway, gateway.clone({ local_id: 4 })]), false],
    ["no host on the way", save({}, []), false],
  ];
  for (const [change, saved, holds] of cases)
    assert.equal(doAnswersHold(saved, before, answered, "ssh"), holds, change);
  // All three are alike, so the saved host equals the answered one and there is nothing to carry
  // over.
  assert.equal(doAnswersHold(save(), save(), save(), "ssh"), false, "nothing was answered");
});

test("so does an answer to a host on the way", () => {
  const before = save();
  const typed = withCredentials(gateway, "ssh", { password: "for the gateway" });
  // The hop comes first in the path and the host itself last, so only the first entry is replaced
  // by the one with the typed password.
  const answered = before.clone({ connectionPath: [typed, ...before.connectionPath.slice(1)] });
  assert.equal(doAnswersHold(save(), before, answered, "ssh"), true);
  // The new address of the hop is neither the earlier nor the answered one, so its password is not
  // sent there.
  const moved = save({}, [gateway.clone({ address: "elsewhere" })]);
  assert.equal(doAnswersHold(moved, before, answered, "ssh"), false);
});
