import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import type { TestContext } from "node:test";
import { scheduler } from "node:timers/promises";
import type { FileSession } from "#shared/files/file-session.ts";
import type {
  RequestTransfer,
  TransferBehavior,
  TransferEvent,
  TransferQuestion,
} from "#shared/files/transfer.ts";
import type { TransferHandle } from "#shared/files/transfer-handle.ts";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { type FileTree, writeTree } from "#testing/file-trees.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";

/** For a copy that must not ask. */
export const noQuestion: RequestTransfer = ({ text }) => assert.fail(`Asked about ${text}`);

/** A real service host, and what a window does with it. */
export async function startFiles(t: TestContext) {
  const serviceHost = await startServiceHost(t);
  const { client, link } = await serviceHost.connect();
  const { files } = client;

  /** A session in a new folder that holds the tree: on the host if one is given, else on the local disk. */
  async function open(host: Init<HostFields> | "local", tree: FileTree = {}, folder = temporaryFolder(t)) {
    writeTree(folder, tree);
    const session =
      host === "local"
        ? await files.connectLocal()
        : await files.connect(testConnection(t, host).connection, client);
    await session.changeDirectory(folder);
    return session;
  }

  async function prepare(from: FileSession, names: string[] | "all", to: FileSession, ask = noQuestion) {
    const entries = await from.changeDirectory(".");
    const items =
      names === "all" ? entries : names.map((name) => entries.find(({ filename }) => filename === name)!);
    return (await files.copy(from.folder, items, to.folder, ask))!;
  }

  return { serviceHost, client, link, files, open, prepare };
}

/** Starts a run, and gives its failures: none when the copy has ended well. */
export function run(
  transfer: Pick<TransferHandle, "subscribe" | "start">,
  events: TransferEvent[] = [],
): Promise<string[]> {
  return new Promise((resolve) => {
    const stop = transfer.subscribe((event) => {
      events.push(event);
      if (event.type === "progress" || event.type === "skip") return;
      stop();
      if (event.type === "error") resolve(event.deferredFiles.map(({ error }) => error));
      else resolve(event.type === "end" ? [] : ["closed"]);
    });
    transfer.start();
  });
}

/** Answers each clash by its name, and keeps the questions. */
export function answering(
  answers: Record<string, TransferBehavior>,
  asked: TransferQuestion[] = [],
): RequestTransfer {
  return async (question) => {
    asked.push(question);
    return { behavior: answers[question.text]!, forAll: false };
  };
}

/** Waits until no copy has anything unfinished below a folder. On a busy machine that can follow a copy's end. */
export async function untilTidy(folder: string): Promise<void> {
  while (readdirSync(folder, { recursive: true }).some((name) => String(name).includes(".vellmar-"))) {
    await scheduler.wait(20);
  }
}
