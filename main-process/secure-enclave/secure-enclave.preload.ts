/*
 * Plays all roles of the Secure Enclave test inside the real program and prints what happens as
 * marked lines of JSON. The script name decides the role: the main process has functions of its
 * enclave binding replaced, and the two other processes send requests once they are linked to it.
 * They take turns through a device setting, which orders the requests, and through keys labelled
 * as touches, each of which releases one signature.
 */
import { createSign, createVerify, generateKeyPairSync } from "node:crypto";
import { type SepKey, sep } from "#native/libvellmar/sep.ts";
import type { UtilityProcesses } from "#shared/bridge-modules.ts";
import { SECURE_ENCLAVE_MODULE, UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { DeviceSettings, deviceSettings } from "#shared/device-settings/device-settings.ts";
import type { Link } from "#shared/link/link.ts";
import type { SecureEnclaveModule } from "#shared/secure-enclave/secure-enclave-operations.ts";
import { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";

// Preloaded into the program's processes. The main process gets a fake enclave with keys in memory, which signs on
// a simulated touch; the background process and the FIDO process ask it for signatures.

export const REPORT_MARK = "secure enclave: ";
/**
 * JSON escapes line breaks, so each report stays on one line and the test can split the output by
 * lines.
 */
const report = (...facts: unknown[]) => console.log(REPORT_MARK + JSON.stringify(facts));

const script = process.argv[1] ?? "";
// This runs before the constants below are initialised, so the functions called here may use them
// only in later callbacks.
if (script.endsWith("main.ts")) provideMemoryEnclave();
if (script.endsWith("start-background.ts")) onceConnected(askFromBackground);
if (script.endsWith("fido-process.ts")) onceConnected(askFromFidoProcess);

/** Creating a key with this label simulates the user's finger on the sensor. */
const TOUCH = "touch";
/** The device setting with which the FIDO process signals that it has sent its request. */
const HAS_ASKED = "test_has_asked";

function provideMemoryEnclave(): void {
  const keys: SepKey[] = [];
  // Stands for the next touch. Each signature waits for it and then replaces it, so one touch
  // never releases two signatures.
  let finish = Promise.withResolvers<void>();
  sep.isSupported = async () => true;
  sep.fetchAllKeys = async () => keys;
  sep.generateNewKey = async ({ label }) => {
    if (label === TOUCH) finish.resolve();
    const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    const key: SepKey = {
      label,
      publicKey: publicKey.export({ type: "spki", format: "pem" }).toString(),
      async sign(data) {
        report("signs", String(Buffer.from(data)));
        await finish.promise;
        finish = Promise.withResolvers();
        report("has signed", String(Buffer.from(data)));
        return createSign("sha256").update(data).sign(privateKey);
      },
      remove: async () => keys.splice(keys.indexOf(key), 1),
    };
    // Touches stay out of the list, so "laptop" is its only key and the list is empty after the
    // removal.
    if (label !== TOUCH) keys.push(key);
    return key;
  };
}

function onceConnected(ask: (enclave: SepKeyService, main: Link) => Promise<void>): void {
  // Shadows the method on this one instance, hence the call through the prototype. Requests can
  // start only here, where the link to the main process is at hand.
  deviceSettings.follow = (main, texts) => {
    DeviceSettings.prototype.follow.call(deviceSettings, main, texts);
    void ask(new SepKeyService(main.use<SecureEnclaveModule>(SECURE_ENCLAVE_MODULE)), main);
  };
}

const messageOf = (work: Promise<unknown>) => work.then(String, ({ message }) => message);

async function askFromBackground(enclave: SepKeyService, main: Link): Promise<void> {
  // Listens before the FIDO process is requested, so its signal cannot be missed.
  const fidoProcessAsks = new Promise<void>((resolve) => {
    deviceSettings.onChange(({ key }) => key === HAS_ASKED && resolve());
  });
  const publicKey = await enclave.generateNewKey("laptop");
  const first = enclave.signData(Buffer.from("first"), publicKey);
  void main.use<UtilityProcesses>(UTILITY_PROCESSES_MODULE).requestFidoProcess();
  // Without this wait, "third" could enter the queue ahead of "second".
  await fidoProcessAsks;
  const third = enclave.signData(Buffer.from("third"), publicKey);
  // "first" has left the queue and waits for a touch, so its cancellation gives false; "third" is
  // still queued and gives true.
  report("cancels", await first.cancel(), await third.cancel());

  await enclave.generateNewKey(TOUCH);
  report(
    "first",
    createVerify("sha256")
      .update("first")
      .verify(publicKey, await first.promise),
  );
  // This touch releases "second", after which the queue reaches the cancelled "third" and rejects
  // it.
  await enclave.generateNewKey(TOUCH);
  report("third", await messageOf(third.promise));

  const existed = await enclave.checkKeyExists(publicKey);
  await enclave.removeKey(publicKey);
  report("removed", existed, await enclave.checkKeyExists(publicKey), await enclave.getAllKeys());
  report("lost key", await messageOf(enclave.signData(Buffer.from("late"), publicKey).promise));
  report("misuse", await messageOf(enclave.invoke("DESTROY" as "GENERATE", "")));
}

async function askFromFidoProcess(enclave: SepKeyService): Promise<void> {
  const [key] = await enclave.getAllKeys();
  const second = enclave.signData(Buffer.from("second"), key!.publicKey);
  deviceSettings.setItem(HAS_ASKED, "true");
  report(
    "second",
    createVerify("sha256")
      .update("second")
      .verify(key!.publicKey, await second.promise),
  );
}
