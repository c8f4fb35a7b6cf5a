import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import type { CloudMail, CloudServiceMessage, OwnCloudServiceModule } from "#shared/cloud/service-process.ts";
import { logger } from "#shared/logger/logger.ts";
import type { MainApplication } from "./application/main-application.ts";
import { openExternalLink } from "./windows/open-external-link.ts";

const script = join(import.meta.dirname, "../cloud-service/main.ts");
const STOP_PATIENCE_MS = 3000;

/** Runs the cloud service for this program alone, from the moment when its address is first asked for. */
export class OwnCloudService implements OwnCloudServiceModule {
  readonly #app: MainApplication;
  #process: ChildProcess | undefined;
  #address: Promise<string> | undefined;
  #ended: Promise<unknown> | undefined;

  constructor(app: MainApplication) {
    this.#app = app;
    app.shell.beforeExit(() => this.#stop());
  }

  async start(deadAddress?: string): Promise<string> {
    const isDead = deadAddress !== undefined && (await this.#address?.catch(() => undefined)) === deadAddress;
    if (isDead) await this.#ended;
    this.#address ??= this.#start();
    return this.#address;
  }

  async #start(): Promise<string> {
    const folder = join(this.#app.options.userDataPath, "cloud");
    // In a group of its own, an interrupt from the terminal reaches only us.
    const child = fork(script, ["--data", folder], { detached: true });
    this.#process = child;
    this.#ended = once(child, "exit");
    const address = new Promise<string>((resolve, reject) => {
      child.on("message", (message: CloudServiceMessage) => {
        if ("address" in message) resolve(message.address);
        else void this.#showMail(message.mail);
      });
      child.on("error", reject);
      child.on("exit", () => {
        this.#address = undefined;
        reject(new Error("The cloud service has ended before it could be reached."));
      });
    });
    return address;
  }

  /** There is no other inbox for what the program's own service sends. */
  async #showMail({ to, subject, text, link }: CloudMail): Promise<void> {
    const { shell } = this.#app;
    const buttons = link ? ["Open link", "Close"] : ["OK"];
    const box = { type: "info", title: `Mail to ${to}`, message: subject, detail: text, buttons } as const;
    try {
      const chosen = await showMessageBox(shell, box, { windowId: shell.focusedWindow?.id });
      if (link && chosen === 0) await openExternalLink(this.#app, { title: subject, url: link });
    } catch (error) {
      logger.exception("A mail of the cloud service could not be shown", error);
    }
  }

  async #stop(): Promise<void> {
    const child = this.#process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill("SIGTERM");
    const patience = setTimeout(() => child.kill("SIGKILL"), STOP_PATIENCE_MS);
    await this.#ended;
    clearTimeout(patience);
  }
}
