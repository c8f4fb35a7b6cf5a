import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import { Store } from "./store.ts";

// A child process for the test to kill. It saves records and prints, after each promise, what must be on disk. It
// exits by itself if the test never kills it.
setTimeout(() => process.exit(1), 60_000);
const [databasePath = "", logs = "", localKey = "", task = ""] = process.argv.slice(2);
const store = new Store({ databasePath }, new SessionLogCleaner(logs));
await store.initWithCryptor(new LocalCryptoSystem(localKey));
const tell = (text: string) => process.stdout.write(`${text}\n`);

async function saveTogether(): Promise<void> {
  const keychain = new Identity({
    is_visible: true,
    username: "keychain user",
    password: "keychain password",
  });
  await store.setIdentity(keychain);
  const proxy = { hostname: "proxy.example", identity: { is_visible: false, password: "proxy password" } };
  const group = new Group({ label: "group label", ssh_config: { port: 2200, identity: keychain, proxy } });
  await store.setGroup(group);
  const jump = new Host({ address: "jump.example" });
  await store.setHost(jump);
  const host = new Host({
    label: "host label",
    address: "host.example",
    group,
    tags: ["tag one", "tag two"],
    ssh_config: {
      identity: { is_visible: false, username: "hidden user", password: "hidden password" },
      host_chain: { hosts_chain: [jump] },
    },
  });
  await store.setHost(host);
  tell("saved");
}

/** Every part of the host carries the same number, so that the test can tell whether it was saved completely. */
function hostOf(number: number, former?: Host): Host {
  const mark = String(number);
  const proxy = { hostname: mark, identity: { is_visible: false, username: mark } };
  const ssh_config = { port: number, proxy, identity: { is_visible: false, username: mark, password: mark } };
  return new Host({ ...former, label: mark, address: mark, tags: [mark], ssh_config });
}

async function changeWithoutEnd(): Promise<never> {
  for (let number = 1; ; number++) {
    const hosts = store.getHosts();
    if (hosts.length > 5) await store.deleteHosts(hosts.slice(0, 2));
    else await store.setHost(hostOf(number, number % 3 === 0 ? hosts[0] : undefined));
    tell(String(number));
  }
}

if (task === "save") await saveTogether();
else await changeWithoutEnd();
