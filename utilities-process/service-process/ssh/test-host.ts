import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { ExecAnalytics } from "#shared/connecting/exec-analytics.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { testHost } from "#testing/ssh-connection.ts";
import { makeSshKey, type Sshd, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { SessionLogRegistry } from "../session-log/session-log-registry.ts";
import { SshServiceProvider } from "./ssh-service-provider.ts";
import type { SshServices } from "./ssh-services.ts";

/** The provider as the service host makes it, on a machine without security keys. */
export function makeSshProvider(t: TestContext, services: Partial<SshServices> = {}): SshServiceProvider {
  useTestEnvironment(t);
  const provider = new SshServiceProvider({
    sessionLogs: new SessionLogRegistry(),
    services: {
      execAnalytics: new ExecAnalytics({ send() {} }),
      securityKeys: {
        fido2Sign: () => Promise.reject(new Error("No security key")),
        removeSign: async () => {},
      },
      getKeepaliveInterval: () => 0,
      ...services,
    },
  });
  t.after(() => provider.closeAllServices());
  return provider;
}

/** An sshd that lets root in with a key, and the host record with that key. */
export async function startTestHost(t: TestContext, config: string[] = [], furtherKeys: string[] = []) {
  const { publicKey, privateKey } = makeSshKey(t, "ed25519");
  const authorizedKeys = join(temporaryFolder(t), "authorized-keys");
  writeFileSync(authorizedKeys, [publicKey, ...furtherKeys, ""].join("\n"));
  const sshd = await startSshd(t, [...config, `AuthorizedKeysFile ${authorizedKeys}`]);
  const host = testHost(sshd.port, { identity: { ssh_key: { private_key: privateKey } } });
  return { sshd, host, privateKey, publicKey };
}

/** Waits until the server has no connection left. */
export async function untilNobodyIsLoggedIn({ pid }: Sshd): Promise<void> {
  while (readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8") !== "") await delay(20);
}
