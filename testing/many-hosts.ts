import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import type { Store } from "../background-process/src/storage/store.ts";

const HOSTS_IN_GROUP = 10;

/** Hosts as people have them: a few fields of their own, a login, a tag, and a group that says the rest. */
export async function saveManyHosts(store: Store, hostCount: number): Promise<void> {
  const saves: Promise<void>[] = [];
  store.database.transaction(() => {
    let group = new Group();
    for (let number = 0; number < hostCount; number++) {
      if (number % HOSTS_IN_GROUP === 0) {
        const ssh_config = { port: 2200, identity: { is_visible: false, username: "admin" } };
        group = new Group({ label: `group ${number}`, ssh_config });
        saves.push(store.setGroup(group));
      }
      saves.push(store.setHost(makeHost(number, group)));
    }
  });
  await Promise.all(saves);
}

function makeHost(number: number, group: Group): Host {
  return new Host({
    address: `host-${number}.example`,
    label: `Host ${number}`,
    os_name: "debian",
    group,
    tags: ["production"],
    ssh_config: { identity: { is_visible: false, username: "root", password: `password ${number}` } },
  });
}
