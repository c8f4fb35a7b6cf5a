// Measures the speed and memory of records as ratios within one run: node bench/records.ts
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Init } from "#shared/records/base-entity.ts";
import type { GroupFields } from "#shared/records/group.ts";
import type { Host, HostFields } from "#shared/records/host.ts";
import { hostsFromPlain } from "#shared/records/hosts-from-plain.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";
import { judge } from "./support/judge.ts";

const HOST_COUNT = 10_000;
const GROUP_COUNT = 1_000;
const GROUP_DEPTH = 5;
const ROUNDS = 15;

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

type PlainHosts = Init<HostFields>[];

/** The topmost group has the values that a host resolves; the levels between only have settings of their own. */
function plainConfig(id: number, isRoot: boolean): Init<SshConfigFields> {
  return {
    local_id: id,
    id,
    port: isRoot ? 2200 : null,
    charset: isRoot ? "ISO-8859-1" : null,
    color_scheme: "nord dark",
    identity: {
      local_id: id,
      id,
      is_visible: false,
      username: isRoot ? `user-${id}` : null,
      password: `password-${id}`,
      ssh_key: isRoot ? { local_id: id, id, label: `key-${id}`, private_key: `private-${id}` } : null,
    },
  };
}

function plainGroup(number: number, depth: number): Init<GroupFields> {
  const id = depth * GROUP_COUNT + number;
  return {
    local_id: id,
    id,
    label: `group-${id}`,
    ssh_config: plainConfig(id, depth === 1),
    parent_group: depth > 1 ? plainGroup(number, depth - 1) : null,
  };
}

function plainHosts(groupOf: (number: number) => Init<GroupFields>): PlainHosts {
  return Array.from({ length: HOST_COUNT }, (_, number) => ({
    local_id: number,
    id: number,
    address: `host-${number}.example`,
    label: `host-${number}`,
    tags: ["production"],
    ssh_config: plainConfig(number, false),
    group: groupOf(number % GROUP_COUNT),
  }));
}

function readAll(hosts: Host[]): number {
  let length = 0;
  for (const host of hosts) {
    const { port, charset, identity } = host.getMergedSshConfig();
    length += port + charset.length + identity.username.length + (identity.ssh_key?.private_key.length ?? 0);
  }
  return length;
}

/** Keeps the fastest of several rounds, since other load on the machine can only slow a round down. */
class Stopwatch {
  fastest = Number.POSITIVE_INFINITY;

  measure<Result>(work: () => Result): Result {
    const start = performance.now();
    const result = work();
    this.fastest = Math.min(this.fastest, performance.now() - start);
    return result;
  }
}

function memoryOf(build: () => unknown): number {
  collectGarbage();
  const before = process.memoryUsage().heapUsed;
  const built = build();
  collectGarbage();
  const used = process.memoryUsage().heapUsed - before;
  // Use the value once more, or it could be collected before it is measured.
  return built ? used : 0;
}

function run(title: string, plain: PlainHosts): void {
  const [cloning, building, reading] = [new Stopwatch(), new Stopwatch(), new Stopwatch()];
  for (let round = 0; round < ROUNDS; round++) {
    cloning.measure(() => structuredClone(plain));
    const hosts = building.measure(() => hostsFromPlain(plain));
    // Twice, because collecting the garbage from building slows down the first pass.
    reading.measure(() => readAll(hosts));
    reading.measure(() => readAll(hosts));
  }
  judge(`${title}: time to build, against structuredClone`, [building.fastest, cloning.fastest], 0.5);
  const [built, cloned] = [memoryOf(() => hostsFromPlain(plain)), memoryOf(() => structuredClone(plain))];
  judge(`${title}: memory, against structuredClone`, [built / 1e6, cloned / 1e6], 2.5, "MB");
  judge(`${title}: time to read, against building`, [reading.fastest, building.fastest], 1);
}

const groups = Array.from({ length: GROUP_COUNT }, (_, number) => plainGroup(number, GROUP_DEPTH));
run(
  "Hosts that each bring their own groups",
  plainHosts((number) => plainGroup(number, GROUP_DEPTH)),
);
run(
  "Hosts that share their groups",
  plainHosts((number) => groups[number]!),
);
