import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { connect, createServer } from "node:net";
import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import { type Program, type ProgramOptions, startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";

/** The failure payload of a request. */
interface RequestFailure {
  status: number;
  message: string;
  reason?: string;
}

/** The real program of one user on one device. */
export interface Device {
  program: Program;
  page: Page;
  /** Sends a request as a view would. Rejects with the request's failure. */
  ask<Result = unknown>(name: string, payload?: unknown): Promise<Result>;
  /** Resolves to the request's failure; the request must fail. */
  failure(name: string, payload?: unknown): Promise<RequestFailure>;
  /** Waits until the windows show these hosts, and no others. */
  showsHosts(...labels: string[]): Promise<void>;
  isSigningIn(): Promise<boolean>;
}

/** Starts the program against a service that runs somewhere else. */
export async function startDevice(
  t: TestContext,
  service: { address: string } | undefined,
  options: ProgramOptions = {},
): Promise<Device> {
  const env = { ...(service && { BACKEND_URL: service.address }), ...options.env };
  const program = await startProgram(t, { ...options, env });
  const page = await program.window(3);
  const device: Device = {
    program,
    page,
    async ask(name, payload) {
      const outcome = await requestInPage(page, name, payload);
      if ("result" in outcome) return outcome.result as never;
      throw Object.assign(new Error(`${name} has failed: ${JSON.stringify(outcome)}`), outcome);
    },
    async failure(name, payload) {
      const outcome = await requestInPage(page, name, payload);
      if ("failure" in outcome) return outcome.failure as RequestFailure;
      throw new Error(`${name} has not failed as it should: ${JSON.stringify(outcome)}`);
    },
    async showsHosts(...labels) {
      await page.waitForFunction((expected) => {
        const { hosts } = storeForUi.store.getState().entities;
        return String(hosts.map(({ label }) => label).sort()) === expected;
      }, String(labels.sort()));
    },
    isSigningIn: () =>
      page.evaluate(() =>
        storeForUi.store.getState().dialogs.some(([, { name }]) => name === "SignInScreen"),
      ),
  };
  return device;
}

/** Resolves once the program is usable or the user has been asked to sign in. */
export async function settled({ page }: Device): Promise<void> {
  await page.waitForFunction(() => {
    const { authorized, dialogs } = storeForUi.store.getState();
    return authorized || dialogs.some(([, { name }]) => name === "SignInScreen");
  });
}

/** A proxy in front of the service that records every byte. */
export async function recordTraffic(t: TestContext, { address }: { address: string }) {
  const chunks: Buffer[] = [];
  const server = createServer((client) => {
    const service = connect(Number(new URL(address).port), "127.0.0.1");
    for (const [from, to] of [
      [client, service],
      [service, client],
    ] as const) {
      from.on("data", (chunk) => chunks.push(chunk));
      from.on("error", () => to.destroy());
      from.pipe(to);
    }
  }).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    read: () => Buffer.concat(chunks).toString("latin1"),
  };
}
