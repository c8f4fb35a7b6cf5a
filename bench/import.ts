// Compares reading a configuration with ssh -G, importing 10,000 hosts with 1,000, a tick among 10,000 rows with one
// among 100, and a pull that finds nothing new with the first: node bench/import.ts

import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { syncGroupWithCloud } from "#shared/actions/clouds.ts";
import { importEntities } from "#shared/actions/entities.ts";
import { parseImportSource } from "#shared/actions/import.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { endpoints } from "#shared/endpoints.ts";
import { invariant } from "#shared/invariant.ts";
import { Group } from "#shared/records/group.ts";
import { PERSONAL_VAULT_TARGET_STATE } from "#shared/records/vault.ts";
import { cloudConfigOf, makeMachines, startCloudServers } from "#testing/cloud-servers.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { showHosts } from "#testing/hosts-screen.ts";
import { importFace, pressInFace, startImportFrom } from "#testing/import-dialog.ts";
import { writeFiles } from "#testing/import-files.ts";
import { startProgram } from "#testing/program.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { TestDevice } from "../background-process/src/account/test-account.ts";
import { startTestCloud } from "../background-process/src/api/test-cloud.ts";
import { serveCloudRequests } from "../background-process/src/clouds/cloud-requests.ts";
import { doParse } from "../background-process/src/import/do-parse.ts";
import { serveImportRequests } from "../background-process/src/import/import-requests.ts";
import { startRecordRequests } from "../background-process/src/records/test-requests.ts";
import { compareInTurns, workOf } from "./lists/screen-work.ts";
import { bench, cleanUp } from "./support/bench-host.ts";
import { compare, judge } from "./support/judge.ts";

const { userDataPath: folder } = useTestEnvironment(bench);
const key = makeSshKey(bench, "ed25519");

function configurationOf(hostCount: number): string {
  const blocks = Array.from({ length: hostCount }, (_, n) => {
    const extras = n % 10 === 9 ? `  ProxyJump host-0\n  LocalForward ${10_000 + n} db:5432\n` : "";
    return `Host host-${n}\n  HostName 10.0.${n >> 8}.${n & 255}\n  User user${n % 7}\n  Port 2222\n${extras}`;
  });
  return `${blocks.join("\n")}\nHost host-1*\n  ForwardAgent yes\n\nHost *\n  IdentityFile ${key.file}\n`;
}
const inputOf = (hostCount: number) => ({
  importName: "ssh" as const,
  rawInput: Buffer.from(configurationOf(hostCount)),
});
const [small, large] = [inputOf(1000), inputOf(10_000)];

writeFiles(folder, { config: small.rawInput });
function askOpenSsh() {
  // `-G` prints the options that apply to a host without connecting. Each run starts a new process
  // and reads the whole file of 1,000 hosts.
  for (let run = 0; run < 10; run++)
    execFileSync("ssh", ["-G", "-T", "-F", join(folder, "config"), `host-${run}`]);
}
judge("reading 1,000 hosts, against ten runs of ssh -G", await compare(() => doParse(small), askOpenSsh), 1);

/** Each import gets an empty store. */
const importInto = async (input: typeof small) => {
  // The store is set up before the function is returned, so just the parsing and saving are timed.
  const { ask } = await startRecordRequests(bench, serveImportRequests);
  return async () => {
    const entities = await ask(parseImportSource, input);
    const request = { wizardID: "", entities, group: null, targetState: PERSONAL_VAULT_TARGET_STATE };
    // An import that saves fewer hosts than it has read stops the run, instead of passing as a
    // fast one.
    invariant((await ask(importEntities, request)).numberOfHosts === entities.hosts.length);
  };
};
/**
 * Filled anew for each round. The functions given to `compare` look the imports up when they run,
 * so they get the fresh stores.
 */
let imports: (() => Promise<void>)[] = [];
const prepare = async () => {
  imports = [await importInto(large), await importInto(small)];
};
const importing = await compare(
  () => imports[0]!(),
  () => imports[1]!(),
  { roundCount: 3, prepare },
);
// Ten times the hosts may take twelve times as long, which leaves little room for work that grows
// faster than the list.
judge("reading and saving 10,000 hosts, against 1,000", importing, 12);

const cloud = await startCloudServers(bench);
cloud.machines = makeMachines(2000);
// Changes the shared object in place, so that modules which have already imported it reach the
// test servers too. This has to come before the first pull.
Object.assign(endpoints.clouds, cloud.addresses);
const { facade, runner } = await TestDevice.start(bench, "device", await startTestCloud(bench));
runner.run(serveCloudRequests, facade);
let group: Group;
/**
 * Reads `group` when it is called. Both pulls of a round therefore concern the same new group: the
 * first brings in its 2,000 machines, the second finds them there.
 */
const pull = () => dispatchRequest(runner, syncGroupWithCloud, { group });
const [first, unchanged] = await compare(pull, pull, {
  roundCount: 5,
  async prepare() {
    group = new Group({ label: "droplets", cloud_config: cloudConfigOf("digitalOcean") });
    await facade.store.setGroup(group);
  },
});
// Five rounds with a new group each make 10,000 hosts. More would mean that a second pull had
// added duplicates, fewer that a first pull had been incomplete.
invariant(facade.store.hostsRepository.length === 5 * 2000);
judge("pulling 2,000 unchanged droplets, against the first pull", [unchanged, first], 0.33);

const ticks = [];
// Both programs stay open until the end, so that their ticks can be measured in turns. Each has
// its own home folder and so finds its own configuration.
for (const hostCount of [10_000, 100]) {
  const HOME = temporaryFolder(bench);
  writeFiles(HOME, { ".ssh/config": configurationOf(hostCount) });
  const page = await (await startProgram(bench, { env: { HOME } })).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await showHosts(page);
  await startImportFrom(page, "~/.ssh");
  await pressInFace(page, "Import selection", "Hosts");
  // Playwright matches part of a name, so the colon keeps host-10 and the like out. The element is
  // looked up once, which keeps the search among the rows out of the measured work.
  const box = await importFace(page, "Import selection")
    .getByRole("checkbox", { name: "host-1:" })
    .elementHandle();
  // Clicks from within the page, without Playwright's own checks and mouse movement. Each call
  // flips the box, so ticking and unticking alternate.
  ticks.push(await workOf(page, () => box.evaluate((input: HTMLElement) => input.click())));
}
judge("ticking a row among 10,000, against 100", await compareInTurns(ticks, 21), 2);

await cleanUp();
