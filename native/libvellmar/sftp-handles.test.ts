import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { SFTPWrapper } from "ssh2";
import { SftpHandles } from "./sftp-handles.ts";

type Answer = (error: Error | undefined, handle: Buffer) => void;

const PATIENCE_MS = 10_000;
const FAILURE = { message: "Failure" };

/** A server that has only so many places, and refuses with "Failure" what finds none. */
function startHandles(t: TestContext, places: number) {
  t.mock.timers.enable({ apis: ["setInterval"] });
  const server = { places, openCount: 0 };
  const open = (answer: Answer) =>
    setImmediate(() => {
      const isFull = server.openCount >= server.places;
      if (!isFull) server.openCount++;
      answer(isFull ? Object.assign(new Error("Failure"), { code: 4 }) : undefined, Buffer.from("handle"));
    });
  const sftp = {
    opendir: (_path: string, answer: Answer) => open(answer),
    close: (_handle: Buffer, answer: () => void) => {
      server.openCount--;
      setImmediate(answer);
    },
  };
  const handles = new SftpHandles(sftp as unknown as SFTPWrapper);
  const pass = async (count: number) => {
    for (; count > 0; count--) {
      t.mock.timers.tick(PATIENCE_MS);
      for (let turns = 0; turns < 10; turns++) await nextTurn();
    }
  };
  return { server, handles, open, pass };
}

test("a file is copied within a host that had a single place for a moment, and folders are listed meanwhile", async (t) => {
  const { server, handles, open, pass } = startHandles(t, 1);
  await handles.open("reading", open);
  server.places = 4;
  const opening = Promise.all([handles.open("writing", open), handles.open("listing", open)]);
  await pass(1);
  const [, folder] = await opening;
  // The place that has shown itself is used at once from now on.
  await handles.close(folder);
  await handles.open("listing", open);
});

test("a copy within a host that has a single place fails", async (t) => {
  const { handles, open, pass } = startHandles(t, 1);
  await handles.open("reading", open);
  const refused = assert.rejects(handles.open("writing", open), FAILURE);
  await pass(5);
  await refused;
});

test("a file waits as long as others need that a slow line brings", async (t) => {
  const { server, handles, open, pass } = startHandles(t, 2);
  const slow = await Promise.all([handles.open("writing", open), handles.open("writing", open)]);
  const next = handles.open("writing", open);
  await pass(20);
  // Somebody else takes the place that comes free.
  server.places = 1;
  await handles.close(slow[0]!);
  await pass(20);
  await handles.close(slow[1]!);
  await next;
});
