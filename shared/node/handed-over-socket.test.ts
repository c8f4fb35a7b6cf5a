/*
 * Opens a page whose WebSocket upgrades are passed to a forked child, and expects an answer on
 * each of 500 connections.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { openServedPage } from "#testing/browser-page.ts";
import type {} from "./handed-over-socket.page.ts";
import { handOverSocket } from "./handed-over-socket.ts";

const fileOf = (kind: string) => fileURLToPath(new URL(`handed-over-socket.${kind}.ts`, import.meta.url));

test("a page's first messages reach the process that takes over its connection, however busy the parent is", async (t) => {
  const child = fork(fileOf("child"), { serialization: "advanced" });
  t.after(() => child.kill());
  const { page, pages } = await openServedPage(t, fileOf("page"));
  pages.onUpgrade("ipc", (_, request, socket, head) => {
    handOverSocket(child, request, socket, head);
    const end = performance.now() + Math.random() * 8;
    // Blocks the parent's event loop for up to 8 ms, so that the page's first message may arrive
    // before the child has confirmed the handover.
    while (performance.now() < end);
  });
  assert.equal(await page.evaluate(() => countAnswers(500)), 500);
});
