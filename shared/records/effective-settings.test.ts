/*
 * Checks what a host ends up with when its own settings are combined with those of the groups
 * above it. Tables list the settings level by level, hostOf turns each row into a host in nested
 * groups, and the merged view is compared with the members that the row names. Separate tests
 * cover where a value came from, how credentials combine, groups nested in a loop, and the
 * protocols that result.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Init } from "./base-entity.ts";
import { getDefaultProtocol } from "./default-protocol.ts";
import type { GroupFields } from "./group.ts";
import { Host } from "./host.ts";
import { hostsFromPlain } from "./hosts-from-plain.ts";
import type { IdentityFields } from "./identity.ts";
import type { MergedIdentity } from "./merged-identity.ts";
import type { MergedSshConfig } from "./merged-ssh-config.ts";
import type { MergedTelnetConfig } from "./merged-telnet-config.ts";
import type { SshConfigFields } from "./ssh-config.ts";

type ConfigName = "ssh_config" | "telnet_config";

/** Builds a host in nested groups from each level's settings: the host first, the topmost group last. */
function hostOf(name: ConfigName, levels: Levels): Host {
  // The rest pattern makes a new array, so the in-place reverse below leaves the row of the table
  // as it was.
  const [own, ...above] = levels;
  let group: Init<GroupFields> | null = null;
  // Each pass wraps the group built before it. For levels A, B, C, the group with C is made first,
  // then the one with B around it as its parent, and the host gets A. A null level still makes a
  // group, one without settings, so it adds distance. The groups have no local_id, so groupChain
  // tells them apart by reference.
  for (const config of above.reverse()) group = { [name]: config, parent_group: group };
  return new Host({ local_id: 1, [name]: own, group });
}

/** Telnet settings have no name that SSH settings lack. */
type Levels = (Omit<Init<SshConfigFields>, "entityName"> | null)[];
/**
 * A row lists just the members it is about; those left out are not checked.
 */
type Expected<View> = Partial<{ [Name in keyof View]: View[Name] }>;

/**
 * In the source members, "me" is the host itself, "parent" a group at any distance, and "global"
 * the built-in default. is_shared does not follow the rule of the other values: a host with empty
 * settings reports false under a shared group, while a host with null settings takes true from it.
 */
const sshCases: [string, Levels, Expected<MergedSshConfig>][] = [
  [
    "nothing is set anywhere",
    [{}, {}],
    {
      ...{ port: 22, portSource: "global", charset: "UTF-8", charsetSource: "global", env_variables: [] },
      ...{
        agent_forwarding: false,
        use_mosh: false,
        mosh_server_command: "",
        color_scheme: null,
        is_shared: false,
      },
    },
  ],
  [
    "the nearest group that has a value gives it",
    [{}, { port: 2222 }, { port: 3333 }],
    { port: 2222, portSource: "parent" },
  ],
  ["zero is a value", [{ port: 0 }, { port: 2222 }], { port: 0, portSource: "me" }],
  [
    "so is false",
    [{ agent_forwarding: false }, { agent_forwarding: true }],
    { agent_forwarding: false, agentForwardingSource: "me" },
  ],
  [
    "empty text is none",
    [{ mosh_server_command: "" }, { mosh_server_command: "mosh" }],
    { mosh_server_command: "mosh" },
  ],
  [
    "an empty list hides the variables of the group",
    [{ env_variables: [] }, { env_variables: [{ name: "A", value: "1" }] }],
    { env_variables: [], envVariablesSource: "me" },
  ],
  [
    "values come from any depth, through groups without settings",
    [{}, null, null, { charset: "KOI8-R", use_mosh: true, is_shared: true }],
    { charset: "KOI8-R", charsetSource: "parent", use_mosh: true, useMoshSource: "parent", is_shared: false },
  ],
  [
    "a host without settings of its own has all from its groups",
    [null, { port: 1, is_shared: true }],
    { port: 1, is_shared: true },
  ],
];

test("SSH settings are those of the nearest level that has them", () => {
  for (const [title, levels, expected] of sshCases) {
    const view = hostOf("ssh_config", levels).getMergedSshConfig();
    for (const name of Object.keys(expected) as (keyof typeof expected)[]) {
      // Comparison is strict, so 0, false, "" and null all differ. The message names the row and
      // member, because one test runs the whole table and stops at the first mismatch.
      assert.deepEqual(view[name], expected[name], `${title}: ${name}`);
    }
  }
});

/**
 * Empty text counts as a value for color_scheme here, whereas an empty mosh_server_command in the
 * SSH table falls through to the group.
 */
const telnetCases: [string, Levels, Expected<MergedTelnetConfig>][] = [
  ["nothing is set anywhere", [{}, {}], { port: 23, portSource: "global", timeout: 1500, charset: "UTF-8" }],
  [
    "empty text is a value",
    [{ color_scheme: "" }, { color_scheme: "dracula" }],
    { color_scheme: "", colorSchemeSource: "me" },
  ],
  ["values come from any depth", [{}, {}, {}, { port: 2323 }], { port: 2323, portSource: "parent" }],
];

test("Telnet settings are those of the nearest level that has them", () => {
  for (const [title, levels, expected] of telnetCases) {
    const view = hostOf("telnet_config", levels).getMergedTelnetConfig();
    for (const name of Object.keys(expected) as (keyof typeof expected)[]) {
      assert.deepEqual(view[name], expected[name], `${title}: ${name}`);
    }
  }
});

test("a value is returned with the record that it came from", () => {
  const host = hostOf("ssh_config", [{}, {}, { port: 2222, identity: { username: "admin" } }]);
  // parentGroups runs from the nearest group up, so index 1 is the topmost one, which holds the
  // port and the identity.
  const giver = host.parentGroups[1];
  const view = host.getMergedSshConfig();
  // This is a check for the same object, not an equal one: the view has to point to the host's own
  // group and not to a copy.
  assert.equal(view.getMergedValue(({ port }) => port).associatedEntity, giver);
  assert.equal(view.identity.getMergedValue(({ username }) => username).associatedEntity, giver);
  // Each parent view sees the settings from one level higher. The nearest group has no port
  // either, so from there the source of 2222 is again "parent"; one step further up, the port is
  // in the current settings themselves.
  assert.deepEqual(
    [view.parent?.associatedEntity, view.parent?.parent?.current?.port, view.parent?.portSource],
    [host.parentGroups[0], 2222, "parent"],
  );
});

const key = { label: "key", private_key: "key" };
/**
 * The ids differ from those of the identity below, so a result shows where it came from: 7 means
 * this one was taken whole, and a null id means that parts were put together.
 */
const keychain = { is_visible: true, local_id: 7, id: 70 };
/**
 * Has no credentials by itself; rows add them. With is_visible false it belongs to the settings of
 * one host or group.
 */
const own = { is_visible: false, local_id: 8, id: 80 };

/** `ssh_key` is the label of the key. */
const identityCases: [
  string,
  (Init<IdentityFields> | null)[],
  Expected<Omit<MergedIdentity, "ssh_key">> & { ssh_key?: string },
][] = [
  [
    "a keychain identity above is taken whole",
    [null, { ...keychain, username: "admin", ssh_key: key }],
    { username: "admin", usernameSource: "parent", ssh_key: "key", id: 70, local_id: 7, is_visible: true },
  ],
  [
    "what is filled in in part does not mix with a keychain identity directly above",
    [
      { ...own, username: "root" },
      { ...keychain, password: "secret", ssh_key: key },
    ],
    {
      username: "root",
      usernameSource: "me",
      password: "",
      merged_password: false,
      ssh_key: "",
      is_visible: false,
      id: null,
    },
  ],
  [
    "but it does with one further up",
    [{ ...own, username: "root" }, null, { ...keychain, password: "secret", ssh_key: key }],
    { username: "root", password: "secret", merged_password: true, ssh_key: "key" },
  ],
  [
    "credentials of a host are filled up from those of its groups",
    [{ ...own, username: "root" }, { ...own, password: "secret" }, null, { ...own, ssh_key: key }],
    {
      username: "root",
      password: "secret",
      merged_password: true,
      ssh_key: "key",
      merged_ssh_key: true,
      id: null,
    },
  ],
  [
    "an empty identity leaves all to the group, which may have nothing to give",
    [own, { ...keychain, username: "admin" }],
    { username: "admin", password: "", merged_password: true, local_id: 7 },
  ],
  [
    "a keychain identity of the host hides all above",
    [
      { ...keychain, username: "root" },
      { ...own, password: "secret", ssh_key: key },
    ],
    { username: "root", password: "", merged_password: false, ssh_key: "", local_id: 7 },
  ],
  [
    "a hardware key of the host comes before the group's SSH key",
    [
      { ...own, hardware_key: { label: "token" } },
      { ...own, ssh_key: key },
    ],
    { ssh_key: "", merged_ssh_key: true },
  ],
  [
    "an identity without the visible mark is filled up like one of the host's own",
    [{ password: "secret" }, { ...own, username: "root" }],
    { username: "root", password: "secret", is_visible: false },
  ],
  [
    "nobody has credentials",
    [null, own],
    { username: "", usernameSource: "global", password: "", ssh_key: "", id: null },
  ],
];

// Distance matters in these rows. With the username root on the host and a keychain identity
// directly above, the password stays empty; put a level without settings between them, and the
// password "secret" is taken. merged_password does not prove that a password was found: it is true
// with an empty password when an empty identity leaves all to its group.
test("credentials are inherited whole or in part, depending on the kind of identity", () => {
  for (const name of ["ssh_config", "telnet_config"] as const) {
    for (const [title, identities, expected] of identityCases) {
      const host = hostOf(
        name,
        identities.map((identity) => identity && { identity }),
      );
      const { identity } = name === "ssh_config" ? host.getMergedSshConfig() : host.getMergedTelnetConfig();
      for (const member of Object.keys(expected) as (keyof typeof expected)[]) {
        // The key is compared by its label, and a missing key reads as "", so "" in a row means
        // that no key is expected.
        const value = member === "ssh_key" ? (identity.ssh_key?.label ?? "") : identity[member];
        assert.deepEqual(value, expected[member], `${name}, ${title}: ${member}`);
      }
    }
  }
});

test("the effective identity is a record with one way to log in", () => {
  // Holds both a keyloom_mode and an SSH key, so the record made from it has to settle for one of
  // them.
  const service = { ...own, keyloom_mode: "ED25519", ssh_key: key };
  const { identity } = hostOf("ssh_config", [
    { identity: { ...own, username: "root" } },
    { identity: service },
  ]).getMergedSshConfig();
  const record = identity.asIdentity();
  // The username comes from the host and the mode from the group. The SSH key gives way to the
  // mode, and local_id is null because the record matches neither of the two identities.
  assert.deepEqual(
    [record.username, record.keyloom_mode, record.ssh_key, record.password, record.local_id],
    ["root", "ED25519", null, null, null],
  );
  assert.equal(identity.isEmpty(), false);
  // This identity has ids but no credentials, so ids alone do not make it count as filled.
  assert.equal(
    hostOf("ssh_config", [{ identity: own }])
      .getMergedSshConfig()
      .identity.isEmpty(),
    true,
  );
});

// The walk goes from group 1 to group 2 and ends where group 1 would come again.
test("groups that are nested into each other end the chain", () => {
  const first: Record<string, unknown> = { local_id: 1, ssh_config: { port: 1 } };
  const second = { local_id: 2, parent_group: first, telnet_config: { port: 2 } };
  // Closes the loop, which is possible only after both objects exist.
  first.parent_group = second;
  // Both ways of building a host from plain data must cut the loop, or construction would not end.
  for (const host of [new Host({ group: first }), ...hostsFromPlain([{ group: first }])]) {
    assert.deepEqual(
      host.parentGroups.map(({ local_id }) => local_id),
      [1, 2],
    );
    // Group 1 has only the SSH port and group 2 only the Telnet port, so both values show that
    // cutting the loop loses neither group.
    assert.deepEqual([host.getMergedSshConfig().port, host.getMergedTelnetConfig().port], [1, 2]);
  }
  // The same among built records, two of which have no id yet.
  const host = new Host({ group: { parent_group: { local_id: 3 } } });
  // Linking after construction bypasses the cut made while building, so the walk over finished
  // records must stop by itself. The group without an id is recognized by reference.
  host.group!.parent_group!.parent_group = host.group;
  assert.equal(host.parentGroups.length, 2);
  assert.equal(host.hasMergedSshConfig, false);
  // Starting inside the loop must end as well; no level has Telnet settings, so the default port
  // 23 remains.
  assert.equal(host.group!.getMergedTelnetConfig().port, 23);
});

test("a host says how it can be connected to", () => {
  // An empty object means that settings exist, and null that there are none; the protocol depends
  // on this difference, not on what the settings contain.
  const settings = (ssh: object | null, telnet: object | null, group?: object) =>
    new Host({ ssh_config: ssh, telnet_config: telnet, group });
  // The protocol takes the groups into account, but the actions need settings on the host itself.
  // SSH on the host and Telnet on its group leave the protocol open, yet "ssh" is the only action;
  // with SSH on the group alone, the protocol is "ssh" and there are no actions. use_mosh from the
  // group does add "mosh", ahead of "ssh".
  const cases: [Host, string | null, string[]][] = [
    [settings({}, null), "ssh", ["ssh"]],
    [settings({}, null, { ssh_config: { use_mosh: true } }), "mosh", ["mosh", "ssh"]],
    [settings(null, {}), "telnet", ["telnet"]],
    [settings({}, {}), null, ["ssh", "telnet"]],
    [settings({}, null, { telnet_config: {} }), null, ["ssh"]],
    [settings(null, null, { ssh_config: {} }), "ssh", []],
    [settings(null, null), null, []],
  ];
  for (const [host, protocol, actions] of cases) {
    // null covers two situations: both kinds of settings are present, or neither is.
    assert.equal(getDefaultProtocol(host), protocol);
    assert.deepEqual(host.actions, actions);
  }
  const host = new Host({ ssh_config: { identity: { username: "root" } }, tags: ["db", "db", "eu"] });
  // The tag "db" is given twice but shown once, after the protocol and the username.
  assert.equal(host.description, "ssh, root, db, eu");
});
