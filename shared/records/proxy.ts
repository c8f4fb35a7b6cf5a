import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import { Identity, type IdentityFields } from "./identity.ts";

const HTTP_PROXY_TYPE = "http";
const SOCKS_PROXY_TYPE = "socks";
export const PROXY_TYPES = [HTTP_PROXY_TYPE, SOCKS_PROXY_TYPE] as const;
export type ProxyType = (typeof PROXY_TYPES)[number];

export function getDefaultProxyPort(type: string): number {
  if (type === HTTP_PROXY_TYPE) return 3128;
  return type === SOCKS_PROXY_TYPE ? 1080 : 0;
}

export interface ProxyFields extends BaseFields {
  entityName: "proxy";
  hostname: string;
  identity: IdentityFields | null;
  port: number;
  type: ProxyType;
}

export class Proxy extends BaseEntity<ProxyFields> implements ProxyFields {
  readonly entityName = "proxy";
  hostname: string;
  identity: Identity | null;
  port: number;
  type: ProxyType;

  constructor(fields: Init<ProxyFields> = {}) {
    super(fields);
    this.hostname = fields.hostname ?? "";
    this.identity = fields.identity ? new Identity(fields.identity) : null;
    this.type = fields.type || HTTP_PROXY_TYPE;
    this.port = fields.port ?? getDefaultProxyPort(this.type);
  }

  get nameInAnalytic() {
    return "Proxy";
  }

  get displayLabel(): string {
    return `${this.hostname}:${this.port}`;
  }

  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
    if (!this.identity?.is_visible) this.identity?.prepareForDuplicate();
  }
}
