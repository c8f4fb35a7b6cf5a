/*
 * Decodes bytes in a browser page and returns the value encoded again.
 */
import "../errors.ts";
import { decode, encode } from "./codec.ts";

declare global {
  var echo: (bytes: number[]) => number[];
}

globalThis.echo = (bytes) => [...encode(decode(new Uint8Array(bytes)))];
