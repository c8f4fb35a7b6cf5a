import type { Reference } from "../reference.ts";
import type { Fields } from "../sync-model.ts";
import { EntityRepository } from "./entity-repository.ts";

/** A terminal of a template as it is stored: its host is a reference. */
interface StoredTerminal {
  id: string;
  host?: Reference | null;
  [field: string]: unknown;
}

export class WorkspaceTemplatesRepository extends EntityRepository {
  /** Templates lose the terminals of these hosts, and go with their last one. */
  deleteHostsFromWorkspaceTemplates(hostLocalIds: readonly number[]): void {
    if (hostLocalIds.length === 0) return;
    const isGone = ({ host }: StoredTerminal) => hostLocalIds.includes(host?.local_id as number);
    this.database.transaction(() => {
      for (const template of [...this.collection.models]) {
        const { workspaceTerminals } = this.modelToJson(template);
        const terminals = (workspaceTerminals as StoredTerminal[] | null) ?? [];
        const rest = terminals.filter((terminal) => !isGone(terminal));
        if (rest.length === terminals.length) continue;
        if (rest.length > 0) this.collection.save(template, { workspaceTerminals: rest });
        else this.deleteAllInArray([template]);
      }
    });
  }

  protected override mapEntityToModel(template: Fields): Fields {
    const terminals = (template.workspaceTerminals as StoredTerminal[] | null) ?? [];
    const workspaceTerminals = terminals.map((terminal) => ({
      ...terminal,
      host: this.getHostReference(terminal.host),
    }));
    return super.mapEntityToModel({ ...template, workspaceTerminals });
  }

  private getHostReference(host: Reference | null | undefined) {
    const model = this.collections.hosts.findById(host);
    return model ? { local_id: model.attributes.local_id, id: model.attributes.id ?? null } : null;
  }
}
