/*
 * Keeps the protocol and identity last used with a host, building its own `Host` and `Identity`
 * from the fields so that the record can be made from plain data or from another instance.
 */
import type { Init } from "./base-entity.ts";
import { Host, type HostFields } from "./host.ts";
import { Identity, type IdentityFields } from "./identity.ts";
import type { Protocol } from "./protocols.ts";

export interface HostLatestActivityFields {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  host: HostFields | null;
  latest_used_protocol: Protocol | null;
  latest_used_identity: IdentityFields | null;
}

/** How a host without its own settings was last connected to, which is suggested the next time. */
export class HostLatestActivity implements HostLatestActivityFields {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  host: Host | null;
  /**
   * Null when no protocol was given; no default such as "ssh" is filled in.
   */
  latest_used_protocol: Protocol | null;
  latest_used_identity: Identity | null;

  constructor(fields: Init<HostLatestActivityFields> = {}) {
    this.local_id = fields.local_id ?? null;
    this.id = fields.id ?? null;
    this.updated_at = fields.updated_at ?? null;
    this.host = fields.host ? new Host(fields.host) : null;
    this.latest_used_protocol = fields.latest_used_protocol ?? null;
    // A missing identity stays null instead of becoming an empty `Identity`, so callers can tell
    // the two apart.
    this.latest_used_identity = fields.latest_used_identity
      ? new Identity(fields.latest_used_identity)
      : null;
  }
}
