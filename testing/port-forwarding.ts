import { execFile } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { TestContext } from "node:test";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { PortForwardingRule, type PortForwardingRuleFields } from "#shared/records/port-forwarding-rule.ts";
import { saveRecord } from "./connection-flow.ts";
import { freePort } from "./free-port.ts";
import { card } from "./lists.ts";
import { startProgram } from "./program.ts";

export async function openForwardingScreen(page: Page): Promise<void> {
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await page.getByRole("navigation").getByText("Port Forwarding").click();
  await page.getByRole("button", { name: "New forwarding" }).waitFor();
}

export async function startOnForwardingScreen(test: TestContext, userDataPath?: string) {
  const program = await startProgram(test, { userDataPath });
  const page = await program.window(3);
  await openForwardingScreen(page);
  return { program, page };
}

/** Stores a Local rule on a free port, unless the fields say otherwise. */
export async function saveRule(page: Page, label: string, host: HostFields, fields: object) {
  const local_port = await freePort();
  const rule = new PortForwardingRule({
    pf_type: "Local Rule",
    hostname: "127.0.0.1",
    local_port,
    label,
    host,
    ...fields,
  });
  const stored = await saveRecord<PortForwardingRuleFields>(page, "SAVE_PORT_FORWARDING_RULE", rule);
  return { ...stored, port: stored.local_port! };
}

export const storedRules = (page: Page) =>
  page.evaluate(() => storeForUi.store.getState().entities.portForwardingRules);

export const runningMark = (page: Page, label: string) =>
  card(page, label).getByRole("img", { name: "Connected" });

export async function startRule(page: Page, label: string): Promise<void> {
  await card(page, label).dblclick();
  await runningMark(page, label).waitFor();
}

const digestOf = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

/** A web server with one large file, and a check that curl gets all of it through a tunnel. */
export async function startDownloadServer(test: TestContext, megabytes: number) {
  const content = randomBytes(megabytes * 1024 * 1024);
  const server = createServer((_request, response) => response.end(content)).listen(0, "127.0.0.1");
  test.after(() => server.close().closeAllConnections());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  async function arrivesWhole(...args: string[]): Promise<boolean> {
    const options = {
      encoding: "buffer",
      maxBuffer: 2 * content.length,
      env: { PATH: process.env.PATH },
    } as const;
    const { stdout } = await promisify(execFile)("curl", ["--silent", "--show-error", ...args], options);
    return digestOf(stdout) === digestOf(content);
  }
  return {
    port,
    throughPort: (opened: number) => arrivesWhole(`http://127.0.0.1:${opened}/`),
    throughProxy: (proxy: number) =>
      arrivesWhole("--socks5-hostname", `127.0.0.1:${proxy}`, `http://127.0.0.1:${port}/`),
  };
}
