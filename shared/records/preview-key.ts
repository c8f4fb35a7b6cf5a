import type { Init } from "./base-entity.ts";
import { SshKey, type SshKeyFields } from "./ssh-key.ts";

/** A key that is still to be generated, as its form and its card show it. */
export class PreviewKey extends SshKey {
  /** The name of the chosen type, such as "ED25519". */
  typeName: string;

  constructor(fields: Init<SshKeyFields> & { typeName?: string } = {}) {
    super(fields);
    this.typeName = fields.typeName ?? "ED25519";
  }

  override get type(): string {
    return `Type ${this.typeName}`;
  }
}
