/*
 * Checks that records and errors survive encoding and decoding, both between a browser page and
 * Node and within Node. Decoding a record gives plain data, which a constructor or recordFromPlain
 * turns back into class instances; errors come out of the decoder in their class already. The
 * sample host comes from crossing.page.ts, which runs in the page and is imported here too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestPage } from "#testing/browser-page.ts";
import { decode, encode } from "../codec/codec.ts";
import { ConnectionAborted, FailedToFetchUser } from "../errors.ts";
import type { BaseFields } from "./base-entity.ts";
import { buildHost, describeSettings } from "./crossing.page.ts";
import { History } from "./history.ts";
import { Host, type HostFields } from "./host.ts";
import { Identity } from "./identity.ts";
import { KnownHost } from "./known-host.ts";
import { MultiKey } from "./multi-key.ts";
import { PortForwardingRule } from "./port-forwarding-rule.ts";
import { type EntityName, recordFromPlain } from "./record-from-plain.ts";
import { SshCertificate } from "./ssh-certificate.ts";

test("a host that a page sends is the same host in Node", async (t) => {
  const page = await openTestPage(t, new URL("crossing.page.ts", import.meta.url).pathname);
  const { bytes, settings } = await page.evaluate(() => globalThis.buildAndSendHost());
  // The page returns the bytes as a number array, so they are wrapped again before decoding.
  const rebuilt = new Host(decode(new Uint8Array(bytes)) as HostFields);
  // Strict deep equality compares prototypes too, so a nested group or identity left as a plain
  // object fails here.
  assert.deepStrictEqual(rebuilt, buildHost());
  assert.deepStrictEqual(rebuilt.changedFields, ["encrypted_with", "is_shared"]);
  assert.equal(describeSettings(rebuilt), settings);
});

test("records of any kind come back in their class, with a value or null in every member", () => {
  const host = buildHost();
  const { ssh_config, group } = host;
  // The cast hides the undefined that these optional paths could give, so they must follow the
  // shape that buildHost creates.
  const records = [
    host,
    ...[group, ssh_config, host.telnet_config, ssh_config?.identity, ssh_config?.host_chain],
    ...[
      ssh_config?.startup_snippet,
      ssh_config?.startup_snippet?.package,
      group?.parent_group?.ssh_config?.proxy,
    ],
    group?.parent_group?.ssh_config?.identity?.ssh_key,
    new SshCertificate({ certificate: "text" }),
    new KnownHost({ hostnames: "a", marker: "@revoked" }),
    new PortForwardingRule({ host, pf_type: "Dynamic Rule" }),
    new MultiKey({ username: "team" }),
    new Identity({ hardware_key: { storage: "Windows Hello" } }).hardware_key,
  ] as (BaseFields & { entityName: EntityName })[];
  for (const record of records) {
    const plain = decode(encode(record)) as typeof record;
    // Only the top level of each record is searched, which is why nested records are listed on
    // their own as well.
    assert.ok(!Object.values(plain).includes(undefined!), record.entityName);
    assert.deepStrictEqual(recordFromPlain(plain), record);
  }
  const history = History.createFromConnection({ host, errorMsg: "refused" }, new Date(1750));
  // History is rebuilt by its own constructor here, not through recordFromPlain.
  assert.deepStrictEqual(new History(decode(encode(history)) as History), history);
});

test("ConnectionAborted and FailedToFetchUser keep their class in every process", () => {
  for (const Kind of [ConnectionAborted, FailedToFetchUser]) {
    const error = decode(encode(new Kind("why"))) as Error;
    // No rebuilding step comes between decoding and this check, unlike for records.
    assert.ok(error instanceof Kind);
    assert.equal(error.message, "why");
  }
});
