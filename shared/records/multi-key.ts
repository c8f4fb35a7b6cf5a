import type { Init } from "./base-entity.ts";
import { Group } from "./group.ts";
import { Host } from "./host.ts";
import { buildEntityLocalPath } from "./local-path.ts";

export interface MultiKeyFields {
  entityName: "multikey";
  id: number | null;
  local_id: number | null;
  updated_at: string | null;
  username: string;
  is_shared: boolean;
  local_updated_at: Date | null;
}

/** The credential that a whole team shares. */
export class MultiKey implements MultiKeyFields {
  readonly entityName = "multikey";
  id: number | null;
  local_id: number | null;
  updated_at: string | null;
  username: string;
  is_shared: boolean;
  local_updated_at: Date | null;

  constructor(fields: Init<MultiKeyFields> = {}) {
    this.id = fields.id ?? null;
    this.local_id = fields.local_id ?? null;
    this.updated_at = fields.updated_at ?? null;
    this.username = fields.username ?? "";
    this.is_shared = Boolean(fields.is_shared);
    this.local_updated_at = fields.local_updated_at ?? null;
  }

  /** Only for hosts and groups in class form. */
  static isUsedIn(entity: unknown): boolean {
    return (entity instanceof Host || entity instanceof Group) && entity.credentials_mode === "multikey";
  }

  get entityLocalPath(): string {
    return buildEntityLocalPath(this.entityName, this.local_id);
  }
}
