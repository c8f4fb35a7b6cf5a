import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";

export interface SnippetsPackageFields extends BaseFields {
  entityName: "snippetsPackage";
  label: string;
  snippets_count: number | null;
  /** The predefined package that this one came from, such as "DevOps". */
  analytics_id: string | null;
}

export class SnippetsPackage extends BaseEntity<SnippetsPackageFields> implements SnippetsPackageFields {
  readonly entityName = "snippetsPackage";
  label: string;
  snippets_count: number | null;
  analytics_id: string | null;

  constructor(fields: Init<SnippetsPackageFields> = {}) {
    super(fields);
    this.label = fields.label ?? "";
    this.snippets_count = fields.snippets_count ?? null;
    this.analytics_id = fields.analytics_id ?? null;
  }

  get nameInAnalytic() {
    return "SnippetPackage";
  }

  get displayLabel(): string {
    return this.label;
  }
}
