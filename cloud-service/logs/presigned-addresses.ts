import { createHmac, timingSafeEqual } from "node:crypto";
import type { LogPart } from "#shared/cloud/logs.ts";
import type { CloudDatabase } from "../database.ts";
import { drawToken } from "../secrets.ts";
import { Refused } from "../web/refused.ts";

export const LOG_STORE_PATH = "/logs/";
/** In the place of a part's number, for the download of a whole log. */
export const WHOLE_LOG = 0;

const LIFETIME_MS = 15 * 60 * 1000;

/** What an address allows: to put these bytes as a part of a log, or to get the whole log. */
export interface Permit extends LogPart {
  logId: number;
}

/** Addresses that prove by themselves what their holder may do, and for how long. */
export class PresignedAddresses {
  /** The service's public address; set once it listens. */
  address = "";
  readonly #key: string;

  constructor(database: CloudDatabase) {
    database.run(
      "INSERT INTO presigning_key SELECT ? WHERE NOT EXISTS (SELECT 1 FROM presigning_key)",
      drawToken(),
    );
    this.#key = database.get("SELECT key FROM presigning_key")!.key;
  }

  make(permit: Permit): string {
    const { logId, part_number, size, checksum } = permit;
    const expires = Date.now() + LIFETIME_MS;
    const signature = this.#sign(permit, expires);
    const query = new URLSearchParams({ size: String(size), checksum, expires: String(expires), signature });
    return `${this.address}${LOG_STORE_PATH}${logId}/${part_number}?${query}`;
  }

  /** Refuses an address that was altered or has expired. */
  check({ pathname, searchParams: query }: URL): Permit {
    const [, logId, partNumber] = /^(\d+)\/(\d+)$/.exec(pathname.slice(LOG_STORE_PATH.length)) ?? [];
    const permit = {
      logId: Number(logId),
      part_number: Number(partNumber),
      size: Number(query.get("size")),
      checksum: query.get("checksum") ?? "",
    };
    const expires = Number(query.get("expires"));
    const expected = Buffer.from(this.#sign(permit, expires));
    const given = Buffer.from(query.get("signature") ?? "");
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) {
      throw new Refused(403, "The address is not valid.");
    }
    if (expires < Date.now()) throw new Refused(403, "The address has expired.");
    return permit;
  }

  #sign({ logId, part_number, size, checksum }: Permit, expires: number): string {
    const text = JSON.stringify([logId, part_number, size, checksum, expires]);
    return createHmac("sha256", this.#key).update(text).digest("base64url");
  }
}
