import { extname } from "node:path";
import { z } from "zod";
import { isProtectedAddress } from "#shared/loopback.ts";
import type { UpdateInfo } from "./update-client.ts";

const FEED_FILE = "latest.json";

const feed = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  /** The installer's address, which may be relative to the feed's. */
  url: z.string(),
  /** The installer's digest, in hexadecimal. */
  sha512: z.hash("sha512").toLowerCase(),
  rollout: z.record(z.string(), z.number()).optional(),
});

/** The newest release of a channel. */
export interface Release extends UpdateInfo {
  url: URL;
  sha512: string;
  /** The name of the installer on disk. The system picks the program that opens it by the ending. */
  fileName: string;
}

export async function fetchRelease(channelAddress: string): Promise<Release> {
  const address = `${channelAddress}/${FEED_FILE}`;
  if (!isProtectedAddress(address)) throw new Error("The update feed must use TLS.");
  // The feed vouches for the installer, so it must not come from an address that was not checked.
  const response = await fetch(address, { redirect: "error" });
  if (!response.ok) throw new Error(`The update feed has answered with status ${response.status}.`);
  const read = feed.safeParse(await response.json().catch(() => undefined));
  const url = read.success && URL.parse(read.data.url, address);
  if (!read.success || !url) throw new Error("The update feed cannot be read.");
  const ending = /^\.\w+$/.exec(extname(url.pathname))?.[0] ?? "";
  return { ...read.data, url, fileName: `Vellmar-${read.data.version}${ending}` };
}
