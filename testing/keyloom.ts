import { execFile } from "node:child_process";
import type { TestContext } from "node:test";
import { promisify } from "node:util";
import { generateSshKey } from "#native/libvellmar/key-writer.ts";
import { pack } from "#native/libvellmar/wire-format.ts";
import {
  markKeyloomSetupAsCompleted,
  regenerateKeyloomPasskeys,
  setupKeyloom,
} from "#shared/actions/keyloom.ts";
import type { Enclave } from "../background-process/src/keyloom/hardware-passkeys.ts";
import { watchKeyloom } from "../background-process/src/keyloom/watch-keyloom.ts";
import type { Teammate, TeamService } from "./team.ts";

export const wizard = { wizard_id: "test" };

export const noEnclave: Enclave = {
  isAvailable: async () => false,
  generateNewKey: () => Promise.reject(new Error("There is no Secure Enclave")),
  removeKey: () => Promise.reject(new Error("There is no Secure Enclave")),
};

export const makeEcdsaPublicKey = async () =>
  (await generateSshKey({ type: "ec", curve: "P-256", comment: "", password: "" })).public_key;

/** A public key as a security key makes it. Nothing can sign with it. */
export async function makeSecurityKeyLine(): Promise<string> {
  const type = "sk-ecdsa-sha2-nistp256@openssh.com";
  const point = Buffer.from((await makeEcdsaPublicKey()).split(" ")[1]!, "base64").subarray(-65);
  return `${type} ${pack(type, "nistp256", point, "ssh:").toString("base64")}`;
}

/** Recovers the account without its key pair, which costs the identity its CA key, and signs in again. */
export async function loseKeyPair(
  service: TeamService,
  { facade, device, email, login }: Teammate,
): Promise<void> {
  await facade.api.sendVerificationCode();
  const [security_token] = /\d{8}/.exec(service.readMails()[0]!.text)!;
  const { data } = await facade.auth.getDataFromNewPassword(login.password, true);
  const personal_keyset = { public_key: "", encrypted_private_key: "" };
  await facade.api.accountRecovery({ ...data, personal_keyset, objects: [], security_token });
  await device.signIn({ username: email });
}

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
