import { logger } from "#shared/logger/logger.ts";
import type { Host } from "#shared/records/host.ts";
import {
  WorkspaceTemplate,
  type WorkspaceTemplateFields,
  type WorkspaceTemplateInit,
} from "#shared/workspaces/workspace-template.ts";
import { WorkspaceTerminal, type WorkspaceTerminalInit } from "#shared/workspaces/workspace-terminal.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import type { RecordDatabase } from "../collections/record-database.ts";
import type { Fields, SyncModel } from "../collections/sync-model.ts";
import { type Reference, toStoredReference } from "../relations/reference.ts";
import { EntityRepository } from "./entity-repository.ts";

/** A terminal as it is stored: its host is a reference. */
type StoredTerminal = Omit<WorkspaceTerminalInit, "host"> & { host?: Reference | null };

type GetHost = (reference: Reference) => Host | null;

export class WorkspaceTemplatesRepository extends EntityRepository<WorkspaceTemplateFields> {
  #getHost: GetHost;

  constructor(records: RecordDatabase, getHost: GetHost) {
    super("workspace_templates", records);
    this.#getHost = getHost;
  }

  /** The templates with their hosts resolved. Templates with nothing left to open are omitted. */
  getMappedWorkspaceTemplates(): WorkspaceTemplate[] {
    return this.getAll({ local_updated_at: true }).flatMap((template) => {
      const workspaceTerminals = terminalsOf(template)
        .map(
          ({ host, ...terminal }) =>
            new WorkspaceTerminal({ ...terminal, host: host && this.#getHost(host) }),
        )
        .filter((terminal) => terminal.isValid());
      return workspaceTerminals.length > 0
        ? new WorkspaceTemplate({ ...template, workspaceTerminals } as WorkspaceTemplateInit)
        : [];
    });
  }

  /** A record that cannot be decrypted does not count as invalid, since its key may still turn up. */
  getInvalidRecords(): SyncModel[] {
    return this.collection.models
      .filter(({ attributes }) => {
        const template = this.collection.readWhole(attributes);
        return (
          !CryptoError.is(template) && !WorkspaceTemplate.isValidWorkspaceTemplateInit(withoutNulls(template))
        );
      })
      .toArray();
  }

  cleanupInvalidRecords(): void {
    const invalid = this.getInvalidRecords();
    for (const { attributes } of invalid) {
      logger.info(`WorkspaceTemplate${attributes.local_id} isn't valid and will be deleted`);
    }
    this.deleteAllInArray(invalid);
  }

  /** Removes these hosts' terminals from all templates. A template is deleted with its last terminal. */
  deleteHostsFromWorkspaceTemplates(hostLocalIds: readonly number[]): void {
    if (hostLocalIds.length === 0) return;
    const isGone = ({ host }: StoredTerminal) => hostLocalIds.includes(host?.local_id as number);
    this.database.transaction(() => {
      for (const template of [...this.collection.models]) {
        const terminals = terminalsOf(this.modelToJson(template));
        const rest = terminals.filter((terminal) => !isGone(terminal));
        if (rest.length === terminals.length) continue;
        if (rest.length > 0) this.collection.save(template, { workspaceTerminals: rest });
        else this.deleteAllInArray([template]);
      }
    });
  }

  protected override mapEntityToModel(template: WorkspaceTemplateFields): Fields {
    const workspaceTerminals = template.workspaceTerminals.map((terminal) => {
      const host = this.collections.hosts.findById(terminal.host);
      return { ...terminal, host: host ? toStoredReference(host.attributes) : null };
    });
    return { ...super.mapEntityToModel(template), workspaceTerminals };
  }
}

function terminalsOf({ workspaceTerminals }: Fields): readonly StoredTerminal[] {
  return (workspaceTerminals as StoredTerminal[] | null | undefined) ?? [];
}

function withoutNulls(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
}
