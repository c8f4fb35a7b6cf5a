/*
 * Holds a flat copy of a few host fields, without groups or settings, so a reference cannot by
 * itself supply a port or credentials.
 */
import type { Init } from "./base-entity.ts";

/** What a chain or a snippet stores about a host that it refers to. */
export interface HostReferenceFields {
  local_id: number | null;
  id: number | null;
  address: string;
  label: string;
  os_name: string;
  is_shared: boolean;
  encrypted_with: number | null;
}

export class HostReference implements HostReferenceFields {
  local_id: number | null;
  id: number | null;
  address: string;
  label: string;
  os_name: string;
  is_shared: boolean;
  encrypted_with: number | null;

  constructor(fields: Init<HostReferenceFields> = {}) {
    this.local_id = fields.local_id ?? null;
    this.id = fields.id ?? null;
    this.address = fields.address ?? "";
    this.label = fields.label ?? "";
    this.os_name = fields.os_name ?? "";
    // Null and undefined become false.
    this.is_shared = Boolean(fields.is_shared);
    this.encrypted_with = fields.encrypted_with ?? null;
  }

  get displayLabel(): string {
    // `||` lets an empty label fall through: label "" with address "web1" shows "web1".
    return this.label || this.address;
  }
}
