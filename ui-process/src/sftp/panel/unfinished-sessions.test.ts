import assert from "node:assert/strict";
import test from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { FolderBrowser } from "./folder-browser.ts";
import { UnfinishedSessions } from "./unfinished-sessions.ts";

setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc");

test("a session that a panel has left goes from memory, with the files of its folder", async () => {
  const untilServiceHostDies = new Promise<void>(() => {});
  const unfinished = new UnfinishedSessions(() => false);
  const leave = (host: Parameters<UnfinishedSessions["leave"]>[0], finished: Promise<void>) => {
    const session = { sessionId: "1", finished, close() {} };
    const files = { closed: untilServiceHostDies, isClosed: false };
    const browser = { session, files, changed: Promise.resolve() } as unknown as FolderBrowser;
    unfinished.leave(host, browser);
    return new WeakRef(browser);
  };
  const left = [
    leave({ local_id: 1 } as never, new Promise(() => {})),
    // The disk of this computer is there for as long as the service host.
    leave("localhost", untilServiceHostDies),
  ];
  await sleep(0);
  collectGarbage();
  assert.deepEqual(
    left.map((browser) => browser.deref()),
    [undefined, undefined],
  );
});
