import type { Socket } from "node:net";
import { join } from "node:path";
import { parseArgs } from "node:util";
import type { CloudServiceMessage, HandedConnection } from "#shared/cloud/service-process.ts";
import { failureOf } from "#shared/failure.ts";
import { attempt } from "#shared/result.ts";
import { startCloudService } from "./start-cloud-service.ts";

// Run by the program for itself, or alone for several devices: npm run cloud -- --data <folder> --port <port>

/** What the operator does in a service's folder, each with its own options. */
const commands = {
  enterprise: async () => (await import("./enterprises/enterprise-command.ts")).runEnterpriseCommand,
  restore: async () => (await import("./accounts/restore-command.ts")).runRestoreCommand,
};

const [, , name = "", ...options] = process.argv;
if (Object.hasOwn(commands, name)) {
  const run = await commands[name as keyof typeof commands]();
  const outcome = attempt(() => run(options));
  // What the operator can mend is said without a stack.
  if (outcome.ok) console.log(outcome.value);
  else console.error(failureOf(outcome.error).message);
  process.exit(outcome.ok ? 0 : 2);
}

const { values } = parseArgs({
  options: {
    data: { type: "string" },
    port: { type: "string", default: "0" },
    /** The address for links in mails, when the service runs behind a proxy. */
    address: { type: "string" },
    /** The program listens there itself, and hands each connection over. */
    "held-address": { type: "string" },
  },
});
if (!values.data) {
  console.error("Usage: npm run cloud -- --data <folder> [--port <port>] [--address <public address>]");
  process.exit(2);
}

const { data: folder } = values;
const tell = (message: CloudServiceMessage) => process.send?.(message, () => {});
const service = await startCloudService({
  folder,
  port: Number(values.port),
  heldAddress: values["held-address"],
  publicAddress: values.address,
  onMail: (mail) => tell({ mail }),
});
process.on("message", ({ connection }: HandedConnection, socket?: Socket) => {
  tell({ taken: connection });
  if (socket) service.accept(socket);
});
if (process.send) tell({ address: service.address });
else {
  console.log(`The cloud service listens on ${service.address}; its mails go to ${join(folder, "mail")}.`);
  console.log(`A device uses it when it is started with BACKEND_URL=${values.address ?? service.address}`);
}

const stop = async () => {
  await service.close();
  process.exit(0);
};
for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, stop);
// The parent process has exited.
process.on("disconnect", stop);
