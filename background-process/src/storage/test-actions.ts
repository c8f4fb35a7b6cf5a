import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import type { Store } from "./store.ts";
import { TEAM_VAULT } from "./test-device.ts";

export const makeHost = (label: string, group: Group | null = null) =>
  new Host({
    label,
    address: "192.0.2.1",
    group,
    tags: ["eu"],
    ssh_config: {
      port: 2222,
      identity: { is_visible: false, username: "root", password: "secret of a host" },
    },
  });

/** A seeded random generator, so that a failure can be reproduced. */
export function drawNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x9e3779b9) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** Performs a random action that a user could take at any time. */
export async function actAtRandom(
  store: Store,
  draw: (below: number) => number,
  { isInTeam = true } = {},
): Promise<void> {
  const pick = <Kind>(list: readonly Kind[]): Kind | undefined => list[draw(list.length)];
  const [host, group, otherGroup] = [
    pick(store.getHosts())?.clone(),
    pick(store.getGroups()),
    pick(store.getGroups()),
  ];
  const label = `${draw(1_000_000)}`;
  const actions = [
    () => store.setGroup(new Group({ label, parent_group: group, ssh_config: { port: draw(1000) } })),
    () => store.setHost(makeHost(label, group)),
    () => store.setHost(makeHost(label, group)),
    () => host && store.setHost(host.clone({ label })),
    () => host && store.setHost(host.clone({ group })),
    () => host && store.setHost(host.clone({ ssh_config: { port: draw(2) ? draw(1000) : null } })),
    () => host && store.setHost(host.clone({ ssh_config: { ...host.ssh_config, port: null } })),
    () =>
      host &&
      isInTeam &&
      store.setHost(host.clone({ ...TEAM_VAULT, credentials_mode: "credentials_sharing", group: null })),
    () =>
      host && store.setHost(host.clone({ is_shared: false, encrypted_with: null, credentials_mode: null })),
    () => group && otherGroup && store.setGroup(group.clone({ parent_group: otherGroup })),
    () => host && store.deleteHosts([host]),
    () => group && draw(3) === 0 && store.deleteGroup(group),
  ];
  await actions[draw(actions.length)]!();
}
