/*
 * Starts two programs, one filled with 2,000 keys and one with 100, and hands each pair of figures
 * to judge. The screen measurements run on both pages in turns, while generating a key and listing
 * FIDO devices use only the program with 100 keys. The steps run strictly one after another,
 * because they share the pages: the search needs the Keychain that the step before it left open.
 */
import { execFileSync } from "node:child_process";
import { basename } from "node:path";
import type { Page } from "playwright-core";
import { generateSshKey } from "#native/libvellmar/key-writer.ts";
import { FIDO2_MODULE } from "#shared/channels.ts";
import type { Fido2Module } from "#shared/fido/devices.ts";
import { connectIpcSocket } from "#shared/node/ipc-socket.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { HOSTS_TAB_ID, KEYCHAIN_TAB_ID, openTab } from "#shared/state/navigation.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { dispatchAll } from "#testing/forms.ts";
import { startOnKeychain, toolbarButton } from "#testing/keychain.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { Inspector } from "./support/inspector.ts";

// Compares generating a key with ssh-keygen, the Keychain with 2,000 keys against 100, and the FIDO process after 200
// listings against 20: node bench/keychain.ts

import { compareInTurns, workOf } from "./lists/screen-work.ts";
import { bench, cleanUp } from "./support/bench-host.ts";
import { compare, judge } from "./support/judge.ts";

const ROUNDS = 11;
const plainKey = { type: "ed", curve: "", comment: "", password: "" } as const;

/**
 * Plugged in before the programs start, because its path goes into the environment that they are
 * started with.
 */
const device = new SoftwareFidoDevice(bench);
await device.plugIn();
/**
 * Port 0 lets Node choose a free inspector port for each process, so that the processes of two
 * programs don't compete for one.
 */
const env = { VELLMAR_FIDO_DEVICES: device.path, NODE_OPTIONS: "--inspect-port=0" };
const started = await Promise.all([2000, 100].map(startWithKeys));
const pages = started.map(({ page }) => page);
const inBoth = <Result>(step: (page: Page) => Promise<Result>) => Promise.all(pages.map(step));

async function startWithKeys(count: number) {
  const { program, page } = await startOnKeychain(bench, { env });
  // Keys are saved in batches of 100, each awaited before the next: for 2,000 that makes 20
  // batches, labelled "Key 0" to "Key 1999". A count that is no multiple of 100 would be rounded
  // up, 150 to 200.
  for (let first = 0; first < count; first += 100) {
    const saves = Array.from({ length: 100 }, async (_, index) => {
      const entity = new SshKey({ label: `Key ${first + index}`, ...(await generateSshKey(plainKey)) });
      await saveRecord(page, "SET_SSHKEY", { entity });
    });
    await Promise.all(saves);
  }
  return { program, page };
}

const comingBack = await inBoth(async (page) => {
  // Only the step to the Keychain is measured. Leaving for the Hosts tab happens in the returned
  // function, before the measurement starts.
  const measure = await workOf(page, () => dispatchAll(page, [openTab(KEYCHAIN_TAB_ID)]));
  return async (round: number) => {
    await dispatchAll(page, [openTab(HOSTS_TAB_ID)]);
    return measure(round);
  };
});
judge("coming to the screen", await compareInTurns(comingBack, ROUNDS), 2);

// Every one of these searches matches all keys, which is the most work.
const keystrokes = await inBoth(async (page) => {
  await toolbarButton(page, "Open search").click();
  await page.keyboard.type("ke");
  // From "ke", an even round types "y" and the odd round after it deletes that again, so the text
  // doesn't grow with the rounds.
  return workOf(page, (round) => page.keyboard.press(round % 2 ? "Backspace" : "y"));
});
judge("a keystroke in the search", await compareInTurns(keystrokes, ROUNDS), 2);

const { program, page } = started[1]!;
/**
 * The options -a 100 and -N secret below give ssh-keygen the same number of rounds and the same
 * password, so both sides do the same key derivation.
 */
const keygenOptions = { ...plainKey, password: "secret", encoding: "aes256", rounds: 100 };
const generating = await compare(
  () => saveRecord(page, "GENERATE_KEY", { keygenOptions, entity: new SshKey({ label: "generated" }) }),
  () => makeSshKey(bench, "ed25519", "-a", "100", "-N", "secret"),
  { roundCount: 3 },
);
judge("generating a key with 100 rounds", generating, 2.5);

judge("the FIDO process after 200 listings", await measureListings(), 1.1, "MB");

async function measureListings(): Promise<[number, number]> {
  // The wizard starts the process and holds it; the listings are asked for over the address that it uses.
  const socket = page.waitForEvent("websocket");
  await toolbarButton(page, "FIDO2").click();
  // The last segment of the socket's address is the id under which a second connection reaches the
  // same process.
  const ipcId = basename((await socket).url());
  await page.getByRole("option", { name: "Test-Key" }).waitFor();
  useTestEnvironment(bench, { userDataPath: program.userDataPath });
  const fido2 = (await connectIpcSocket(ipcId)).use<Fido2Module>(FIDO2_MODULE);
  // Searches only the program's children, by their full command line. Exactly one may match:
  // without a match pgrep fails and execFileSync throws, and two lines of output would become NaN.
  const pid = Number(execFileSync("pgrep", ["-P", String(program.process.pid), "-f", "fido-process"]));
  const inspector = await Inspector.attach(program, pid);
  const memoryAfter = async (listings: number) => {
    for (let done = 0; done < listings; done++) await fido2.getDevicesInfo();
    return (await inspector.memoryUsed()) / 1e6;
  };
  const early = await memoryAfter(20);
  // The count goes on from the first 20, so this reading comes after 200 listings in the same
  // process.
  const late = await memoryAfter(180);
  inspector.close();
  return [late, early];
}

await cleanUp();
// Ends the run without waiting for handles that are still open, such as the connection made in
// measureListings.
process.exit();
