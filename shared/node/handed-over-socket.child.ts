/*
 * Completes connections handed over by the parent and echoes numbers back.
 */
import { onHandedOverSocket } from "./handed-over-socket.ts";

onHandedOverSocket((page) => {
  page.provide("echo", { echo: (value: number) => value });
});
