/*
 * Offers a small module to the parent process over Node's IPC channel.
 */
import { Link } from "./link.ts";
import { processChannel } from "./process-channel.ts";

new Link(processChannel(process)).provide("counter", {
  length: (bytes: Uint8Array) => bytes.length,
  wait: () => new Promise(() => {}),
});
