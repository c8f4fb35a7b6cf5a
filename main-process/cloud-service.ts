import { type ChildProcess, fork } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import type { MessageBox } from "#native/desktop-shell/message-box.ts";
import {
  type CloudMail,
  type CloudServiceMessage,
  type HandedConnection,
  type OwnCloudServiceAccess,
  type OwnCloudServiceModule,
  PROGRAM_KEY_VARIABLE,
} from "#shared/cloud/service-process.ts";
import { logger } from "#shared/logger/logger.ts";
import type { MainApplication } from "./application/main-application.ts";
import { openExternalLink } from "./windows/open-external-link.ts";

const script = join(import.meta.dirname, "../cloud-service/main.ts");
const STOP_PATIENCE_MS = 3000;

/**
 * Runs the cloud service for this program alone. The port is ours, not the service's: if it went with a service that
 * has died, any other user of the machine could listen there and be sent the session's token.
 */
export class OwnCloudService implements OwnCloudServiceModule {
  readonly #app: MainApplication;
  readonly #key = randomBytes(32).toString("base64url");
  readonly #server = createServer({ pauseOnConnect: true }, (socket) => this.#pass(socket));
  /** Connections that no service has confirmed yet, by number. They outlive a service that dies meanwhile. */
  readonly #waiting = new Map<number, Socket>();
  #lastNumber = 0;
  #listening: Promise<unknown> | undefined;
  #process: ChildProcess | undefined;
  #isReady = false;
  #isStopping = false;
  /** Settles when the user has closed the last mail. */
  #lastMail: Promise<void> | undefined;
  /** By address, since a closed one may still be needed. */
  readonly #shownMails = new Map<string, CloudMail>();

  constructor(app: MainApplication) {
    this.#app = app;
    app.shell.beforeExit(() => this.#stop());
  }

  async start(): Promise<OwnCloudServiceAccess> {
    this.#listening ??= once(this.#server.listen(0, "127.0.0.1"), "listening");
    await this.#listening;
    return { address: this.#address, key: this.#key };
  }

  showMailAgain(address: string): void {
    const mail = this.#shownMails.get(address);
    if (mail) this.#lastMail = Promise.resolve(this.#lastMail).then(() => this.#showMail(mail));
  }

  get #address(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  #pass(socket: Socket): void {
    socket.on("error", () => socket.destroy());
    if (this.#isStopping) return void socket.destroy();
    const number = ++this.#lastNumber;
    this.#waiting.set(number, socket);
    this.#process ??= this.#startProcess();
    if (this.#isReady) this.#handOver(number, socket);
  }

  #handOver(connection: number, socket: Socket): void {
    // This fails only when the service has ended, and the next one then gets the connection.
    this.#process?.send({ connection } satisfies HandedConnection, socket, { keepOpen: true }, () => {});
  }

  /** Closes our copy of the socket, and with it the connection unless a service has it. */
  #release(number: number): void {
    this.#waiting.get(number)?.destroy();
    this.#waiting.delete(number);
  }

  #startProcess(): ChildProcess {
    const folder = join(this.#app.options.userDataPath, "cloud");
    // In its own process group the child misses a Ctrl+C in the terminal, which reaches only us.
    const child = fork(script, ["--data", folder, "--held-address", this.#address], {
      detached: true,
      // Unlike its arguments, a process's environment is hidden from other users.
      env: { ...process.env, [PROGRAM_KEY_VARIABLE]: this.#key },
    });
    child.on("message", (message: CloudServiceMessage) => {
      if ("taken" in message) return this.#release(message.taken);
      if ("mail" in message) {
        this.#shownMails.set(message.mail.to, message.mail);
        return this.showMailAgain(message.mail.to);
      }
      this.#isReady = true;
      for (const [number, socket] of this.#waiting) this.#handOver(number, socket);
    });
    child.on("error", (error) => logger.exception("The cloud service has failed", error));
    child.on("close", () => {
      // A service that has failed to start would only fail again.
      const isRestarted = this.#isReady && !this.#isStopping && this.#waiting.size > 0;
      this.#isReady = false;
      this.#process = isRestarted ? this.#startProcess() : undefined;
      if (!isRestarted) for (const number of this.#waiting.keys()) this.#release(number);
    });
    return child;
  }

  /** The program's own service has no mail server, so the mails that this user has asked for are shown here. */
  async #showMail({ to, subject, text, link, code }: CloudMail): Promise<void> {
    const { shell } = this.#app;
    const windowId = (shell.focusedWindow ?? this.#app.getPrimaryWindowForAnAction())?.id;
    const action = (link && "Open link") || (code && "Copy code");
    const box: MessageBox = {
      type: "info",
      title: `Mail to ${to}`,
      message: subject,
      detail: `${text}\n\nVellmar runs its account service on this computer and sends no mail, so the one for ${to} is shown here.`,
      buttons: action ? [action, "Close"] : ["OK"],
      ...(code && { copy: { buttonId: 0, text: code } }),
    };
    try {
      const chosen = await showMessageBox(shell, box, { windowId });
      if (link && chosen === 0) await openExternalLink(this.#app, { title: subject, url: link });
    } catch (error) {
      logger.exception("A mail of the cloud service could not be shown", error);
    }
  }

  async #stop(): Promise<void> {
    this.#isStopping = true;
    const child = this.#process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill("SIGTERM");
    const patience = setTimeout(() => child.kill("SIGKILL"), STOP_PATIENCE_MS);
    await once(child, "exit");
    clearTimeout(patience);
  }
}
