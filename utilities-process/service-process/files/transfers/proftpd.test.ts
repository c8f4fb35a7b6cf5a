import assert from "node:assert/strict";
import { test } from "node:test";
import { readTree } from "#testing/file-trees.ts";
import { startProftpd } from "#testing/proftpd.ts";
import { answering, run, startFiles } from "../test-files.ts";

test("links go the right way round, and files are replaced, on a server that is not OpenSSH's", async (t) => {
  const { open, prepare } = await startFiles(t);
  const host = await startProftpd(t);
  const tree = {
    "top/link": "-> run",
    "top/dangling": "-> /no/where",
    "top/run": "#!/bin/sh",
    "top/text": "new",
  };
  const source = await open("local", tree);
  const old = { "top/text": "an older text", "top/kept": "old" };
  const destination = await open(host, old);
  assert.deepEqual(await run(await prepare(source, ["top"], destination, answering({ top: "merge" }))), []);
  assert.deepEqual(readTree(destination.currentPath), { ...old, ...tree });

  assert.deepEqual(await run(await prepare(source, ["top"], destination, answering({ top: "replace" }))), []);
  assert.deepEqual(readTree(destination.currentPath), tree);
});
