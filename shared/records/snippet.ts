import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import type { HostReferenceFields } from "./host-reference.ts";
import { SnippetsPackage, type SnippetsPackageFields } from "./snippets-package.ts";

export interface SnippetFields extends BaseFields {
  entityName: "snippet";
  label: string;
  script: string;
  package: SnippetsPackageFields | null;
  targetHosts: readonly HostReferenceFields[] | null;
  aianalyticsID: string | null;
}

/** A named script that the user runs on hosts. */
export class Snippet extends BaseEntity<SnippetFields> implements SnippetFields {
  readonly entityName = "snippet";
  label: string;
  script: string;
  package: SnippetsPackage | null;
  /** The same list as in the record that this one was built from. */
  targetHosts: readonly HostReferenceFields[] | null;
  aianalyticsID: string | null;

  constructor(fields: Init<SnippetFields> = {}) {
    super(fields);
    this.label = fields.label ?? "";
    this.script = fields.script ?? "";
    this.package = fields.package ? new SnippetsPackage(fields.package) : null;
    this.targetHosts = (fields.targetHosts as readonly HostReferenceFields[] | undefined) ?? null;
    this.aianalyticsID = fields.aianalyticsID ?? null;
  }

  get nameInAnalytic() {
    return "Snippet";
  }

  get displayLabel(): string {
    return this.label || firstLineWithRegularCharacters(this.script);
  }

  /** Package and targets stay: the duplicate refers to the same ones. */
  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
  }

  resetPackage(): void {
    this.package = null;
  }
}

/** The first line with a visible character, unchanged; an empty string if there is none. */
export function firstLineWithRegularCharacters(script: string): string {
  return script.split("\n").find((line) => line.trim() !== "") ?? "";
}
