import type { BaseFields, Init } from "./base-entity.ts";
import { ConnectionConfig } from "./connection-config.ts";
import { Identity, type IdentityFields } from "./identity.ts";
import { Snippet, type SnippetFields } from "./snippet.ts";

export interface TelnetConfigFields extends BaseFields {
  entityName: "telnetConfig";
  charset: string | null;
  color_scheme: string | null;
  cursor_blink: boolean | null;
  font_size: number | null;
  identity: IdentityFields | null;
  keep_alive_packages: number | null;
  port: number | null;
  startup_snippet: SnippetFields | null;
  timeout: number | null;
}

/** The fields that a host can reset in order to inherit them. */
const resettableFields = ["port", "identity"] as const;
type ResettableField = (typeof resettableFields)[number];

export class TelnetConfig extends ConnectionConfig<TelnetConfigFields> implements TelnetConfigFields {
  readonly entityName = "telnetConfig";
  charset: string | null;
  color_scheme: string | null;
  cursor_blink: boolean | null;
  font_size: number | null;
  identity: Identity | null;
  keep_alive_packages: number | null;
  port: number | null;
  startup_snippet: Snippet | null;
  timeout: number | null;

  constructor(fields: Init<TelnetConfigFields> = {}) {
    super(fields);
    this.charset = fields.charset || null;
    this.color_scheme = fields.color_scheme ?? null;
    this.cursor_blink = fields.cursor_blink ?? null;
    this.font_size = fields.font_size ?? null;
    this.identity = fields.identity ? new Identity(fields.identity) : null;
    this.keep_alive_packages = fields.keep_alive_packages ?? null;
    this.port = fields.port ?? null;
    this.startup_snippet = fields.startup_snippet ? new Snippet(fields.startup_snippet) : null;
    this.timeout = fields.timeout ?? null;
  }

  static canResetField(name: string): name is ResettableField {
    return (resettableFields as readonly string[]).includes(name);
  }

  get nameInAnalytic() {
    return "TelnetConfig";
  }

  resetField(name: string): void {
    if (TelnetConfig.canResetField(name)) this[name] = null;
  }
}
