import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { cpSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { CloudMail, CloudServiceMessage } from "#shared/cloud/service-process.ts";
import { freePort } from "#testing/free-port.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { Mailbox } from "../../../cloud-service/mail/mailbox.ts";

const script = join(import.meta.dirname, "../../../cloud-service/main.ts");

/** Runs the service in its own process, so that a test can kill it at any moment and restart it on the same data and port. */
export class ServiceProcess {
  address = "";
  readonly folder: string;
  #process: ChildProcess | undefined;

  static async start(test: Pick<TestContext, "after">): Promise<ServiceProcess> {
    const service = new ServiceProcess(temporaryFolder(test));
    test.after(() => service.#process?.kill("SIGKILL"));
    await service.restart();
    return service;
  }

  private constructor(folder: string) {
    this.folder = folder;
  }

  async restart(): Promise<void> {
    // A port that the system picks could be given to somebody else while the service is down.
    const port = URL.parse(this.address)?.port ?? (await freePort());
    this.#process = fork(script, ["--data", this.folder, "--port", String(port)]);
    const [message] = (await once(this.#process, "message")) as [CloudServiceMessage];
    if ("address" in message) this.address = message.address;
  }

  /** Returns what puts the service back to its present state. */
  async backUp(test: Pick<TestContext, "after">): Promise<() => Promise<void>> {
    const backup = temporaryFolder(test);
    const copy = async (from: string, to: string) => {
      await this.kill();
      rmSync(to, { recursive: true });
      cpSync(from, to, { recursive: true });
      await this.restart();
    };
    await copy(this.folder, backup);
    return () => copy(backup, this.folder);
  }

  readMails(): CloudMail[] {
    return new Mailbox(join(this.folder, "mail")).read();
  }

  /** Keeps every answer back until the returned function is called. */
  pause(): () => void {
    this.#process!.kill("SIGSTOP");
    return () => void this.#process!.kill("SIGCONT");
  }

  async kill(): Promise<void> {
    const ended = once(this.#process!, "exit");
    this.#process!.kill("SIGKILL");
    await ended;
  }
}
