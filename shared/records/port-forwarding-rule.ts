import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import { Host, type HostFields } from "./host.ts";

export type PortForwardingType = "Local Rule" | "Remote Rule" | "Dynamic Rule";

export interface PortForwardingRuleFields extends BaseFields {
  entityName: "portForwardingRule";
  bound_address: string;
  /** The SSH server that carries the tunnel. */
  host: HostFields;
  /** The destination, seen from the end of the tunnel. */
  hostname: string;
  label: string;
  local_port: number | null;
  pf_type: PortForwardingType | null;
  remote_port: number | null;
  status: string;
  interaction_date: Date | null;
}

export class PortForwardingRule
  extends BaseEntity<PortForwardingRuleFields>
  implements PortForwardingRuleFields
{
  readonly entityName = "portForwardingRule";
  bound_address: string;
  host: Host;
  hostname: string;
  label: string;
  local_port: number | null;
  pf_type: PortForwardingType | null;
  remote_port: number | null;
  status: string;
  interaction_date: Date | null;

  constructor(fields: Init<PortForwardingRuleFields> = {}) {
    super(fields);
    this.bound_address = fields.bound_address || "127.0.0.1";
    this.host = new Host(fields.host ?? {});
    this.hostname = fields.hostname ?? "";
    this.label = fields.label ?? "";
    this.local_port = fields.local_port ?? null;
    this.pf_type = fields.pf_type ?? null;
    this.remote_port = fields.remote_port ?? null;
    this.status = fields.status ?? "disconnected";
    this.interaction_date = fields.interaction_date ?? null;
  }

  get nameInAnalytic() {
    return "PortForwardingRule";
  }

  get rule(): string {
    return formatPfRule({ ...this, host_label: this.host.displayLabel });
  }

  get displayLabel(): string {
    return this.label || this.rule;
  }

  get pfRuleType(): "local" | "remote" | "dynamic" {
    if (this.pf_type === "Dynamic Rule") return "dynamic";
    return this.pf_type === "Remote Rule" ? "remote" : "local";
  }

  /** Whether the rule can be started. Port 0 lets the system choose. */
  get isValid(): boolean {
    if (!this.host.local_id || !isPort(this.local_port)) return false;
    return (
      this.pf_type?.toLowerCase().includes("dynamic") || (this.hostname !== "" && isPort(this.remote_port))
    );
  }

  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
  }
}

function isPort(port: number | null): boolean {
  return port !== null && !Number.isNaN(port);
}

interface RuleTexts {
  pf_type?: string | null;
  host_label?: string | null;
  local_port?: number | string | null;
  remote_port?: number | string | null;
  hostname?: string | null;
}

/** A one-line description of a rule. Parts that are not filled in yet are left out. */
export function formatPfRule(rule: RuleTexts): string {
  const host = rule.host_label ?? "";
  const localPort = rule.local_port ?? "";
  const destination = `${rule.hostname ?? ""}:${rule.remote_port ?? ""}`;
  switch (rule.pf_type) {
    case "Local Rule":
      return `Local:${localPort} → ${host} → ${destination}`;
    case "Remote Rule":
      return `Port ${localPort} on ${host} → This device → ${destination}`;
    case "Dynamic Rule":
      return `SOCKS proxy on local port ${localPort} through ${host}`;
    default:
      return "Unknown port forwarding type";
  }
}
