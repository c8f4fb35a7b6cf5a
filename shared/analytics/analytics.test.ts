/*
 * Checks the functions that turn records and settings into the words, counts and ids of analytics
 * events. The tests build small records in memory and often map several inputs to a list, so that
 * one assertion compares them all and the order of the results matters. The credential cases read
 * their input through `getMergedSshConfig()`, so they also depend on how a group's settings reach
 * its hosts. The cloud cases depend on `createCloudConfig` in the same way.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createCloudConfig } from "../records/cloud-config.ts";
import { Group } from "../records/group.ts";
import { Host } from "../records/host.ts";
import { Identity } from "../records/identity.ts";
import { getCloudServiceByConfig } from "./cloud.ts";
import {
  createEmptyConnectionAnalyticsProperties,
  getAddressType,
  getParentGroupKind,
  getUsernameAnalyticsFlag,
  toConnectionEstablishedProperties,
  toConnectionFailedProperties,
  toConnectionInitiatedProperties,
} from "./connection-properties.ts";
import {
  convertToAddCredentialsOptionSelectedProperties,
  getCredentials,
  getIdentityCredentialKinds,
  getSharingModeEntityValueType,
} from "./credentials.ts";
import { convertBooleanToYesOrNo, convertSourcedFlagToEnabledState } from "./flags.ts";
import { getHostCustomVaultIdForAnalytics, getInstallSourceDisplayName } from "./names.ts";

/**
 * With `is_visible` false, an identity is reported by what it holds; with true it would be
 * reported as a whole.
 */
const inline = { is_visible: false };

test("flags distinguish missing, false and inherited values", () => {
  const flags = [convertBooleanToYesOrNo(undefined, true), convertBooleanToYesOrNo(false, true)];
  assert.deepEqual(flags, ["yes", "no"]);
  // The value is true for all three sources, yet "global" gives "disabled", because a value counts
  // as the record's own only when its source is "me".
  const states = (["me", "parent", "global"] as const).map((source) =>
    convertSourcedFlagToEnabledState(true, source),
  );
  assert.deepEqual(states, ["enabled", "inherited", "disabled"]);
});

test("credentials are reported by kind and origin", () => {
  const certificates = [{ certificate: "text" }];
  const group = { ssh_config: { identity: { ...inline, password: "x", username: "root" } } };
  // The group supplies the password and user name and the host its own key, so one merged config
  // has both an inherited and an own credential.
  const host = new Host({ group, ssh_config: { identity: { ...inline, ssh_key: { certificates } } } });
  assert.deepEqual(getCredentials(host.getMergedSshConfig()), ["Inherited Password", "SSH Certificate"]);
  assert.equal(getUsernameAnalyticsFlag(host.getMergedSshConfig()), "inherited");
  const visible = new Host({
    ssh_config: { identity: { is_visible: true, password: "x", username: "root" } },
  });
  assert.deepEqual(getCredentials(visible.getMergedSshConfig()), ["Identity"]);
  assert.equal(getUsernameAnalyticsFlag(visible.getMergedSshConfig()), "no");

  // The merged config already holds "Inherited Password" and "SSH Certificate". The selected
  // certificate comes first and is not repeated, which leaves the password as the one addition.
  const selected = { credentials: ["SSH Certificate"], credentialsMode: null, entity: host };
  assert.deepEqual(convertToAddCredentialsOptionSelectedProperties(selected), {
    credentialsSharingMode: "No credentials",
    isSharedEntity: "no",
    credentialFormLocation: "Host",
    credentials: ["SSH Certificate", "Inherited Password"],
  });
  // A lone user name is a kind of its own. Once there is a password, the user name is no longer
  // mentioned, and visibility adds "Identity" at the end.
  const kinds = [{ username: "a" }, { username: "a", password: "x", is_visible: true }].map((fields) =>
    getIdentityCredentialKinds(new Identity(fields)),
  );
  assert.deepEqual(kinds, [["Username-only"], ["Password", "Identity"]]);
});

test("hosts and groups are reported by their location", () => {
  // A group that itself has a parent. A host inside it has two groups above it, and the same
  // fields given to `new Group` make a child group.
  const nested = { parent_group: {} };
  const hosts = [new Host(), new Host({ group: {} }), new Host({ group: nested })];
  assert.deepEqual(hosts.map(getParentGroupKind), ["None", "Root", "Nested"]);
  const entities = [hosts[0]!, hosts[1]!, new Group(), new Group(nested)].map(getSharingModeEntityValueType);
  assert.deepEqual(entities, ["Host without Group", "Host inside Group", "Root Group", "Child Group"]);
  const addresses = ["10.0.0.1", "::1", "10.0.0.256", "db.example", ""].map(getAddressType);
  assert.deepEqual(addresses, ["IPv4", "IPv6", "hostname", "hostname", "hostname"]);
  const vaults = [
    { id: 1, encryptionKeyId: 5, isDefault: true },
    { id: 2, encryptionKeyId: 6, isDefault: false },
    { id: null, encryptionKeyId: null, isDefault: false },
  ];
  // Key 5 belongs to the default vault and key 7 to none, so neither gives an id. Null does match
  // the third vault, but that vault's own id is null, which also ends as undefined.
  const ids = [5, 6, 7, null].map((encrypted_with) =>
    getHostCustomVaultIdForAnalytics({ encrypted_with }, vaults),
  );
  assert.deepEqual(ids, [undefined, 2, undefined, undefined]);
});

test("each connection event carries its own part of the properties", () => {
  const all = {
    ...createEmptyConnectionAnalyticsProperties({ connectionID: "1", vaultID: 3 }),
    ...{ history: 4, sshServer: "OpenSSH", connectionErrorCode: 5 },
  };
  // `in` tells an absent key from one that is present with the value undefined: `failureReason`
  // must be gone, while `sepkey` must be there although nothing set it.
  const initiated = toConnectionInitiatedProperties({ ...all, failureReason: "x" });
  assert.deepEqual(
    [initiated.history, "failureReason" in initiated, "sepkey" in initiated],
    [4, false, true],
  );
  const established = toConnectionEstablishedProperties(all);
  assert.deepEqual(["history" in established, established.isKeyloomKey], [false, "no"]);
  // The wider type allows reading and testing keys by name whether or not the function's return
  // type declares them.
  const failed: Record<string, unknown> = toConnectionFailedProperties(all);
  assert.deepEqual(
    [
      failed.failureReason,
      failed.connectionErrorCode,
      failed.sshserver,
      "sshServer" in failed,
      "history" in failed,
    ],
    ["Unknown Error", 5, "OpenSSH", false, false],
  );
});

test("clouds, sources and selections have names of their own", () => {
  const services = [
    { cloudType: "aws" },
    { cloudType: "aws", serviceType: "lightsail" },
    { cloudType: "azure" },
  ] as const;
  assert.deepEqual(
    services.map((config) => getCloudServiceByConfig(createCloudConfig(config))),
    ["Amazon EC2", "Amazon Lightsail", "Azure VMs"],
  );
  assert.throws(() => createCloudConfig({ cloudType: "other" as "aws" }), {
    message: "Incorrect cloud config",
  });
  // The faulty config sits in the group, yet creating the host already throws.
  assert.throws(() => new Host({ group: { cloud_config: {} } }), { message: "Incorrect cloud config" });
  assert.equal(getInstallSourceDisplayName("Custom Linux Distribution"), "Website");
});
