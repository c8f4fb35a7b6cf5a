// Judges moves and copies between vaults on a real store: node bench/transfer.ts
import { Group } from "#shared/records/group.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { LocalCryptoSystem } from "../background-process/src/encryption/local-crypto-system.ts";
import { makeHost } from "../background-process/src/storage/test-actions.ts";
import { openStore, storeFolder, TEAM_VAULT } from "../background-process/src/storage/test-device.ts";
import { analyzeTransferConflicts } from "../background-process/src/vaults/transfer/analyze-transfer-conflicts.ts";
import {
  type TransferContext,
  TransferTarget,
} from "../background-process/src/vaults/transfer/transfer-context.ts";
import { TransferCopiesStore } from "../background-process/src/vaults/transfer/transfer-copies-store.ts";
import {
  copyRelatedEntities,
  transferEntities,
} from "../background-process/src/vaults/transfer/transfer-entities.ts";
import { bench, cleanUp } from "./support/bench-host.ts";
import { compare, judge } from "./support/judge.ts";

/** A new store with a group, and the work of saving so many hosts in it. */
async function makeStore(hostCount: number) {
  const store = await openStore(
    bench,
    storeFolder(bench),
    new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey()),
  );
  const group = new Group({ label: "all" });
  await store.setGroup(group);
  const hosts = Array.from({ length: hostCount }, (_, number) => makeHost(`host ${number}`, group));
  const target = new TransferTarget({ ...TEAM_VAULT, credentials_mode: "credentials_sharing" }, null);
  const context: TransferContext = {
    store,
    target,
    copiesStorage: new TransferCopiesStore(),
    isSyncingKeys: true,
    canEdit: () => true,
  };
  const save = () =>
    store.changeRecords((writer) => {
      for (const host of hosts) writer.setHost(host);
    });
  return { context, group, hosts, save };
}

type Prepared = Awaited<ReturnType<typeof makeStore>>;

async function makeFilledStore(hostCount: number): Promise<Prepared> {
  const prepared = await makeStore(hostCount);
  await prepared.save();
  return prepared;
}

/** Each round gets two new stores. */
function compareOn(
  make: () => Promise<[Prepared, Prepared]>,
  work: (store: Prepared) => unknown,
  against = work,
) {
  let stores: [Prepared, Prepared];
  const prepare = async () => {
    stores = await make();
  };
  return compare(
    () => work(stores[0]),
    () => against(stores[1]),
    { roundCount: 3, prepare },
  );
}

const move = ({ group, context }: Prepared) => transferEntities([group], context);
const copy = ({ group, context }: Prepared) => copyRelatedEntities([group], context);

judge(
  "moving 2,000 hosts against saving them",
  await compareOn(
    async () => [await makeFilledStore(2000), await makeStore(2000)],
    move,
    ({ save }) => save(),
  ),
  4,
);
for (const [name, work] of Object.entries({ moving: move, copying: copy })) {
  const times = await compareOn(async () => [await makeFilledStore(4000), await makeFilledStore(2000)], work);
  judge(`${name} 4,000 hosts against 2,000`, times, 2.3);
}

async function prepareAnalysis(hostCount: number) {
  const { context, hosts } = await makeFilledStore(hostCount);
  const { store } = context;
  await store.changeRecords(() => {
    for (const host of hosts.slice(0, hostCount / 10))
      store.pfRulesRepository.save(new PortForwardingRule({ host }));
  });
  return () => {
    for (let count = 0; count < 200; count++) analyzeTransferConflicts([hosts[0]!], context);
  };
}
judge(
  "analysing one host among 20,000 against 200",
  await compare(await prepareAnalysis(20_000), await prepareAnalysis(200)),
  2,
);
await cleanUp();
