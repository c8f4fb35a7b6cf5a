import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import type { Init } from "#shared/records/base-entity.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { saveRecord, storedRecord } from "./connection-flow.ts";
import { ownUserName } from "./ssh-connection.ts";
import { makeSshKey, type Sshd, startSshd } from "./sshd.ts";
import { panesOf } from "./tab-bar.ts";

/** A server, and a key in the window's keychain that it lets in. */
export async function startServerWithKey(test: TestContext, page: Page, config: string[] = []) {
  const key = makeSshKey(test, "ed25519");
  const sshd = await startSshd(test, [`AuthorizedKeysFile ${key.file}.pub`, "PrintMotd no", ...config]);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const entity = new SshKey({ label: `key for ${sshd.port}`, private_key: key.privateKey });
  const ssh_key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", { entity });
  return {
    sshd,
    key,
    /** Saves a host that logs in there without a question, but for the one about its host key. */
    saveHost: (label: string, settings?: Init<SshConfigFields>) =>
      saveHostAt(page, label, sshd.port, { username: ownUserName, ssh_key }, settings),
  };
}

export async function saveHostAt(
  page: Page,
  label: string,
  port: number,
  login: object,
  settings: Init<SshConfigFields> = {},
): Promise<HostFields> {
  const ssh_config = { port, identity: { is_visible: false, ...login }, ...settings };
  const host = new Host({ label, address: "127.0.0.1", ssh_config });
  return storedRecord(page, "hosts", await saveRecord<HostFields>(page, "SAVE_HOST", { host }));
}

/** Stores a server's host key as a known one. */
export async function trustServer(
  page: Page,
  { port, hostKey }: Pick<Sshd, "port" | "hostKey">,
): Promise<void> {
  const known = new KnownHost({ hostnames: `[127.0.0.1]:${port}`, key: hostKey });
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "ADD_KNOWN_HOST", payload } as never),
    JSON.parse(JSON.stringify(known)),
  );
  await page.waitForFunction(
    (hostnames) =>
      storeForUi.store.getState().entities.knownHosts.some((each) => each.hostnames === hostnames),
    known.hostnames,
  );
}

/** Saves a workspace with a pane for each title, and opens it from a new tab. */
export async function openSavedWorkspace(
  page: Page,
  label: string,
  hosts: Record<string, HostFields>,
): Promise<void> {
  const workspaceTerminals = Object.entries(hosts).map(([title, host]) => ({
    label: title,
    host,
    protocol: "ssh" as const,
  }));
  const workspaceTemplate = new WorkspaceTemplate({ label, viewMode: "splitView", workspaceTerminals });
  await saveRecord(page, "SAVE_WORKSPACE_TEMPLATE", { workspaceTemplate });
  await page.keyboard.press("Control+T");
  await page
    .getByRole("listbox", { name: "Workspace templates" })
    .getByRole("option", { name: label })
    .dblclick();
  await panesOf(page)
    .nth(workspaceTerminals.length - 1)
    .waitFor();
}
