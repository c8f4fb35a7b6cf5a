import { execFile } from "node:child_process";
import type { TestContext } from "node:test";
import { promisify } from "node:util";
import {
  markKeyloomSetupAsCompleted,
  regenerateKeyloomPasskeys,
  setupKeyloom,
} from "#shared/actions/keyloom.ts";
import type { Enclave } from "../background-process/src/keyloom/hardware-passkeys.ts";
import { watchKeyloom } from "../background-process/src/keyloom/watch-keyloom.ts";
import type { Teammate } from "./team.ts";

export const wizard = { wizard_id: "test" };

export const noEnclave: Enclave = {
  isAvailable: async () => false,
  generateNewKey: () => Promise.reject(new Error("There is no Secure Enclave")),
  removeKey: () => Promise.reject(new Error("There is no Secure Enclave")),
};

/** Runs the background's Keyloom workflows on a device without a window. */
export function runKeyloom(
  test: Pick<TestContext, "after">,
  teammate: Teammate,
  enclave = noEnclave,
): Teammate {
  const task = teammate.device.runner.run(watchKeyloom, teammate.facade, enclave);
  test.after(() => task.cancel());
  return teammate;
}

/** A finished identity with this device's passkeys. */
export async function setUpKeyloom(teammate: Teammate, username: string): Promise<void> {
  await teammate.ask(setupKeyloom, { username, ...wizard });
  await teammate.ask(regenerateKeyloomPasskeys, wizard);
  await teammate.ask(markKeyloomSetupAsCompleted, wizard);
}

/** What `curl` gets from a public profile; `path` is a name, or a name and a type. */
export async function curlProfile({ address }: { address: string }, path: string): Promise<string> {
  const { stdout } = await promisify(execFile)("curl", [
    "-s",
    "--noproxy",
    "*",
    `${address}/keyloom/${path}`,
  ]);
  return stdout;
}
