import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import { keyType } from "./key-types.ts";
import { SshCertificate, type SshCertificateFields } from "./ssh-certificate.ts";

export interface SshKeyFields extends BaseFields {
  entityName: "sshKey";
  label: string;
  /** Protects the text of the private key. */
  passphrase: string;
  private_key: string;
  public_key: string;
  certificates: SshCertificateFields[];
}

export class SshKey extends BaseEntity<SshKeyFields> implements SshKeyFields {
  readonly entityName = "sshKey";
  label: string;
  passphrase: string;
  private_key: string;
  public_key: string;
  certificates: SshCertificate[];

  constructor(fields: Init<SshKeyFields> = {}) {
    super(fields);
    this.label = fields.label ?? "";
    this.passphrase = fields.passphrase ?? "";
    this.private_key = fields.private_key ?? "";
    this.public_key = fields.public_key ?? "";
    this.certificates = fields.certificates?.map((certificate) => new SshCertificate(certificate)) ?? [];
  }

  get nameInAnalytic() {
    return "PrivateKey";
  }

  get displayLabel(): string {
    return this.label;
  }

  get type(): string {
    return `${describe(this).type}${this.certificates.length > 0 ? " SSH Certificate" : ""}`;
  }

  get keyVariant(): "certificate" | "fido" | "key" {
    if (this.certificates.length > 0) return "certificate";
    return describe(this).isOnSecurityKey ? "fido" : "key";
  }

  trimPrivateAndPublic(): void {
    this.private_key = this.private_key.trim();
    this.public_key = this.public_key.trim();
  }

  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
    for (const certificate of this.certificates) certificate.prepareForDuplicate();
  }
}

/** Reading a key is too slow to repeat whenever a list is searched or drawn. */
const descriptions = new WeakMap<SshKey, { text: string; type: string; isOnSecurityKey: boolean }>();

function describe(key: SshKey) {
  const text = key.private_key;
  let description = descriptions.get(key);
  if (description?.text !== text) {
    const type = keyType(text);
    description = { text, type, isOnSecurityKey: type.endsWith("-SK") };
    descriptions.set(key, description);
  }
  return description;
}
