// Measures sync speed and the cloud service's memory as ratios within one run: node bench/sync.ts

import { saveManyHosts } from "#testing/many-hosts.ts";
import { TestDevice } from "../background-process/src/account/test-account.ts";
import type { Store } from "../background-process/src/storage/store.ts";
import { BenchService } from "./support/bench-service.ts";
import { compare, judge } from "./support/judge.ts";

const HOST_COUNT = 20_000;
const SMALL_COUNT = 200;
const FIRST_SYNC_ROUNDS = 3;
const CHANGE_ROUNDS = 51;
const EARLY_SYNC_COUNT = 100;
const SYNC_COUNT = 1000;

const cleanUps: (() => unknown)[] = [];
const run = { after: (cleanUp: () => unknown) => void cleanUps.push(cleanUp) };

/** Starts the first device of an account with this many hosts. */
async function startAccount(service: BenchService, hostCount: number): Promise<TestDevice> {
  const device = await TestDevice.start(run, `${hostCount} hosts`, service);
  await device.signUp();
  await saveManyHosts(device.facade.store as Store, hostCount);
  await device.sync();
  return device;
}

async function changeOneHost({ facade }: TestDevice): Promise<void> {
  const store = facade.store as Store;
  const [first] = store.collections.hosts.models.take(1);
  const host = store.getHost(first!.attributes)!;
  host.label = `changed ${performance.now()}`;
  await store.setHost(host);
}

async function judgeFirstSync(service: BenchService): Promise<void> {
  const makeDevices = async (name: string) => {
    const devices: TestDevice[] = [];
    for (let round = 0; round < FIRST_SYNC_ROUNDS; round++) {
      const device = await TestDevice.start(run, `${name} ${round}`, service);
      await device.signIn();
      devices.push(device);
    }
    return devices;
  };
  const [empty, savers] = [await makeDevices("empty"), await makeDevices("saving")];
  const { api, auth, synchronization } = savers[0]!.facade;
  const answer = await api.getDataSync({});
  // Whether keys and identities are synced is one of the user's settings.
  await synchronization.userSettings.sync(undefined, api.sessionSignal);
  const options = (await synchronization.getSyncOptions(await auth.updateUserProfile()))!;
  const times = await compare(
    () => empty.pop()!.sync(),
    () => savers.pop()!.facade.synchronization.gotBulkData(answer, options),
    { roundCount: FIRST_SYNC_ROUNDS },
  );
  judge("a first sync of 20,000 hosts, against decrypting and saving the answer", times, 2);
}

async function judgeMemory(): Promise<void> {
  const service = await BenchService.start(run);
  const device = await startAccount(service, SMALL_COUNT);
  const inspector = await service.inspect();
  const syncs = async (count: number) => {
    for (let done = 0; done < count; done++) {
      await changeOneHost(device);
      await device.sync();
    }
    return (await inspector.memoryUsed()) / 1e6;
  };
  const early = await syncs(EARLY_SYNC_COUNT);
  const late = await syncs(SYNC_COUNT - EARLY_SYNC_COUNT);
  inspector.close();
  judge("the service's memory after 1,000 syncs, against 100", [late, early], 1.1, "MB");
}

const service = await BenchService.start(run);
const large = await startAccount(service, HOST_COUNT);
const small = await startAccount(await BenchService.start(run), SMALL_COUNT);
const prepare = async () => {
  for (const device of [small, large]) await changeOneHost(device);
};
judge(
  "a sync of one changed host among 20,000, against 200",
  await compare(
    () => large.sync(),
    () => small.sync(),
    { roundCount: CHANGE_ROUNDS, prepare },
  ),
  3,
);
await judgeFirstSync(service);
await judgeMemory();
for (const cleanUp of cleanUps.reverse()) await cleanUp();
process.exit();
