/*
 * Runs the cloud service as a child process on a temporary data folder and gives a benchmark its
 * address, process id and sent mails. Callers go through `start`, which resolves once the child
 * has sent its first message. Everything the child writes to stderr piles up in one string, where
 * `inspect` later finds the debugger's address.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { CloudMail, CloudServiceMessage } from "#shared/cloud/service-process.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { Mailbox } from "../../cloud-service/mail/mailbox.ts";
import { Inspector } from "./inspector.ts";

const script = join(import.meta.dirname, "../../cloud-service/main.ts");

/** The cloud service in a process of its own, whose memory can be measured. */
export class BenchService {
  address = "";
  readonly #folder: string;
  readonly #process: ChildProcess;
  #output = "";

  static async start(run: Pick<TestContext, "after">): Promise<BenchService> {
    const service = new BenchService(temporaryFolder(run));
    // Registered before the wait, so the child is killed even if no message ever comes.
    run.after(() => service.#process.kill());
    const [message] = (await once(service.#process, "message")) as [CloudServiceMessage];
    if ("address" in message) service.address = message.address;
    return service;
  }

  private constructor(folder: string) {
    this.#folder = folder;
    // `silent` pipes stderr to this process, without which `#output` would stay empty. Port 0 lets
    // the system pick a free debugging port.
    this.#process = fork(script, ["--data", folder], { execArgv: ["--inspect-port=0"], silent: true });
    this.#process.stderr!.on("data", (chunk) => {
      this.#output += chunk;
    });
  }

  get pid(): number {
    return this.#process.pid!;
  }

  readMails(): CloudMail[] {
    return new Mailbox(join(this.#folder, "mail")).read();
  }

  inspect(): Promise<Inspector> {
    return Inspector.attach({ output: () => this.#output }, this.pid);
  }
}
