import assert from "node:assert/strict";
import { chmodSync, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { decode, encode } from "#shared/codec/codec.ts";
import type { ImportName } from "#shared/import/import-input.ts";
import {
  type RawEntities,
  type RawHost,
  type RawPassword,
  rawEntitiesOf,
} from "#shared/import/raw-entities.ts";
import { flattenRawEntities } from "#shared/import/selection.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import {
  bookmark,
  encryptForMobaXterm,
  encryptForSecureCrt,
  registryExport,
  secureCrtExport,
  writeFiles,
} from "#testing/import-files.ts";
import { doParse } from "./do-parse.ts";

const PASSPHRASE = "master pässword";

const read = (importName: ImportName, file: string | Uint8Array, passphrase?: string) =>
  doParse({ importName, rawInput: Buffer.from(file), fileExtension: ".x", passphrase });

const host = (label: string, address: string, fields: Partial<RawHost> = {}): RawHost => ({
  label,
  address,
  identity: { is_visible: false },
  pfRules: [],
  hostChain: [],
  ...fields,
});
const login = (username: string, password?: string) => ({
  is_visible: false,
  username,
  ...(password && { password: { value: password, encoding: "utf-8" } as RawPassword }),
});
const ruleOf =
  (host_label: string) =>
  (kind: string, local_port: number, hostname: string, remote_port: number, more = {}) => ({
    pf_type: `${kind} Rule` as "Local Rule",
    local_port,
    hostname,
    remote_port,
    host_label,
    ...more,
  });

const puttyFile = registryExport({
  "Default%20Settings": { HostName: "" },
  "My%20w%C3%A9b": {
    HostName: "web.example",
    Protocol: "ssh",
    PortNumber: 22,
    AgentFwd: 1,
    UserName: "ann",
    Environment: "A=1\\,2,B=x\\=y",
    PortForwardings: "L8080=[::1]:80,D1080=,4R10.0.0.1:2222=db:22,Lhttp=a:b",
    PublicKeyFile: "C:\\keys\\id.ppk",
    LineCodePage: 'ISO-8859-15:1999 (Latin-9, "euro")',
    ProxyMethod: 3,
    ProxyHost: "proxy",
    ProxyPort: 8080,
    ProxyPassword: 'pa"ss',
  },
  router: { HostName: "admin@router", Protocol: "telnet", PortNumber: 2323, UserName: 7 },
  other: { HostName: "o", Protocol: "ssh", PortNumber: "2222", ProxyMethod: 4, ProxyHost: "proxy" },
  "B%FCro%201": { HostName: "com", Protocol: "serial" },
  "bad%ZZ": { HostName: "never" },
});
const puttyRule = ruleOf("My wéb");
const puttyTree = {
  hosts: [
    host("My wéb", "web.example", {
      identity: login("ann"),
      sshConfig: {
        agent_forwarding: true,
        charset: "ISO-8859-15",
        env_variables: [
          { name: "A", value: "1,2" },
          { name: "B", value: "x=y" },
        ],
        proxy: {
          type: "http",
          hostname: "proxy",
          port: 8080,
          identity: { is_visible: false, password: 'pa"ss' },
        },
      },
      pfRules: [
        puttyRule("Local", 8080, "::1", 80),
        puttyRule("Dynamic", 1080, "127.0.0.1", 0),
        puttyRule("Remote", 2222, "db", 22, { bound_address: "10.0.0.1" }),
      ],
      identityFile: { path: "C:\\keys\\id.ppk" },
    }),
    host("router", "router", { identity: login("admin"), telnetConfig: { port: 2323 } }),
    host("other", "o", { sshConfig: {} }),
    host("Büro 1", "com"),
  ],
  numberOfIgnoredForwards: 1,
};

const sealed = (text: string) => encryptForMobaXterm(text, PASSPHRASE);
const jumps = { 8: "gate__PIPE__fe80::1", 9: "2200__PIPE__", 10: "bob__PIPE__", 15: "gate.key__PIPE__" };
const mobaFile = `[Bookmarks]
SubRep=
plain= ${bookmark(109, { 1: "top", 2: "22", 3: "ann", 19: "3", 20: "proxy", 21: "3128", 22: "pu" })}
unknown=${bookmark(91, { 1: "desktop" })}

[Bookmarks_1]
SubRep=A\\B
jumping=${bookmark(109, { 1: "deep", 3: "[admin]", ...jumps })}
keyed=${bookmark(109, { 1: "keyed", 3: "[admin]", 14: "id.key", 8: "gate", 9: "2200", 10: "bob" })}

[Bookmarks_2]
SubRep= A
short=${bookmark(109, { 1: "old", 3: "[nobody]", 14: "no key" }, 15)}
telnet=${bookmark(98, { 1: "router", 2: "23", 3: "ann" })}
mosh=${bookmark(145, { 1: "far", 2: "cy", 3: "60", 7: "mosh-server" })}
files=${bookmark(140, { 1: "box", 2: "21", 9: "f.key", 10: "4", 11: "socks", 12: "1080", 14: "pp" })}

[Credentials]
admin=dom:root:${sealed("shared secret")}

[Passwords]
ann@top=${sealed("for any port")}
ssh22:ann@top=${sealed("for this port")}
ann@router=${sealed("router secret")}

[PortForwarding]
0000.db=Local;ann@[::1]:22;db:5432;15432;0;No SSH key selected;0.0.0.0;SOCKS5 proxy,socks,1080,;0
0001=DYNAMIC;ann@[::1]:22;:1080;;0;k;;No proxy selected;0
0002.odd=Sideways;ann@x:22;db:1
`.replaceAll("\n", "\r\n");
const tunnelRule = ruleOf("ann@[::1]:22");
const mobaTree = {
  hosts: [
    host("ann@[::1]:22", "::1", {
      identity: login("ann"),
      sshConfig: { port: 22, proxy: { type: "socks", hostname: "socks", port: 1080 } },
      pfRules: [
        tunnelRule("Local", 5432, "db", 15432, { label: "db", bound_address: "0.0.0.0" }),
        tunnelRule("Dynamic", 1080, "", 0, { bound_address: "" }),
      ],
    }),
    host("plain", "top", {
      identity: login("ann", "for this port"),
      sshConfig: {
        port: 22,
        proxy: {
          type: "http",
          hostname: "proxy",
          port: 3128,
          identity: { is_visible: false, username: "pu" },
        },
      },
    }),
  ],
  groups: [
    {
      label: "A",
      hosts: [
        host("short", "old", { identity: login("[nobody]"), sshConfig: {} }),
        host("telnet", "router", { identity: login("ann", "router secret"), telnetConfig: { port: 23 } }),
        host("mosh", "far", { identity: login("cy"), sshConfig: { port: 60, use_mosh: true } }),
        host("files", "box", {
          identityFile: { path: "f.key" },
          sshConfig: {
            port: 21,
            proxy: {
              type: "socks",
              hostname: "socks",
              port: 1080,
              identity: { is_visible: false, password: "pp" },
            },
          },
        }),
      ],
      groups: [
        {
          label: "B",
          groups: [],
          hosts: [
            host("jumping", "deep", {
              identity: { ...login("dom:root", "shared secret"), is_visible: true, label: "admin" },
              sshConfig: {},
              hostChain: ["bob@gate:2200", "[fe80::1]:22"],
            }),
            host("keyed", "keyed", {
              identity: login("dom:root", "shared secret"),
              sshConfig: {},
              hostChain: ["bob@gate:2200"],
              identityFile: { path: "id.key" },
            }),
            host("bob@gate:2200", "gate", {
              identity: login("bob"),
              sshConfig: { port: 2200 },
              identityFile: { path: "gate.key" },
            }),
            host("[fe80::1]:22", "fe80::1", { sshConfig: {} }),
          ],
        },
      ],
    },
  ],
  numberOfIgnoredForwards: 1,
};

const secureCrtFile = secureCrtExport({
  Sessions: {
    Default: { Hostname: "template" },
    "R&D": {
      Empty: {},
      Default: {
        Hostname: "inner",
        Username: "007",
        "Password V2": encryptForSecureCrt(" gehéim ", PASSPHRASE),
      },
      nameless: { Username: "x" },
    },
    web: {
      Hostname: "web",
      "[SSH2] Port": 2222,
      "Identity Filename V2": "not carried",
      "Port Forward Table V2": ["db|10.0.0.1,5432|1|db|5433", "socks|1080|0||", "broken"],
      "Reverse Forward Table V2": ["back|80|1|localhost|8080"],
    },
    second: { Hostname: "second" },
  },
  SSH2: { "Identity Filename V2": "C:\\id" },
  Files: { one: { Path: "C:\\id", Contents: Buffer.from("the key\n") }, two: { Path: "not carried" } },
  Commands: { Bar: { __Commands__: { Default: ["SEND,a\\\\rb\\\\p\\\\r,Two lines", "RUN,calc,Program"] } } },
});
const carriedKey = { path: "C:\\id", content: "the key\n" };
const crtRule = ruleOf("web");
const secureCrtTree = {
  groups: [
    {
      label: "R&D",
      groups: [{ label: "Empty", groups: [], hosts: [] }],
      hosts: [
        host("Default", "inner", {
          identity: login("007", " gehéim "),
          sshConfig: { port: 22 },
          identityFile: carriedKey,
        }),
      ],
    },
  ],
  hosts: [
    host("web", "web", {
      sshConfig: { port: 2222 },
      pfRules: [
        crtRule("Local", 5432, "db", 5433, { label: "db", bound_address: "10.0.0.1" }),
        crtRule("Dynamic", 1080, "", 0, { label: "socks" }),
        crtRule("Remote", 80, "localhost", 8080, { label: "back" }),
      ],
    }),
    host("second", "second", { sshConfig: { port: 22 }, identityFile: carriedKey }),
  ],
  snippets: [{ label: "Two lines", script: "a\rb\r" }],
  numberOfIgnoredForwards: 1,
};

const HEADER = "Groups,Label,Tags,Hostname/IP,Protocol,Port,Username,Password";
// In Windows-1252, as a spreadsheet saves it.
const csvFile = Buffer.from(
  `${HEADER}\r\nA/ B ,Caf\xe9 \x80,"x, y,", one ,mosh,,ann,"p,""w"\n\n A,,x,two,telnet,abc\n,say "hi",,three,SSH\nA,,z, \n`,
  "latin1",
);
const csvTree = {
  groups: [
    {
      label: "A",
      hosts: [host("two", "two", { tags: ["x"], telnetConfig: { port: 23 } })],
      groups: [
        {
          label: "B",
          groups: [],
          hosts: [
            host("Café €", "one", {
              tags: ["x", "y"],
              identity: login("ann", 'p,"w'),
              sshConfig: { port: 22, use_mosh: true },
            }),
          ],
        },
      ],
    },
  ],
  hosts: [host('say "hi"', "three", { tags: [] })],
  tags: ["x", "y"],
};

const files: [title: string, ImportName, file: string | Uint8Array, tree: Partial<RawEntities>][] = [
  ["a registry export in UTF-16", "putty", puttyFile, puttyTree],
  [
    "a registry export in UTF-8 with line feeds",
    "putty",
    puttyFile.toString("utf16le").replaceAll("\r", ""),
    puttyTree,
  ],
  ["MobaXterm with a master password", "mobaXTerm", mobaFile, mobaTree],
  ["MobaXterm encrypted as a whole", "mobaXTerm", `${sealed(mobaFile)}\n`, mobaTree],
  ["SecureCRT with a passphrase", "secureCrt", secureCrtFile, secureCrtTree],
  ["CSV with quoted commas", "csv", csvFile, csvTree],
];

for (const [title, importName, file, tree] of files) {
  test(`${title} gives its tree, and cut off anywhere a tree or an import error`, async () => {
    assert.deepEqual(await read(importName, file, PASSPHRASE), rawEntitiesOf(tree));
    const bytes = Buffer.from(file);
    for (let length = 0; length < bytes.length; length += 7) {
      await read(importName, bytes.subarray(0, length), PASSPHRASE).then(
        (cutOff) => assert.doesNotMatch(JSON.stringify(cutOff), /null|"address":""/),
        (error) => assert.match(error.name, /^(UnsupportedFileFormat|NoEntitiesError|InvalidPassphrase)$/),
      );
    }
  });
}

test("without the right passphrase, passwords stay encrypted and marked", async () => {
  const passwordsOf = (tree: RawEntities) =>
    flattenRawEntities(tree).hosts.flatMap(({ identity }) => identity.password ?? []);
  for (const passphrase of [undefined, "wrong"]) {
    const marks = passwordsOf(await read("mobaXTerm", mobaFile, passphrase)).map(
      (each) => each.decryptionAlgorithm,
    );
    assert.deepEqual(marks, Array(4).fill("MobaXterm"));
    assert.deepEqual(passwordsOf(await read("secureCrt", secureCrtFile, passphrase)), [
      {
        value: encryptForSecureCrt(" gehéim ", PASSPHRASE).slice(3),
        encoding: "hex",
        decryptionAlgorithm: "SecureCRT",
      },
    ]);
    await assert.rejects(read("mobaXTerm", sealed(mobaFile), passphrase), { name: "InvalidPassphrase" });
  }
});

test("a damaged SecureCRT password is not taken for an opened one", async () => {
  // The first block of the cipher holds the length and stays whole, so only the digest can tell.
  const stored = encryptForSecureCrt("a password of more than one block", "");
  const damaged = stored.slice(0, 35) + "0".repeat(32) + stored.slice(67);
  const file = secureCrtExport({ Sessions: { web: { Hostname: "web", "Password V2": damaged } } });
  const [{ identity }] = (await read("secureCrt", file)).hosts as [RawHost];
  assert.equal(identity.password?.decryptionAlgorithm, "SecureCRT");
});

test("hosts that share a key file still share it in the window", async () => {
  const tree = decode(encode(await read("secureCrt", secureCrtFile))) as RawEntities;
  assert.equal(flattenRawEntities(tree).identityFiles.length, 1);
});

test("a file from which nothing can be imported says why, and quotes nothing", async (t) => {
  useTestEnvironment(t);
  const cases: [ImportName, string | Uint8Array, string][] = [
    ["ssh", "", "NoEntitiesError"],
    ["ssh", 'Host a\n User "secret\n', "UnsupportedFileFormat"],
    ["ssh", "Host a\0", "UnsupportedFileFormat"],
    [
      "ssh",
      Buffer.concat([Buffer.from("Host a\n"), Buffer.alloc(50 * 2 ** 20, "#")]),
      "UnsupportedFileFormat",
    ],
    ["csv", `${HEADER},Notes\n,,,a`, "NoEntitiesError"],
    ["csv", `${HEADER}\n,,,a\nA,secret`, "UnsupportedFileFormat"],
    ["secureCrt", "<Other/>", "NoEntitiesError"],
    ["secureCrt", secureCrtFile.replace("</VanDyke>", ""), "UnsupportedFileFormat"],
    ["mobaXTerm", "[PortForwarding]\n0.a=Local;u@h:22;d:1;2", "UnsupportedFileFormat"],
  ];
  for (const [importName, file, name] of cases)
    await assert.rejects(read(importName, file), { name, message: "", fileExtension: ".x" });
});

test("on Windows, PuTTY's sessions come from the registry and leave no file behind", async (t) => {
  const { userDataPath: root } = useTestEnvironment(t, { platform: "win" });
  const program = join(root, "System32/reg.exe");
  writeFiles(root, {
    sessions: puttyFile,
    "System32/reg.exe": `#!/bin/sh\nprintf '%s\\n' "$@" > ${root}/arguments\ncp ${root}/sessions "$3"`,
  });
  chmodSync(program, 0o755);
  process.env.SystemRoot = root;
  assert.deepEqual(await doParse({ importName: "putty" }), rawEntitiesOf(puttyTree));
  const [command, key, file] = readFileSync(join(root, "arguments"), "utf8").split("\n");
  assert.deepEqual([command, key], ["export", "HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions"]);
  assert.equal(existsSync(file!), false);

  writeFiles(root, { "System32/reg.exe": "#!/bin/sh\nexit 1" });
  await assert.rejects(doParse({ importName: "putty" }), { name: "NoEntitiesError" });
  await assert.rejects(doParse({ importName: "ssh" }), { name: "UnsupportedFileFormat" });
});
