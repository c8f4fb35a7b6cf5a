import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";

export interface SshCertificateFields extends BaseFields {
  entityName: "sshCertificate";
  /** The key that the certificate was issued for. */
  ssh_key_id: number | null;
  certificate: string;
  label: string | null;
}

export class SshCertificate extends BaseEntity<SshCertificateFields> implements SshCertificateFields {
  readonly entityName = "sshCertificate";
  ssh_key_id: number | null;
  certificate: string;
  label: string | null;

  constructor(fields: Init<SshCertificateFields> = {}) {
    super(fields);
    this.ssh_key_id = fields.ssh_key_id ?? null;
    this.certificate = fields.certificate ?? "";
    this.label = fields.label ?? null;
  }

  get nameInAnalytic() {
    return "Certificate";
  }

  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
    this.ssh_key_id = null;
  }
}
